/*
 * Boils a draw's registers and shaders down to the fixed block of bytes that identifies its
 * pipeline. DescribePipeline starts from a zeroed description and hands it from helper to helper,
 * so state without effect stays 0 and draws that need the same pipeline get the same bytes.
 * Primitives come first, as they are described even when nothing is rasterized; then faces and
 * clipping; then, unless the ROV path is in use, bias, depth, stencil and colour targets.
 * ComputeGeometryShaderKey belongs to a later step: it reads the shaders' modifications, which
 * DescribePipeline leaves at 0.
 */
#include "pipeline_cache/pipeline_description.h"

#include <xxhash.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "draw/draw.h"
#include "zub/graphics/d3d12/flags.h"

namespace zub::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;

struct HostBlendFactors {
  PipelineBlendFactor color;
  PipelineBlendFactor alpha;
};

// The host's alpha takes no colours, and it has one constant for both.
HostBlendFactors ToHost(xenos::BlendFactor factor) {
  using enum PipelineBlendFactor;
  // Indexed by the guest's number: 4 gives {kSourceColor, kSourceAlpha}. Entries 17 to 31 are not
  // listed and so are zeroed, which is {kZero, kZero}.
  static constexpr HostBlendFactors kFactors[32] = {
      {kZero, kZero},
      {kOne, kOne},
      {kZero, kZero},
      {kZero, kZero},
      {kSourceColor, kSourceAlpha},
      {kInverseSourceColor, kInverseSourceAlpha},
      {kSourceAlpha, kSourceAlpha},
      {kInverseSourceAlpha, kInverseSourceAlpha},
      {kDestColor, kDestAlpha},
      {kInverseDestColor, kInverseDestAlpha},
      {kDestAlpha, kDestAlpha},
      {kInverseDestAlpha, kInverseDestAlpha},
      {kConstant, kConstant},
      {kInverseConstant, kInverseConstant},
      {kConstant, kConstant},
      {kInverseConstant, kInverseConstant},
      {kSourceAlphaSaturated, kSourceAlphaSaturated},
  };
  return kFactors[static_cast<size_t>(factor)];
}

void DescribePrimitives(const PrimitiveProcessor::ProcessingResult& primitives,
                        PipelineDescription& description) {
  // The cut value follows the width of the indices that the host reads, which is why the
  // processor's result is asked and not the guest's registers. Without reset strip_cut stays
  // kNone.
  if (primitives.host_primitive_reset_enabled) {
    const bool is_wide = primitives.host_index_format == xenos::IndexFormat::kInt32;
    description.strip_cut = is_wide ? StripCut::kFFFFFFFF : StripCut::kFFFF;
  }
  // The tessellation mode takes the place of the topology in the same two bits. A patch also gets
  // no geometry shader, hence the early return.
  if (primitives.IsTessellated()) {
    description.topology_or_tessellation = static_cast<uint32_t>(primitives.tessellation_mode);
    return;
  }

  TopologyType topology = TopologyType::kTriangle;
  switch (primitives.host_primitive_type) {
    case PrimitiveType::kPointList:
      topology = TopologyType::kPoint;
      description.geometry_shader = GeometryShaderKind::kPointList;
      break;
    case PrimitiveType::kLineList:
    case PrimitiveType::kLineStrip:
    case PrimitiveType::k2DLineStrip:
      topology = TopologyType::kLine;
      break;
    // Rectangles keep kTriangle: their three vertices reach the geometry shader as a triangle.
    case PrimitiveType::kRectangleList:
      description.geometry_shader = GeometryShaderKind::kRectangleList;
      break;
    case PrimitiveType::kQuadList:
      // A line with its two neighbours is the host's one primitive of four vertices.
      topology = TopologyType::kLine;
      description.geometry_shader = GeometryShaderKind::kQuadList;
      break;
    default:
      break;
  }
  description.topology_or_tessellation = static_cast<uint32_t>(topology);
}

