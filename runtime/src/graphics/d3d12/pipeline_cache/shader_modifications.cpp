/*
 * Packs register state and the traits of a draw's shaders into the 64-bit values that select their
 * translations. The interpolator mask is worked out once from both shaders and given to both, so
 * that what one puts out is what the other takes in. The helpers for the pixel side dereference
 * the pixel shader, so they run only when the draw has one.
 */
#include "pipeline_cache/shader_modifications.h"

#include <algorithm>
#include <bit>

#include "draw/draw.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics::d3d12 {
namespace {

uint32_t DynamicRegisterCount(const Shader& shader, uint32_t last_register) {
  // Without dynamic addressing the count is 0, so the register setting does not split
  // translations. Otherwise the larger bound wins: a static bound of 10 and a last register of 15
  // give 16.
  if (!shader.uses_register_dynamic_addressing()) return 0;
  return std::max(shader.register_static_address_bound(), last_register + 1);
}

uint32_t CentroidInterpolators(const RegisterFile& regs) {
  // With a single sample there is nothing to choose, and 0 lets such draws share a translation
  // whatever sample_control says.
  if (regs.Get<reg::SurfaceInfo>().msaa_samples == xenos::MsaaSamples::k1X) return 0;
  switch (regs.Get<reg::ContextMisc>().sample_control) {
    case xenos::SampleControl::kCentroidsOnly:
      return UINT32_MAX;
    case xenos::SampleControl::kCentersOnly:
      return 0;
    default:
      // The register marks centers and the result marks centroids, hence the inversion: 0101 in
      // the low bits becomes 1010. The high bits come out set too, and the caller masks them off.
      return ~regs.Get<reg::InterpolatorControl>().sampled_at_center;
  }
}

DepthStencilMode ChooseDepthStencilMode(const RegisterFile& regs, const Draw& draw,
                                        const D3D12RenderTargetCache& render_target_cache) {
  if (render_target_cache.RenderTargetPathInUse() == RenderTargetPath::kRov) {
    return DepthStencilMode::kNormal;
  }
  const RenderTargetSettings& settings = render_target_cache.settings();
  // Decided before the early hint, so a draw whose depth is converted in the pixel shader doesn't
  // get kEarlyHint, even if its shader has no other effect on depth.
  if (draw.depth_control.depth_test_enable && settings.depth_float24_convert_in_ps &&
      regs.Get<reg::DepthInfo>().format == xenos::DepthRenderTargetFormat::kD24FS8) {
    return settings.depth_float24_round ? DepthStencilMode::kFloat24Rounding
                                        : DepthStencilMode::kFloat24Truncating;
  }
  const Shader& shader = *draw.pixel_shader;
  // An early test would store depth for pixels that the shader then kills, or skip the memory
  // exports of hidden ones. Alpha counts only if color target 0 is written, as coverage is taken
  // from it.
  const bool must_run_first =
      shader.kills_pixels() || shader.writes_depth() || shader.memexport_eM_written() ||
      (shader.writes_color_target(0) && regs.Get<reg::ColorControl>().AlphaAffectsCoverage());
  return must_run_first ? DepthStencilMode::kNormal : DepthStencilMode::kEarlyHint;
}

uint64_t ComputeVertexShaderModification(const RegisterFile& regs, const Draw& draw,
                                         uint32_t interpolator_mask) {
  const Shader& shader = *draw.vertex_shader;
  ShaderModificationBits bits(DxbcShaderTranslator::GetDefaultVertexShaderModification(
      DynamicRegisterCount(shader, regs.Get<reg::ProgramControl>().vertex_last_register),
      draw.primitives.host_vertex_shader_kind));
  const auto clip = regs.Get<reg::ClipControl>();
  const uint32_t planes = clip.enabled_user_planes();
  bits.vertex.interpolator_mask = interpolator_mask;
  // Just the number of planes gets into the bits, not which they are: 101001 gives 3.
  bits.vertex.user_clip_plane_count = std::popcount(planes);
  // The cull setting is ignored when no plane is enabled, so a leftover register value does not
  // ask for another translation.
  bits.vertex.user_clip_plane_cull = planes && clip.user_planes_cull_only;
  bits.vertex.vertex_kill_cull = shader.writes_kill_vertex() && !clip.vertex_kill_or;
  bits.vertex.output_point_size = shader.writes_point_size() && draw_util::IsPrimitivePoint(regs);
  bits.vertex.point_clip_mode = clip.point_user_plane_mode;
  return bits.value;
}

uint64_t ComputePixelShaderModification(const RegisterFile& regs, const Draw& draw,
                                        uint32_t interpolator_mask, uint32_t param_gen_interpolator,
                                        DepthStencilMode mode) {
  ShaderModificationBits bits(
      DxbcShaderTranslator::GetDefaultPixelShaderModification(DynamicRegisterCount(
          *draw.pixel_shader, regs.Get<reg::ProgramControl>().pixel_last_register)));
  bits.pixel.interpolator_mask = interpolator_mask;
  // Cuts the centroid mask, which may be all ones, down to the interpolators in use.
  bits.pixel.centroid_mask = interpolator_mask & CentroidInterpolators(regs);
  // An index out of range means there is none. The three fields then keep their defaults, and the
  // index itself stays out of the bits.
  if (param_gen_interpolator < kUcodeInterpolatorCount) {
    bits.pixel.param_gen_enable = true;
    bits.pixel.param_gen_register = param_gen_interpolator;
    bits.pixel.param_gen_point = draw_util::IsPrimitivePoint(regs);
  }
  bits.pixel.depth_stencil_mode = mode;
  return bits.value;
}

}  // namespace

ShaderModifications ComputeShaderModifications(const RegisterFile& regs, const Draw& draw,
                                               const D3D12RenderTargetCache& render_target_cache) {
  // Depth-only draws need no interpolators, hence the mask of 0. The pixel value stays 0 through
  // its default.
  if (!draw.pixel_shader) return {ComputeVertexShaderModification(regs, draw, 0)};

  uint32_t param_gen_interpolator = Shader::kNoParamGenInterpolator;
  // An interpolator counts only if it is both written and read: 0111 and 1101 give 0101. The call
  // comes before the return because param_gen_interpolator is passed to it and used there.
  const uint32_t interpolator_mask =
      draw.vertex_shader->writes_interpolators() &
      draw.pixel_shader->ComputeInterpolatorMask(
          regs.Get<reg::ProgramControl>(), regs.Get<reg::ContextMisc>(), param_gen_interpolator);
  return {ComputeVertexShaderModification(regs, draw, interpolator_mask),
          ComputePixelShaderModification(regs, draw, interpolator_mask, param_gen_interpolator,
                                         ChooseDepthStencilMode(regs, draw, render_target_cache))};
}

}  // namespace zub::graphics::d3d12
