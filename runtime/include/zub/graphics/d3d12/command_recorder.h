// What the open command list has been told so far.
//
// Its users set everything that they need, every time; only what differs from the list's state is
// recorded. Barriers wait in a queue, so that any number of them becomes one call.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/deferred_command_list.h"

namespace zub::graphics::d3d12 {

class CommandRecorder {
 public:
  DeferredCommandList& list() { return list_; }

  // Called for a new command list, which has no state.
  void Reset();

  // False, and nothing is queued, when the two states are the same.
  bool QueueTransitionBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                              D3D12_RESOURCE_STATES after,
                              uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
  void QueueAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after);
  void QueueUavBarrier(ID3D12Resource* resource);
  void FlushQueuedBarriers();

  void ApplyViewport(const D3D12_VIEWPORT& viewport);
  void ApplyScissorRect(const D3D12_RECT& rectangle);
  void ApplyBlendFactor(const std::array<float, 4>& blend_factor);
  void ApplyStencilReference(uint32_t reference);
  void ApplyPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology);

  void BindInternalPipeline(ID3D12PipelineState* pipeline);
  void BindGuestPipeline(const std::atomic<ID3D12PipelineState*>& pipeline);

  void BindDescriptorHeaps(ID3D12DescriptorHeap* view_heap, ID3D12DescriptorHeap* sampler_heap);
  void BindViewHeap(ID3D12DescriptorHeap* heap) { BindDescriptorHeaps(heap, state_.sampler_heap); }
  void BindSamplerHeap(ID3D12DescriptorHeap* heap) { BindDescriptorHeaps(state_.view_heap, heap); }

  // For callers that then set root arguments in the list itself.
  void BindInternalGraphicsRootSignature(ID3D12RootSignature* root_signature);
  // For callers that set root arguments through the three functions below.
  void BindGuestRootSignature(ID3D12RootSignature* root_signature);

  void BindRootConstantBuffer(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    if (ChangeRootArgument(parameter, address)) {
      list_.SetGraphicsRootConstantBufferView(parameter, address);
    }
  }
  void BindRootShaderResource(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    if (ChangeRootArgument(parameter, address)) {
      list_.SetGraphicsRootShaderResourceView(parameter, address);
    }
  }
  void BindRootTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
    if (ChangeRootArgument(parameter, base.ptr)) {
      list_.SetGraphicsRootDescriptorTable(parameter, base);
    }
  }

 private:
  static constexpr size_t kMaxRootParameters = 10;

  struct State {
    std::optional<D3D12_VIEWPORT> viewport;
    std::optional<D3D12_RECT> scissor;
    std::optional<std::array<float, 4>> blend_factor;
    std::optional<uint32_t> stencil_reference;
    D3D12_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    // At most one of the two is set.
    ID3D12PipelineState* internal_pipeline = nullptr;
    const std::atomic<ID3D12PipelineState*>* guest_pipeline = nullptr;
    ID3D12DescriptorHeap* view_heap = nullptr;
    ID3D12DescriptorHeap* sampler_heap = nullptr;
    ID3D12RootSignature* root_signature = nullptr;
    uint32_t known_root_arguments = 0;  // a bit for each of `root_arguments`
    std::array<uint64_t, kMaxRootParameters> root_arguments{};
  };

  bool ChangeRootArgument(uint32_t parameter, uint64_t value) {
    const uint32_t bit = 1u << parameter;
    if (state_.known_root_arguments & bit && state_.root_arguments[parameter] == value) {
      return false;
    }
    state_.known_root_arguments |= bit;
    state_.root_arguments[parameter] = value;
    return true;
  }

  DeferredCommandList list_;
  std::vector<D3D12_RESOURCE_BARRIER> barriers_;
  State state_;
};

}  // namespace zub::graphics::d3d12
