/*
 * Changes or drops parts of a draw for one title, and logs when it does. Each workaround tests its
 * flag first and then whether the draw is the one it is meant for, so other draws pass through
 * untouched. Depth and alpha changes go into the draw or a returned copy and leave the registers
 * alone. The composite bypass does edit the registers, so a caller that gets true from it must
 * call UndoBypass after the draw.
 */
#include "draw/title_workarounds.h"

#include <algorithm>

#include "draw/draw.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/title_scene.h"
#include "zub/title/renderer.h"

namespace zub::graphics::d3d12 {

// Either reason is enough: the explicit flag, or skipped raster together with a title that writes
// its resolves back itself.
bool TitleWorkarounds::SuppressesResolve() {
  // Targets that nothing was drawn into would overwrite what the title's renderer has written back.
  const bool would_overwrite = FLAGS(qx4_skip_reference_raster) &&
                               title_writes_resolves_back_.Get(title::WritesResolvesBack);
  if (!FLAGS(qx4_suppress_reference_resolve) && !would_overwrite) return false;
  // Tests the count before raising it, so the log shows the 1st, the 10,001st and so on.
  if (suppressed_resolves_++ % 10'000 == 0) {
    ZUB_INFO(Gpu, "qx4_d3d9: reference RESOLVE suppressed (owned by D3D9): {} so far",
             suppressed_resolves_);
  }
  return true;
}

void TitleWorkarounds::CountSkippedDraw() {
  if (skipped_draws_++ % 100'000 == 0) {
    ZUB_INFO(Gpu, "qx4_d3d9: Yarvik raster skipped (owned by D3D9): {} draws so far",
             skipped_draws_);
  }
}

void TitleWorkarounds::LogFetchSequence(const Draw& draw) {
  if (FLAGS(qx4_dbg_fetch_seq) == 0) return;
  // The flag is its own countdown: set to 100, it logs 100 draws and stops at 0. The numbering is
  // separate and carries on if the flag is set again.
  --FLAGS(qx4_dbg_fetch_seq);
  const uint64_t number = logged_fetches_++;
  ZUB_WARN(Gpu, "qx4_d3d9: CPFETCH #{} idx={} s0={:08X} s1={:08X}", number, draw.packet_index_count,
           regs_.GetTextureFetchConstant(0).base_address(),
           regs_.GetTextureFetchConstant(1).base_address());
}

// Must run before anything reads draw.depth_control, as the system constants do.
void TitleWorkarounds::DisableSceneCompositeDepth(Draw& draw) {
  reg::DepthControl& control = draw.depth_control;
  if (!FLAGS(qx4_disable_scene_composite_depth) || !DrawsSceneComposite(regs_, draw.color_mask) ||
      !(control.stencil_enable || control.depth_test_enable)) {
    return;
  }
  // Logged before the bits are cleared, so that depth_norm shows what the draw would have used.
  if (depth_disabled_.Next()) {
    ZUB_WARN(Gpu,
             "[QX4 disable-composite-depth] count={} call={} surface_pitch={} color0=0x{:08X} "
             "depth_raw=0x{:08X} depth_norm=0x{:08X}",
             depth_disabled_.count(), draw.index, scene::kPitch, regs_[reg::RB_COLOR_INFO],
             regs_[reg::RB_DEPTHCONTROL], reg::ToWord(control));
  }
  control.stencil_enable = control.depth_test_enable = control.depth_write_enable = false;
}

reg::ColorControl TitleWorkarounds::GetColorControl(const Draw& draw) {
  auto control = regs_.Get<reg::ColorControl>();
  if (!FLAGS(qx4_disable_scene_composite_alpha_test) ||
      !DrawsSceneComposite(regs_, draw.color_mask) ||
      !(control.alpha_test_enable || control.alpha_to_mask_enable)) {
    return control;
  }
  if (alpha_test_disabled_.Next()) {
    ZUB_WARN(Gpu, "[QX4 disable-composite-alpha] count={} rb_colorcontrol=0x{:08X} alpha_ref={}",
             alpha_test_disabled_.count(), reg::ToWord(control),
             regs_.Get<float>(reg::RB_ALPHA_REF));
  }
  // The function is set too, so that a reader who looks at it without the enable bit also sees a
  // test that passes.
  control.alpha_function = xenos::CompareFunction::kAlways;
  control.alpha_test_enable = control.alpha_to_mask_enable = false;
  return control;
}

bool TitleWorkarounds::BypassBlackComposite(const Draw& draw) {
  if (!FLAGS(qx4_bypass_black_scene_composite) ||
      draw.pixel_shader_hash() != scene::kFinalCompositeShader || !(draw.used_texture_mask & 1) ||
      regs_.GetTextureFetchConstant(0).base_address() != scene::kCompositePictureAddress) {
    return false;
  }
  // The saved words must cover all that is copied over them, or UndoBypass would leave part of the
  // replacement behind.
  uint32_t* const fetch = regs_.data() + reg::SHADER_CONSTANT_FETCH_00_0;
  std::copy_n(fetch, bypassed_fetch_.size(), bypassed_fetch_.begin());
  std::ranges::copy(scene::kPingFetchConstant, fetch);
  if (bypasses_.Next()) {
    ZUB_WARN(
        Gpu,
        "[QX4 composite-bypass] final composite fetch0 0x1F938000 -> 0x1F6D8000 count={} call={}",
        bypasses_.count(), draw.index);
  }
  return true;
}

// Only for use after BypassBlackComposite has answered true: otherwise it writes stale words, or
// zeros, over the guest's constant.
void TitleWorkarounds::UndoBypass() {
  std::ranges::copy(bypassed_fetch_, regs_.data() + reg::SHADER_CONSTANT_FETCH_00_0);
}

}  // namespace zub::graphics::d3d12
