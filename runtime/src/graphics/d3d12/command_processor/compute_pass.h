// The back end's own compute shaders all have one shape: some constants, then a table for each
// view.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

#include "platform/d3d12.h"
#include "zub/core/bits.h"

namespace zub::graphics::d3d12 {

class CommandRecorder;

struct ComputePass {
  bool Initialize(ID3D12Device* device, platform::ComPtr<ID3D12RootSignature> signature,
                  std::span<const uint32_t> shader, std::string_view name = {});

  // Runs the shader, after the queued barriers.
  void Dispatch(CommandRecorder& recorder, std::span<const uint32_t> constants,
                std::initializer_list<D3D12_GPU_DESCRIPTOR_HANDLE> views, uint32_t groups_x,
                uint32_t groups_y) const;
  // Runs a thread for each pixel, in groups of 16 x 8.
  void DispatchPixels(CommandRecorder& recorder, std::span<const uint32_t> constants,
                      std::initializer_list<D3D12_GPU_DESCRIPTOR_HANDLE> views, uint32_t width,
                      uint32_t height) const {
    Dispatch(recorder, constants, views, DivideRoundingUp(width, 16), DivideRoundingUp(height, 8));
  }

  platform::ComPtr<ID3D12RootSignature> root_signature;
  platform::ComPtr<ID3D12PipelineState> pipeline;
};

}  // namespace zub::graphics::d3d12
