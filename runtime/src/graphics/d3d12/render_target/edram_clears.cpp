/*
 * Fills the depth and colour areas of a resolve directly in the EDRAM buffer. Initialize makes one
 * compute pass for 32-bit and one for 64-bit samples, both with the same root signature. Clear
 * makes the view visible and sets the buffer's state, then calls Fill for each surface that is to
 * be cleared, and finally marks the writes for a later barrier.
 */
#include "render_target/edram_clears.h"

#include "shaders/resolve_clear_32bpp_cs.h"
#include "shaders/resolve_clear_32bpp_scaled_cs.h"
#include "shaders/resolve_clear_64bpp_cs.h"
#include "shaders/resolve_clear_64bpp_scaled_cs.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr uint32_t kConstantCount = 4;
// Selects elements of 1 << 4 = 16 bytes. Clear and Fill have to ask for the same view, since Fill
// looks up what Clear has added.
constexpr uint32_t kElementSizeLog2 = 4;

// In the order of passes_, which Fill indexes with is_64bpp.
constexpr ScalableShader kShaders[] = {{resolve_clear_32bpp_cs, resolve_clear_32bpp_scaled_cs},
                                       {resolve_clear_64bpp_cs, resolve_clear_64bpp_scaled_cs}};

}  // namespace

bool EdramClears::Initialize() {
  const auto signature = context_.MakeRootSignature(
      {RootParameter::Constants(0, kConstantCount), RootParameter::Uav(0)});
  if (!signature) {
    ZUB_ERROR(
        Gpu,
        "D3D12RenderTargetCache: Failed to create the resolve EDRAM buffer clear root signature");
    return false;
  }
  for (uint32_t i = 0; i < passes_.size(); ++i) {
    const uint32_t bits = 32 << i;
    if (!passes_[i].Initialize(context_.device(), signature, context_.ForScale(kShaders[i]),
                               fmt::format("Resolve Clear {}bpp", bits))) {
      ZUB_ERROR(
          Gpu,
          "D3D12RenderTargetCache: Failed to create the {}bpp resolve EDRAM buffer clear pipeline",
          bits);
      return false;
    }
  }
  return true;
}

bool EdramClears::Clear(const draw_util::ResolveInfo& info) {
  views_.Clear();
  views_.Add(edram_.TypedUav(kElementSizeLog2));
  // Comes before any recording, so a failure leaves the buffer and its state as they were.
  if (!views_.MakeVisible()) return false;

  edram_.SetEdramBufferState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  // Depth has a single clear word, which fills both places of the pair; colour brings two words of
  // its own.
  if (info.clears_depth()) Fill(info, info.depth_edram, {info.depth_clear, info.depth_clear});
  if (info.clears_color()) Fill(info, info.color_edram, {info.color_clear, info.color_clear_low});
  edram_.MarkEdramBufferModified(EdramBuffer::Writes::kCompute);
  return true;
}

void EdramClears::Fill(const draw_util::ResolveInfo& info, draw_util::ResolveEdramInfo surface,
                       std::array<uint32_t, 2> value) const {
  const uint32_t constants[kConstantCount] = {value[0], value[1], reg::ToWord(surface),
                                              reg::ToWord(info.coordinates)};

  // A group has 8 x 8 threads, and a thread fills eight samples of a row.
  const auto [scale_x, scale_y] = context_.settings.scale;
  // With width_div_8 = 10, a scale of 2 and two sample columns per pixel, this is 10 * 2 << 1 = 40
  // threads, thus 5 groups.
  const uint32_t threads_x = info.coordinates.width_div_8 * scale_x
                             << SampleColumnsLog2(surface.msaa_samples);
  // Rows need no division by 8: a group is eight rows high, and height_div_8 already counts in
  // eights.
  passes_[surface.is_64bpp].Dispatch(
      context_.recorder(), constants, {views_[edram_.TypedUav(kElementSizeLog2)]},
      DivideRoundingUp(threads_x, 8),
      info.height_div_8 * scale_y << SampleRowsLog2(surface.msaa_samples));
}

}  // namespace zub::graphics::d3d12
