// What a draw surely overwrites, so that nothing has to be copied there first.
//
// Titles clear and filter by drawing one rectangle, nearly always right after they have changed
// targets: all its tiles then belong to others, whose contents nobody will see.
//
// Surely means that every sample of the rectangle's pixels passes, and that nothing of it is kept:
// colour is written in all channels and not blended, depth is always written, and stencil is
// replaced whole. What cannot be told counts as kept.

#include <algorithm>

#include "zub/graphics/draw_util.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {
namespace {

bool AllSamplesPass(const RegisterFile& regs, reg::DepthControl depth_control,
                    const Shader* pixel_shader) {
  // Which face is seen is not known, so with two sets of stencil operations nothing is sure.
  if (depth_control.stencil_enable && depth_control.back_stencil_enable &&
      draw_util::IsPrimitivePolygonal(regs)) {
    return false;
  }
  return !(pixel_shader && pixel_shader->kills_pixels()) &&
         !regs.Get<reg::ColorControl>().AlphaAffectsCoverage() && !depth_control.tests();
}

// Whether nothing of the old depth and stencil is kept, when all samples of the draw pass.
bool ReplacesDepthAndStencil(const RegisterFile& regs, reg::DepthControl control) {
  using enum xenos::StencilOp;
  return control.depth_test_enable && control.depth_write_enable && control.stencil_enable &&
         (control.stencil_pass == kReplace || control.stencil_pass == kZero) &&
         regs.Get<reg::StencilRefMask>(reg::RB_STENCILREFMASK).write_mask == 0xFF;
}

bool ReplacesColor(const RegisterFile& regs, uint32_t index, uint32_t color_mask) {
  return (color_mask >> 4 * index & 0xF) == 0xF && !regs.GetBlendControl(index).blends();
}

}  // namespace

void RenderTargetCache::SpareOverwrittenContents(reg::DepthControl depth_control,
                                                 uint32_t color_mask, const Shader& vertex_shader,
                                                 const Shader* pixel_shader) {
  const auto is_spared = [&](const Destination& destination) {
    if (destination.transfers.empty()) return false;
    const auto slot = static_cast<uint32_t>(&destination - last_used_.data());
    return slot == kDepthSlot ? ReplacesDepthAndStencil(register_file_, depth_control)
                              : ReplacesColor(register_file_, slot - 1, color_mask);
  };
  if (std::ranges::none_of(last_used_, is_spared) ||
      !AllSamplesPass(register_file_, depth_control, pixel_shader)) {
    return;
  }
  const auto is_newer_on_gpu = [&](const Shader::VertexBinding& binding) {
    const auto buffer = register_file_.GetVertexFetchConstant(binding.fetch_constant);
    return IsNewerOnGpu(buffer.address(), buffer.size());
  };
  if (std::ranges::any_of(vertex_shader.vertex_bindings(), is_newer_on_gpu)) return;

  const PixelRect rect = draw_extent_estimator_.FindCoveredRect(vertex_shader);
  for (Destination& destination : last_used_) {
    if (is_spared(destination)) SetOverwritten(destination, rect);
  }
}

}  // namespace zub::graphics
