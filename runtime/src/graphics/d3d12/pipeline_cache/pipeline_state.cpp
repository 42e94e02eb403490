/*
 * Expands a description and its shaders' code into Direct3D's state structure and creates the
 * pipeline from it. CreateD3D12Pipeline sets the common parts, then SetVertexStages and
 * SetOutputMerger add theirs to the same local structure; either returns false for a combination
 * with no host form, and Direct3D is then not asked at all. What they leave alone keeps its zeroed
 * or preset value, which stands for "off". A draw that rasterizes nothing loses its pixel shader
 * and depth tests last, after the other steps have set them.
 */
#include "pipeline_cache/pipeline_state.h"

#include <algorithm>
#include <string>

#include "shaders/adaptive_quad_hs.h"
#include "shaders/adaptive_triangle_hs.h"
#include "shaders/continuous_quad_1_hs.h"
#include "shaders/continuous_quad_4_hs.h"
#include "shaders/continuous_triangle_1_hs.h"
#include "shaders/continuous_triangle_3_hs.h"
#include "shaders/discrete_quad_1_hs.h"
#include "shaders/discrete_quad_4_hs.h"
#include "shaders/discrete_triangle_1_hs.h"
#include "shaders/discrete_triangle_3_hs.h"
#include "shaders/float24_round_ps.h"
#include "shaders/float24_truncate_ps.h"
#include "shaders/tessellation_adaptive_vs.h"
#include "shaders/tessellation_indexed_vs.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using util::Bytecode;
using StateDesc = D3D12_GRAPHICS_PIPELINE_STATE_DESC;

// The guest's numbers are one less than the host's.
D3D12_COMPARISON_FUNC ToHost(xenos::CompareFunction function) {
  // So the guest's 0 becomes D3D12_COMPARISON_FUNC_NEVER, which is 1.
  return static_cast<D3D12_COMPARISON_FUNC>(static_cast<uint32_t>(function) + 1);
}
D3D12_STENCIL_OP ToHost(xenos::StencilOp operation) {
  // Likewise 0 becomes D3D12_STENCIL_OP_KEEP, so a zeroed field still gives a valid operation.
  return static_cast<D3D12_STENCIL_OP>(static_cast<uint32_t>(operation) + 1);
}

D3D12_BLEND ToHost(PipelineBlendFactor factor) {
  // In the order of PipelineBlendFactor. The size covers its four-bit fields; the last three
  // entries are 0, which is no D3D12_BLEND.
  static constexpr D3D12_BLEND kFactors[16] = {
      D3D12_BLEND_ZERO,         D3D12_BLEND_ONE,
      D3D12_BLEND_SRC_COLOR,    D3D12_BLEND_INV_SRC_COLOR,
      D3D12_BLEND_SRC_ALPHA,    D3D12_BLEND_INV_SRC_ALPHA,
      D3D12_BLEND_DEST_COLOR,   D3D12_BLEND_INV_DEST_COLOR,
      D3D12_BLEND_DEST_ALPHA,   D3D12_BLEND_INV_DEST_ALPHA,
      D3D12_BLEND_BLEND_FACTOR, D3D12_BLEND_INV_BLEND_FACTOR,
      D3D12_BLEND_SRC_ALPHA_SAT};
  return kFactors[static_cast<size_t>(factor)];
}

// The two enumerations are numbered differently, so adding one won't do here. Anything not listed
// is taken as an addition.
D3D12_BLEND_OP ToHost(xenos::BlendOp operation) {
  switch (operation) {
    case xenos::BlendOp::kSubtract:
      return D3D12_BLEND_OP_SUBTRACT;
    case xenos::BlendOp::kMin:
      return D3D12_BLEND_OP_MIN;
    case xenos::BlendOp::kMax:
      return D3D12_BLEND_OP_MAX;
    case xenos::BlendOp::kReverseSubtract:
      return D3D12_BLEND_OP_REV_SUBTRACT;
    default:
      return D3D12_BLEND_OP_ADD;
  }
}

// The hull shader of a tessellated draw. Empty for lines, and for adaptive patches with indexed
// control points.
std::span<const uint32_t> ChooseHullShader(uint32_t tessellation_mode, HostVertexShaderKind kind) {
  constexpr auto kFirst = HostVertexShaderKind::kTriangleDomainPerControlPoint;
  // By xenos::TessellationMode, then by the kind.
  static constexpr std::span<const uint32_t> kShaders[4][4] = {
      {discrete_triangle_3_hs, discrete_triangle_1_hs, discrete_quad_4_hs, discrete_quad_1_hs},
      {continuous_triangle_3_hs, continuous_triangle_1_hs, continuous_quad_4_hs,
       continuous_quad_1_hs},
      {{}, adaptive_triangle_hs, {}, adaptive_quad_hs},
  };
  // Kinds before the first domain kind would make the subtraction below wrap around.
  if (kind < kFirst) return {};
  // With mode 1 and the kind right after kFirst this is row 1, column 1: continuous_triangle_1_hs.
  // The fourth row is empty, so the mode's two bits can't index past the table; a mode of 3 yields
  // an empty span.
  return kShaders[tessellation_mode][static_cast<size_t>(kind) - static_cast<size_t>(kFirst)];
}

