// From a description to Direct3D's state object.
#pragma once

#include <cstdint>
#include <span>

#include "pipeline_cache/pipeline_description.h"
#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

class D3D12RenderTargetCache;

// A description with the code of its shaders. An empty one is none.
struct PipelineRuntimeDescription {
  PipelineDescription description;
  ID3D12RootSignature* root_signature = nullptr;
  std::span<const uint8_t> vertex_shader;
  std::span<const uint8_t> pixel_shader;
  std::span<const uint32_t> geometry_shader;
};

// Any thread. Null on failure.
platform::ComPtr<ID3D12PipelineState> CreateD3D12Pipeline(
    ID3D12Device* device, const D3D12RenderTargetCache& render_target_cache,
    const PipelineRuntimeDescription& runtime);

}  // namespace zub::graphics::d3d12