// Called for polygonal draws alone. A culled face has no say in wireframe: with back faces culled,
// front_fill decides by itself. If both faces are visible, one that isn't filled with triangles
// turns both to wireframe.
void DescribeFaces(reg::SetupModeControl mode, PipelineDescription& description) {
  description.front_counter_clockwise = !mode.front_is_clockwise;
  description.cull_mode = mode.cull_front  ? CullMode::kFront
                          : mode.cull_back ? CullMode::kBack
                                           : CullMode::kNone;
  // The host draws both faces in one way, and has no points.
  description.wireframe =
      mode.polygon_mode == xenos::PolygonMode::kPerFace &&
      ((!mode.cull_front && mode.front_fill != xenos::PolygonFill::kTriangles) ||
       (!mode.cull_back && mode.back_fill != xenos::PolygonFill::kTriangles));
}

// The host counts in steps of its depth buffer, which has three more bits of mantissa than the
// guest's floats.
int32_t ToDepthBias(float offset, xenos::DepthRenderTargetFormat format) {
  // NaN would pass through the arithmetic below, and converting it to an integer is undefined.
  if (std::isnan(offset)) return 0;
  // Rounding up keeps a tiny offset from vanishing. An offset of 0.000001 is 2.1 steps of a
  // kD24FS8 buffer, so 3, times 8 is 24; in the other format it is 16.8 steps, so 17.
  const float steps = format == xenos::DepthRenderTargetFormat::kD24FS8
                          ? std::ceil(std::abs(offset) * (1 << 21)) * 8
                          : std::ceil(std::abs(offset) * 0xFFFFFF);
  // The minimum is taken as double because a float cannot hold INT32_MAX: it would round up to
  // 2^31, and the cast would overflow. The sign comes back last, so negative offsets are rounded
  // away from zero too, and huge or infinite ones end at plus or minus 2147483647.
  return static_cast<int32_t>(std::copysign(std::min<double>(steps, INT32_MAX), offset));
}

void DescribeDepthStencil(const RegisterFile& regs, const Draw& draw,
                          PipelineDescription& description) {
  // Together with no write, kAlways is what uses_depth() takes for an unused depth buffer. It has
  // to be set before the return below, since a 0 left here would mean "never" and count as a use.
  description.depth_function = xenos::CompareFunction::kAlways;
  if (!draw.render_targets.has_depth()) return;

  const reg::DepthControl control = draw.depth_control;
  // Depth is written only under an enabled test; with the test off, the write bit is dropped.
  if (control.depth_test_enable) {
    description.depth_function = control.depth_function;
    description.depth_write = control.depth_write_enable;
  }
  if (control.stencil_enable) {
    const reg::StencilRefMask masks = GetHostStencilRefMask(regs, draw);
    // Points and lines have no back face. The back fields then repeat the front's, so leftover
    // back state in the registers can't split one pipeline into several.
    const bool has_back = draw.polygonal && control.back_stencil_enable;
    description.stencil_enable = true;
    description.stencil_read_mask = masks.read_mask;
    description.stencil_write_mask = masks.write_mask;
    description.front_fail = control.stencil_fail;
    description.front_depth_fail = control.stencil_depth_fail;
    description.front_pass = control.stencil_pass;
    description.front_function = control.stencil_function;
    description.back_fail = has_back ? control.back_stencil_fail : control.stencil_fail;
    description.back_depth_fail =
        has_back ? control.back_stencil_depth_fail : control.stencil_depth_fail;
    description.back_pass = has_back ? control.back_stencil_pass : control.stencil_pass;
    description.back_function = has_back ? control.back_stencil_function : control.stencil_function;
  }
  // Must follow both blocks above, whose fields it reads. A depth buffer that is bound but neither
  // tested nor written leaves the format at 0.
  if (description.uses_depth_stencil()) {
    description.depth_format = static_cast<xenos::DepthRenderTargetFormat>(
        draw.render_targets.formats[RenderTargetCache::kDepthSlot]);
  }
}

PipelineRenderTarget DescribeRenderTarget(const RegisterFile& regs, const Draw& draw,
                                          uint32_t index) {
  constexpr reg::BlendControl kNoBlending = {.color_source = xenos::BlendFactor::kOne,
                                             .alpha_source = xenos::BlendFactor::kOne};
  const uint32_t write_mask = draw.color_mask_of(index);
  // With nothing written, blending has no effect, so the guest's factors are replaced by fixed
  // ones and don't make a new pipeline. The target itself stays in use with its format.
  const reg::BlendControl blend = write_mask ? regs.GetBlendControl(index) : kNoBlending;
  PipelineRenderTarget target{};
  target.used = true;
  target.format = static_cast<xenos::ColorTargetFormat>(draw.render_targets.color_format(index));
  target.color_source = ToHost(blend.color_source).color;
  target.color_dest = ToHost(blend.color_dest).color;
  target.color_op = blend.color_op;
  target.alpha_source = ToHost(blend.alpha_source).alpha;
  target.alpha_dest = ToHost(blend.alpha_dest).alpha;
  target.alpha_op = blend.alpha_op;
  target.write_mask = write_mask;
  return target;
}