// False if the stages don't fit together: a patch without a hull shader, a vertex shader of an
// unsuitable kind, or an undefined topology.
bool SetVertexStages(const PipelineRuntimeDescription& runtime, StateDesc& state) {
  const PipelineDescription& description = runtime.description;
  if (description.strip_cut == StripCut::kFFFF) {
    state.IBStripCutValue = D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF;
  } else if (description.strip_cut == StripCut::kFFFFFFFF) {
    state.IBStripCutValue = D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFFFFFF;
  }
  state.GS = Bytecode(runtime.geometry_shader);

  const uint32_t mode = description.topology_or_tessellation;
  // The guest's vertex shader runs as the domain shader here. A built-in vertex shader takes its
  // place at the front, and another one feeds the hull shader when the patch is adaptive.
  if (description.is_tessellated()) {
    const bool is_adaptive = mode == static_cast<uint32_t>(xenos::TessellationMode::kAdaptive);
    state.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
    state.VS = is_adaptive ? Bytecode(tessellation_adaptive_vs) : Bytecode(tessellation_indexed_vs);
    state.HS = Bytecode(ChooseHullShader(mode, description.host_vertex_shader_kind()));
    state.DS = Bytecode(runtime.vertex_shader);
    // An empty hull shader is how ChooseHullShader reports a patch it has no shader for.
    return state.HS.BytecodeLength != 0;
  }
  // Indexed by TopologyType. The fourth entry catches the value 3, which the two bits can hold,
  // and the return below turns it down.
  static constexpr D3D12_PRIMITIVE_TOPOLOGY_TYPE kTopologies[4] = {
      D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE,
      D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE, D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED};
  state.PrimitiveTopologyType = kTopologies[mode];
  state.VS = Bytecode(runtime.vertex_shader);
  // On this path the code must have been translated as a plain vertex shader; any other kind
  // expects stages that aren't set here.
  return description.host_vertex_shader_kind() == HostVertexShaderKind::kVertex &&
         state.PrimitiveTopologyType != D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED;
}

D3D12_RASTERIZER_DESC DescribeRasterizer(const PipelineDescription& description,
                                         ResolutionScale scale) {
  // Direct3D cannot cull both faces, so kEverything falls to D3D12_CULL_MODE_NONE, and
  // CreateD3D12Pipeline drops the pixel shader and the tests instead. At a scale of 3 a guest's
  // pixel spans three of the host's, so depth changes a third as much from one to the next; the
  // multiplication makes up for it. There is one bias for both axes, hence the larger scale: 1.5
  // at 2x3 becomes 4.5.
  return {.FillMode = description.wireframe ? D3D12_FILL_MODE_WIREFRAME : D3D12_FILL_MODE_SOLID,
          .CullMode = description.cull_mode == CullMode::kFront  ? D3D12_CULL_MODE_FRONT
                      : description.cull_mode == CullMode::kBack ? D3D12_CULL_MODE_BACK
                                                                 : D3D12_CULL_MODE_NONE,
          .FrontCounterClockwise = description.front_counter_clockwise != 0,
          .DepthBias = description.depth_bias,
          .SlopeScaledDepthBias = description.slope_scaled_depth_bias * std::max(scale.x, scale.y),
          .DepthClipEnable = description.depth_clip != 0};
}

void SetDepthStencil(const PipelineDescription& description, const RenderTargetSettings& settings,
                     StateDesc& state) {
  // Then DSVFormat stays 0, DXGI_FORMAT_UNKNOWN, and both tests stay disabled.
  if (!description.uses_depth_stencil()) return;
  state.DSVFormat =
      D3D12RenderTargetCache::HostFormatForDepthRenderTarget(description.depth_format);
  D3D12_DEPTH_STENCIL_DESC& tests = state.DepthStencilState;

  // A draw that uses only the stencil gets the format above but no depth test.
  if (description.uses_depth()) {
    tests.DepthEnable = true;
    tests.DepthWriteMask =
        description.depth_write ? D3D12_DEPTH_WRITE_MASK_ALL : D3D12_DEPTH_WRITE_MASK_ZERO;
    tests.DepthFunc = ToHost(description.depth_function);
    // Converting depth to 24-bit floats takes a pixel shader, and this draw has none of its own.
    // The built-in one either rounds or truncates, as the settings say. It relies on state.PS
    // being filled in already, since it replaces it.
    if (!description.pixel_shader_hash && settings.depth_float24_convert_in_ps &&
        description.depth_format == xenos::DepthRenderTargetFormat::kD24FS8) {
      state.PS =
          settings.depth_float24_round ? Bytecode(float24_round_ps) : Bytecode(float24_truncate_ps);
    }
  }
  if (description.stencil_enable) {
    tests.StencilEnable = true;
    tests.StencilReadMask = description.stencil_read_mask;
    tests.StencilWriteMask = description.stencil_write_mask;
    // In the order of D3D12_DEPTH_STENCILOP_DESC: fail, depth fail, pass, function. The first
    // three share a type, so the compiler wouldn't notice a swap.
    tests.FrontFace = {ToHost(description.front_fail), ToHost(description.front_depth_fail),
                       ToHost(description.front_pass), ToHost(description.front_function)};
    tests.BackFace = {ToHost(description.back_fail), ToHost(description.back_depth_fail),
                      ToHost(description.back_pass), ToHost(description.back_function)};
  }
}

