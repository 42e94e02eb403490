// What a pipeline does besides its shaders, in the driver's terms.
#pragma once

#include <vulkan/vulkan.h>

#include <array>

#include "platform/d3d12.h"

namespace platform::graphics {

struct FixedFunctions {
  VkSampleCountFlagBits samples = VK_SAMPLE_COUNT_1_BIT;
  VkSampleMask sample_mask = 0;
  bool alpha_to_coverage = false;
  bool clips_depth = true;
  VkPipelineRasterizationStateCreateInfo rasterization{};
  VkPipelineDepthStencilStateCreateInfo depth_stencil{};
  std::array<VkPipelineColorBlendAttachmentState, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT>
      blending{};
};

FixedFunctions FixedFunctionsOf(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);

}  // namespace platform::graphics
