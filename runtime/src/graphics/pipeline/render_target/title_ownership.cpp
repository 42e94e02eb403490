/*
 * Corrects the height from which the tile ownership of one title's scene targets is worked out.
 * The depth target's height can only be lowered, the composite target's only raised, each under
 * its own flag. Other draws keep the height they came with.
 */
#include "title_ownership.h"

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/title_scene.h"

ZUB_FLAG_BOOL(qx4_force_scene_composite_ownership_height, false, "GPU",
              "QX4 diagnostic: force the 1024x600 scene composite target ownership range to cover "
              "the visible target height");
ZUB_FLAG_BOOL(qx4_clamp_scene_depth_ownership_height, true, "GPU",
              "QX4 workaround: clamp the 1024x600 scene depth target ownership range to the "
              "visible target height");

namespace zub::graphics {
namespace {

LogCounter<32, 240> composite_draws;

// Expects the height after it was raised, so height_used and length_tiles show what the draw
// really claims.
void LogForcedHeight(const SceneDraw& draw, uint32_t height, uint32_t forced_height) {
  const reg::ColorInfo color = draw.regs.GetColorInfo(0);
  const auto depth = draw.regs.Get<reg::DepthInfo>();
  const uint32_t pitch_tiles = draw.surface.pitch_tiles;
  const xenos::MsaaSamples msaa = draw.surface.msaa;
  ZUB_WARN(Gpu,
           "[QX4 rt-ownership] #{} pitch_pixels={} pitch_tiles={} msaa={} height_used={} "
           "render_height={} forced_height={} color0=0x{:08X} color_base={} depth=0x{:08X} "
           "depth_base={} z={} zw={} mask=0x{:X} length_tiles={}",
           composite_draws.count(), scene::kPitch, pitch_tiles, static_cast<uint32_t>(msaa), height,
           draw.render_height, forced_height, reg::ToWord(color), uint32_t{color.base_tile},
           reg::ToWord(depth), uint32_t{depth.base_tile},
           uint32_t{draw.depth_control.depth_test_enable},
           uint32_t{draw.depth_control.depth_write_enable}, draw.color_mask,
           DivideRoundingUp(height, TileHeightPixels(msaa)) * pitch_tiles);
}

}  // namespace

uint32_t AdjustSceneHeight(const SceneDraw& draw, uint32_t height) {
  // The bound for both corrections, never above scene::kHeight. If both apply to one draw, the
  // height is first lowered to at most this and then raised to at least this, so it ends up
  // exactly here.
  const uint32_t forced_height = std::min(draw.render_height, scene::kHeight);
  if (FLAGS(qx4_clamp_scene_depth_ownership_height) && draw.uses_depth &&
      HasBase(draw.regs.Get<reg::DepthInfo>(), scene::kDepthBaseTile)) {
    height = std::min(height, forced_height);
  }

  if (!DrawsSceneComposite(draw.regs, draw.color_mask)) return height;
  // Counted before the flag is looked at, so the number in the log includes composite draws that
  // were left alone.
  const bool is_due = composite_draws.Next();
  if (!FLAGS(qx4_force_scene_composite_ownership_height)) return height;
  height = std::max(height, forced_height);
  if (is_due) LogForcedHeight(draw, height, forced_height);
  return height;
}

}  // namespace zub::graphics