void DescribeOutputMerger(const RegisterFile& regs, const Draw& draw,
                          PipelineDescription& description) {
  const draw_util::PolygonOffset offset = draw_util::GetPolygonOffset(regs, draw.polygonal);
  description.depth_bias = ToDepthBias(offset.offset, regs.Get<reg::DepthInfo>().format);
  description.slope_scaled_depth_bias = offset.scale / 16;
  DescribeDepthStencil(regs, draw, description);

  // Has to come after DescribeDepthStencil, which sets what uses_depth_stencil() looks at. If
  // there is no depth, stencil or colour target, the sample count stays 0.
  bool has_target = description.uses_depth_stencil();
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (!draw.render_targets.has_color(i)) continue;
    description.render_targets[i] = DescribeRenderTarget(regs, draw, i);
    has_target = true;
  }
  if (has_target) description.samples = regs.Get<reg::SurfaceInfo>().msaa_samples;
}

}  // namespace

// Hashes the bytes that operator== compares, unused bits included, so equal descriptions have
// equal hashes. Changing the layout changes the hashes.
uint64_t PipelineDescription::Hash() const { return XXH3_64bits(this, sizeof *this); }

PipelineDescription DescribePipeline(const RegisterFile& regs, const Draw& draw,
                                     bool edram_is_rov) {
  // Members not named here start at 0, and the helpers rely on that: they write only what applies
  // to the draw.
  PipelineDescription description{.vertex_shader_hash = draw.vertex_shader_hash(),
                                  .pixel_shader_hash = draw.pixel_shader_hash()};
  DescribePrimitives(draw.primitives, description);
  // The rest would have no effect. It leaves depth_function at 0, which counts as a use of depth;
  // CreateD3D12Pipeline clears the tests again for kEverything.
  if (!draw.can_rasterize) {
    description.cull_mode = CullMode::kEverything;
    return description;
  }

  if (draw.polygonal) DescribeFaces(regs.Get<reg::SetupModeControl>(), description);
  // After DescribeFaces, whose assignment would otherwise overwrite the flag's.
  if (draw.primitives.IsTessellated() && FLAGS(d3d12_tessellation_wireframe)) {
    description.wireframe = true;
  }
  description.depth_clip = !regs.Get<reg::ClipControl>().clip_disable;

  if (edram_is_rov) {
    // Without a target the host cannot rasterize two samples.
    const xenos::MsaaSamples samples = regs.Get<reg::SurfaceInfo>().msaa_samples;
    // SetOutputMerger turns down k2X on this path, so two samples become four here.
    description.samples = samples == xenos::MsaaSamples::k2X ? xenos::MsaaSamples::k4X : samples;
  } else {
    DescribeOutputMerger(regs, draw, description);
  }
  return description;
}

// Needs the shaders' modifications filled in: from zeroed ones it would get no interpolators. The
// count is the number of bits set, so a mask of 0b1011 gives 3.
std::optional<GeometryShaderKey> ComputeGeometryShaderKey(const PipelineDescription& description) {
  if (description.geometry_shader == GeometryShaderKind::kNone) return std::nullopt;
  const auto vertex = ShaderModificationBits(description.vertex_shader_modification).vertex;
  const auto pixel = ShaderModificationBits(description.pixel_shader_modification).pixel;
  return GeometryShaderKey{.kind = description.geometry_shader,
                           .interpolator_count = static_cast<uint32_t>(
                               std::popcount<uint32_t>(vertex.interpolator_mask)),
                           .user_clip_plane_count = vertex.user_clip_plane_count,
                           .user_planes_cull = vertex.user_clip_plane_cull,
                           .has_vertex_kill = vertex.vertex_kill_cull,
                           .has_point_size = vertex.output_point_size,
                           .has_sprite_coordinates = pixel.param_gen_point,
                           .point_clip_mode = vertex.point_clip_mode};
}

}  // namespace zub::graphics::d3d12
