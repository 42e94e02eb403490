/*
 * Turns the fixed parts of a Direct3D 12 graphics pipeline description into Vulkan state.
 * FixedFunctionsOf fills one FixedFunctions value, and the small functions before it translate
 * single enumerations and the state of a stencil face. They keep no state and report no errors: an
 * enumeration value without a match falls back to a default.
 */
#include "fixed_functions.h"

namespace platform::graphics {
namespace {

// Both lists run in the same order, but Direct3D counts from 1 and Vulkan from 0: LESS_EQUAL is 4
// in the one and 3 in the other. The 0 of a cleared description lies outside the range and becomes
// ALWAYS.
constexpr VkCompareOp CompareOf(D3D12_COMPARISON_FUNC function) {
  return function >= D3D12_COMPARISON_FUNC_NEVER && function <= D3D12_COMPARISON_FUNC_ALWAYS
             ? static_cast<VkCompareOp>(function - D3D12_COMPARISON_FUNC_NEVER)
             : VK_COMPARE_OP_ALWAYS;
}

// The SAT operations stop at the end of the range and the plain ones wrap: from 255, INCR_SAT
// stays at 255 and INCR goes to 0. KEEP comes from the default.
constexpr VkStencilOp StencilOf(D3D12_STENCIL_OP operation) {
  switch (operation) {
    case D3D12_STENCIL_OP_ZERO:
      return VK_STENCIL_OP_ZERO;
    case D3D12_STENCIL_OP_REPLACE:
      return VK_STENCIL_OP_REPLACE;
    case D3D12_STENCIL_OP_INCR_SAT:
      return VK_STENCIL_OP_INCREMENT_AND_CLAMP;
    case D3D12_STENCIL_OP_DECR_SAT:
      return VK_STENCIL_OP_DECREMENT_AND_CLAMP;
    case D3D12_STENCIL_OP_INVERT:
      return VK_STENCIL_OP_INVERT;
    case D3D12_STENCIL_OP_INCR:
      return VK_STENCIL_OP_INCREMENT_AND_WRAP;
    case D3D12_STENCIL_OP_DECR:
      return VK_STENCIL_OP_DECREMENT_AND_WRAP;
    default:
      return VK_STENCIL_OP_KEEP;
  }
}

// Direct3D 12 sets the stencil reference on the command list, so it stays 0 here.
VkStencilOpState StencilStateOf(const D3D12_DEPTH_STENCILOP_DESC& face, UINT8 read, UINT8 write) {
  return {
      .failOp = StencilOf(face.StencilFailOp),
      .passOp = StencilOf(face.StencilPassOp),
      .depthFailOp = StencilOf(face.StencilDepthFailOp),
      .compareOp = CompareOf(face.StencilFunc),
      .compareMask = read,
      .writeMask = write,
  };
}

// One table serves colour and alpha factors, because Vulkan takes the constant's alpha where
// CONSTANT_COLOR stands as an alpha factor. ZERO comes from the default, as does whatever has no
// case.
constexpr VkBlendFactor FactorOf(D3D12_BLEND blend) {
  switch (blend) {
    case D3D12_BLEND_ONE:
      return VK_BLEND_FACTOR_ONE;
    case D3D12_BLEND_SRC_COLOR:
      return VK_BLEND_FACTOR_SRC_COLOR;
    case D3D12_BLEND_INV_SRC_COLOR:
      return VK_BLEND_FACTOR_ONE_MINUS_SRC_COLOR;
    case D3D12_BLEND_SRC_ALPHA:
      return VK_BLEND_FACTOR_SRC_ALPHA;
    case D3D12_BLEND_INV_SRC_ALPHA:
      return VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA;
    case D3D12_BLEND_DEST_ALPHA:
      return VK_BLEND_FACTOR_DST_ALPHA;
    case D3D12_BLEND_INV_DEST_ALPHA:
      return VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA;
    case D3D12_BLEND_DEST_COLOR:
      return VK_BLEND_FACTOR_DST_COLOR;
    case D3D12_BLEND_INV_DEST_COLOR:
      return VK_BLEND_FACTOR_ONE_MINUS_DST_COLOR;
    case D3D12_BLEND_SRC_ALPHA_SAT:
      return VK_BLEND_FACTOR_SRC_ALPHA_SATURATE;
    case D3D12_BLEND_BLEND_FACTOR:
      return VK_BLEND_FACTOR_CONSTANT_COLOR;
    case D3D12_BLEND_INV_BLEND_FACTOR:
      return VK_BLEND_FACTOR_ONE_MINUS_CONSTANT_COLOR;
    default:
      return VK_BLEND_FACTOR_ZERO;
  }
}

constexpr VkBlendOp OperationOf(D3D12_BLEND_OP operation) {
  switch (operation) {
    case D3D12_BLEND_OP_SUBTRACT:
      return VK_BLEND_OP_SUBTRACT;
    case D3D12_BLEND_OP_REV_SUBTRACT:
      return VK_BLEND_OP_REVERSE_SUBTRACT;
    case D3D12_BLEND_OP_MIN:
      return VK_BLEND_OP_MIN;
    case D3D12_BLEND_OP_MAX:
      return VK_BLEND_OP_MAX;
    default:
      return VK_BLEND_OP_ADD;
  }
}

}  // namespace

FixedFunctions FixedFunctionsOf(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  // A forced count wins over the target's: 4 forced with a SampleDesc.Count of 1 gives 4. The cast
  // below works because Vulkan's flag for n samples has the value n.
  const UINT forced_samples = desc.RasterizerState.ForcedSampleCount;
  FixedFunctions functions{
      .samples = static_cast<VkSampleCountFlagBits>(forced_samples ? forced_samples
                                                                   : desc.SampleDesc.Count),
      .sample_mask = desc.SampleMask,
      .alpha_to_coverage = desc.BlendState.AlphaToCoverageEnable != 0,
      .clips_depth = desc.RasterizerState.DepthClipEnable != 0,
  };

  const D3D12_RASTERIZER_DESC& raster = desc.RasterizerState;
  // In Vulkan, clamping by itself switches clipping off, so clips_depth carries that choice
  // separately. A bias clamp alone does not enable the bias, since it only limits what the other
  // two values add. The line width must be 1 unless the wide lines feature is on.
  functions.rasterization = {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .depthClampEnable = true,  // depths always end at the viewport's
      .polygonMode = raster.FillMode == D3D12_FILL_MODE_WIREFRAME ? VK_POLYGON_MODE_LINE
                                                                  : VK_POLYGON_MODE_FILL,
      .cullMode = raster.CullMode == D3D12_CULL_MODE_FRONT  ? VK_CULL_MODE_FRONT_BIT
                  : raster.CullMode == D3D12_CULL_MODE_BACK ? VK_CULL_MODE_BACK_BIT
                                                            : VK_CULL_MODE_NONE,
      .frontFace =
          raster.FrontCounterClockwise ? VK_FRONT_FACE_COUNTER_CLOCKWISE : VK_FRONT_FACE_CLOCKWISE,
      .depthBiasEnable = raster.DepthBias != 0 || raster.SlopeScaledDepthBias != 0,
      .depthBiasConstantFactor = static_cast<float>(raster.DepthBias),
      .depthBiasClamp = raster.DepthBiasClamp,
      .depthBiasSlopeFactor = raster.SlopeScaledDepthBias,
      .lineWidth = 1,
  };

  const D3D12_DEPTH_STENCIL_DESC& depth = desc.DepthStencilState;
  // With DepthEnable off no depth is written, whatever the write mask says; the stencil test is
  // switched independently of it.
  functions.depth_stencil = {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO,
      .depthTestEnable = depth.DepthEnable != 0,
      .depthWriteEnable = depth.DepthEnable && depth.DepthWriteMask == D3D12_DEPTH_WRITE_MASK_ALL,
      .depthCompareOp = CompareOf(depth.DepthFunc),
      .stencilTestEnable = depth.StencilEnable != 0,
      .front = StencilStateOf(depth.FrontFace, depth.StencilReadMask, depth.StencilWriteMask),
      .back = StencilStateOf(depth.BackFace, depth.StencilReadMask, depth.StencilWriteMask),
  };

  // All eight entries are filled, however many targets the pipeline has. Without
  // IndependentBlendEnable the description's entry 0 serves for each of them, its write mask
  // included.
  for (size_t i = 0; i < functions.blending.size(); ++i) {
    const D3D12_RENDER_TARGET_BLEND_DESC& target =
        desc.BlendState.RenderTarget[desc.BlendState.IndependentBlendEnable ? i : 0];
    // The write mask passes through unchanged, since both sides use 1, 2, 4 and 8 for red, green,
    // blue and alpha.
    functions.blending[i] = {
        .blendEnable = target.BlendEnable != 0,
        .srcColorBlendFactor = FactorOf(target.SrcBlend),
        .dstColorBlendFactor = FactorOf(target.DestBlend),
        .colorBlendOp = OperationOf(target.BlendOp),
        .srcAlphaBlendFactor = FactorOf(target.SrcBlendAlpha),
        .dstAlphaBlendFactor = FactorOf(target.DestBlendAlpha),
        .alphaBlendOp = OperationOf(target.BlendOpAlpha),
        .colorWriteMask = target.RenderTargetWriteMask,
    };
  }
  return functions;
}

}  // namespace platform::graphics
