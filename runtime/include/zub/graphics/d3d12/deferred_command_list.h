// Calls of a graphics command list, kept in memory until the submission ends.
//
// Only then are they recorded by Direct3D's own list, because only then is it known what belongs in
// it. Uploads for later draws may still have to go in front of all that is here. And a draw may
// name a pipeline that another thread is still creating: its state object is looked at when the
// calls are replayed, and draws that have none by then are left out.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

namespace deferred {
struct Target;
}

// The recording functions take what the command list's functions of the same names take, and copy
// it.
class DeferredCommandList {
 public:
  explicit DeferredCommandList(size_t initial_capacity = size_t{1} << 20);

  void Reset() { stream_.clear(); }
  // Without `list1` sample positions are left out.
  void Execute(ID3D12GraphicsCommandList& list, ID3D12GraphicsCommandList1* list1) const;

  size_t size_in_bytes() const { return stream_.size() * sizeof(uint64_t); }

  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, float depth,
                             uint8_t stencil, std::span<const D3D12_RECT> rectangles);
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, std::span<const float, 4> color,
                             std::span<const D3D12_RECT> rectangles);
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap,
                                    D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource,
                                    std::span<const uint32_t, 4> values,
                                    std::span<const D3D12_RECT> rectangles);

  void CopyBufferRegion(ID3D12Resource* destination, uint64_t destination_offset,
                        ID3D12Resource* source, uint64_t source_offset, uint64_t size);
  void CopyResource(ID3D12Resource* destination, ID3D12Resource* source);
  // Copies a whole subresource.
  void CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& destination,
                   const D3D12_TEXTURE_COPY_LOCATION& source);
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION& destination, uint32_t x, uint32_t y,
                         uint32_t z, const D3D12_TEXTURE_COPY_LOCATION& source,
                         const D3D12_BOX* source_box);

  void Dispatch(uint32_t groups_x, uint32_t groups_y, uint32_t groups_z);
  void DrawIndexedInstanced(uint32_t index_count, uint32_t instance_count, uint32_t start_index,
                            int32_t base_vertex, uint32_t start_instance);
  void DrawInstanced(uint32_t vertex_count, uint32_t instance_count, uint32_t start_vertex,
                     uint32_t start_instance);

  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index);
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index);
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t first,
                        uint32_t count, ID3D12Resource* destination, uint64_t destination_offset);

  // A view without a format unbinds.
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view);
  void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology);
  void IASetVertexBuffers(uint32_t start_slot, std::span<const D3D12_VERTEX_BUFFER_VIEW> views);
  void OMSetBlendFactor(std::span<const float, 4> blend_factor);
  void OMSetRenderTargets(uint32_t count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                          bool single_handle_to_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil);
  void OMSetStencilRef(uint32_t reference);
  void ResourceBarrier(std::span<const D3D12_RESOURCE_BARRIER> barriers);
  void RSSetScissorRect(const D3D12_RECT& rectangle);
  void RSSetViewport(const D3D12_VIEWPORT& viewport);

  void SetComputeRoot32BitConstants(uint32_t parameter, uint32_t count, const void* values,
                                    uint32_t first_value);
  void SetGraphicsRoot32BitConstants(uint32_t parameter, uint32_t count, const void* values,
                                     uint32_t first_value);
  void SetComputeRootConstantBufferView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootConstantBufferView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootDescriptorTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE base);
  void SetGraphicsRootDescriptorTable(uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE base);
  void SetComputeRootShaderResourceView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootShaderResourceView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootSignature(ID3D12RootSignature* root_signature);
  void SetGraphicsRootSignature(ID3D12RootSignature* root_signature);
  void SetComputeRootUnorderedAccessView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootUnorderedAccessView(uint32_t parameter, D3D12_GPU_VIRTUAL_ADDRESS address);

  // Either heap may be null.
  void SetDescriptorHeaps(ID3D12DescriptorHeap* view_heap, ID3D12DescriptorHeap* sampler_heap);
  void SetPipelineState(ID3D12PipelineState* pipeline);
  // `pipeline` is read only when the list is executed.
  void SetPipelineStateByReference(const std::atomic<ID3D12PipelineState*>& pipeline);
  void SetSamplePositions(uint32_t samples_per_pixel, uint32_t pixel_count,
                          const D3D12_SAMPLE_POSITION* positions);

  void BeginEvent(std::string_view text);
  void EndEvent();
  void SetMarker(std::string_view text);

 private:
  using Replay = void (*)(const void* command, deferred::Target& to);

  // The header that stands before each command.
  struct Header {
    Replay replay;
    size_t words;  // with the header's
  };

  // Returns the command's zeroed payload, which stays where it is until the next command.
  void* AppendCommand(Replay replay, size_t payload_size);
  // The items follow the command, and then as many zero bytes.
  template <class Command, class Item = std::byte>
  void Append(const Command& command, std::span<const Item> items = {}, size_t zeros = 0);

  std::vector<uint64_t> stream_;
};

}  // namespace zub::graphics::d3d12