D3D12_RENDER_TARGET_BLEND_DESC DescribeBlending(const PipelineRenderTarget& target) {
  const auto write_mask = static_cast<UINT8>(target.write_mask);
  // The mask is needed even without blending: left at 0, it would stop all writes to the target.
  if (!target.blends()) return {.RenderTargetWriteMask = write_mask};
  return {.BlendEnable = true,
          .SrcBlend = ToHost(target.color_source),
          .DestBlend = ToHost(target.color_dest),
          .BlendOp = ToHost(target.color_op),
          .SrcBlendAlpha = ToHost(target.alpha_source),
          .DestBlendAlpha = ToHost(target.alpha_dest),
          .BlendOpAlpha = ToHost(target.alpha_op),
          .RenderTargetWriteMask = write_mask};
}

bool SetOutputMerger(const PipelineDescription& description, const D3D12RenderTargetCache& cache,
                     StateDesc& state) {
  // The field has two bits, so it can hold one value past k4X.
  if (description.samples > xenos::MsaaSamples::k4X) return false;
  // With ROVs no targets are bound, so the sample count has to be forced on the rasterizer, and
  // formats, blending and depth state are left out. DescribePipeline has already made four samples
  // of two; a description that still says k2X is refused.
  if (cache.RenderTargetPathInUse() == RenderTargetPath::kRov) {
    state.RasterizerState.ForcedSampleCount = SampleCount(description.samples);
    return description.samples != xenos::MsaaSamples::k2X;
  }

  state.SampleDesc.Count = cache.settings().HostSampleCount(description.samples);
  state.SampleMask = cache.settings().HostSampleMask(description.samples);
  SetDepthStencil(description, cache.settings(), state);
  // Without it Direct3D would apply the blending of target 0 to all of them.
  state.BlendState.IndependentBlendEnable = true;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    const PipelineRenderTarget& target = description.render_targets[i];
    if (!target.used) continue;
    // One past the highest target in use, not how many there are: targets 0 and 2 give 3, and slot
    // 1 stays DXGI_FORMAT_UNKNOWN.
    state.NumRenderTargets = i + 1;
    state.RTVFormats[i] = cache.HostFormatForColorRenderTarget(target.format);
    if (state.RTVFormats[i] == DXGI_FORMAT_UNKNOWN) return false;
    state.BlendState.RenderTarget[i] = DescribeBlending(target);
  }
  return true;
}

// For the log and for debuggers. It leaves out modifications and fixed state, so different
// pipelines can share a name.
std::string NameOf(const PipelineDescription& description) {
  std::string name = fmt::format("VS {:016X}", description.vertex_shader_hash);
  if (description.pixel_shader_hash) {
    name += fmt::format(", PS {:016X}", description.pixel_shader_hash);
  }
  return name;
}

}  // namespace

platform::ComPtr<ID3D12PipelineState> CreateD3D12Pipeline(
    ID3D12Device* device, const D3D12RenderTargetCache& render_target_cache,
    const PipelineRuntimeDescription& runtime) {
  const PipelineDescription& description = runtime.description;
  const std::string name = NameOf(description);
  ZUB_DEBUG(Gpu, "Creating graphics pipeline with {}", name);

  // The full mask and the single sample are what the ROV path ends up with, as SetOutputMerger
  // returns there before replacing them.
  StateDesc state = {.pRootSignature = runtime.root_signature,
                     .PS = Bytecode(runtime.pixel_shader),
                     .SampleMask = UINT32_MAX,
                     .RasterizerState = DescribeRasterizer(
                         description, render_target_cache.draw_resolution_scale()),
                     .SampleDesc = {1, 0}};
  // Gives null without an error in the log; only a failure in Direct3D itself is logged, below.
  if (!SetVertexStages(runtime, state) ||
      !SetOutputMerger(description, render_target_cache, state)) {
    return nullptr;
  }
  // Must come after the two calls above. DescribePipeline left depth_function at 0 for such a
  // draw, so SetDepthStencil may have turned on a test that never passes. Without a pixel shader
  // and tests, the draw leaves nothing behind.
  if (description.cull_mode == CullMode::kEverything) {
    state.PS = {};
    state.DepthStencilState = {};
  }

  auto pipeline = util::MakeGraphicsPipelineState(device, state);
  if (!pipeline) {
    ZUB_ERROR(Gpu, "Failed to create graphics pipeline with {}", name);
    return nullptr;
  }
  util::SetObjectName(*pipeline, name);
  return pipeline;
}

}  // namespace zub::graphics::d3d12
