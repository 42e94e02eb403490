// Command lists and the allocators that keep what they record.
//
// A list is not recorded for the driver before it is executed: until then its descriptors may be
// written, and by then it is another thread's work.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "com_object.h"
#include "commands.h"

namespace platform::graphics {

// The streams belong to the allocator, and a list only borrows one. That is why the queue holds
// the allocator, and not the list, while a recorded stream waits to be replayed.
class CommandAllocator final : public NamedObject<ID3D12CommandAllocator> {
 public:
  HRESULT Reset() override;

  // The stream for a new list. Null while another one is being recorded.
  CommandStream* BeginList();
  // Until this is called, the allocator counts as recording and BeginList gives out no second
  // stream.
  void EndList() { is_recording_ = false; }

  // This is a count and not a flag because several lists from one allocator can be waiting at
  // once. Two lists given to a queue raise it to 2, and it is back at 0 only when both have been
  // completed.
  void BeginExecution() { ++executions_; }
  // The queue calls this from its completion thread, before it signals any later fence, so whoever
  // waited for that fence finds the execution already ended.
  void EndExecution() { --executions_; }

 private:
  // Each stream has its own heap allocation, so the pointer a list holds stays valid when this
  // vector grows.
  std::vector<std::unique_ptr<CommandStream>> streams_;
  size_t used_ = 0;
  std::atomic<bool> is_recording_ = false;
  // Atomic because the thread that executes a list raises it and the queue's completion thread
  // lowers it.
  std::atomic<uint32_t> executions_ = 0;
};

// Turns each recorded call into a command in a stream borrowed from its allocator. The queue
// replays that stream later and never reads the list again, so whatever a command needs has to be
// in the stream or be kept alive elsewhere.
class CommandList final : public NamedObject<ID3D12GraphicsCommandList, ID3D12CommandList> {
 public:
  HRESULT Close() override;
  HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) override;

  void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                     UINT start_instance) override;
  void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                            INT base_vertex, UINT start_instance) override;
  void Dispatch(UINT groups_x, UINT groups_y, UINT groups_z) override;
  void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                        ID3D12Resource* source, UINT64 source_offset, UINT64 size) override;
  // The locations and the box are the caller's and need to last only for this call. The
  // CopyTexture command therefore has room for them by value.
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                         const D3D12_TEXTURE_COPY_LOCATION* source,
                         const D3D12_BOX* source_box) override;
  void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) override;

  void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) override;
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override;
  void IASetVertexBuffers(UINT start_slot, UINT count,
                          const D3D12_VERTEX_BUFFER_VIEW* views) override;
  void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) override;
  void RSSetScissorRects(UINT count, const D3D12_RECT* rectangles) override;
  void OMSetBlendFactor(const FLOAT* blend_factor) override;
  void OMSetStencilRef(UINT reference) override;
  // The SetTargets command carries whole descriptors and not these handles, so the caller may
  // overwrite the descriptors once the call has returned. Root descriptor tables differ: only
  // their handle is recorded.
  void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                          BOOL single_handle_to_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) override;

  void SetPipelineState(ID3D12PipelineState* pipeline) override;
  void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) override;
  void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) override;
  void SetComputeRootSignature(ID3D12RootSignature* root_signature) override;
  void SetGraphicsRootSignature(ID3D12RootSignature* root_signature) override;
  void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                    UINT first_value) override;
  void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                     UINT first_value) override;
  void SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootConstantBufferView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootShaderResourceView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetComputeRootUnorderedAccessView(UINT parameter,
                                         D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootUnorderedAccessView(UINT parameter,
                                          D3D12_GPU_VIRTUAL_ADDRESS address) override;

  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth,
                             UINT8 stencil, UINT rectangle_count,
                             const D3D12_RECT* rectangles) override;
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT* color,
                             UINT rectangle_count, const D3D12_RECT* rectangles) override;
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap,
                                    D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource,
                                    const UINT* values, UINT rectangle_count,
                                    const D3D12_RECT* rectangles) override;

  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                        ID3D12Resource* destination, UINT64 destination_offset) override;

  // Marks are for debugging tools.
  void SetMarker(UINT, const void*, UINT) override {}
  void BeginEvent(UINT, const void*, UINT) override {}
  void EndEvent() override {}

  // Null unless the list is closed without an error.
  const CommandStream* recorded() const { return is_open_ || error_ ? nullptr : stream_; }
  // The queue copies this pointer into its task, which keeps the stream alive even if the list is
  // released before its replay.
  const ComPtr<CommandAllocator>& allocator() const { return allocator_; }

 private:
  ~CommandList() override;

  // Calls on a closed list have no effect.
  template <class... Parts>
  void Record(const Parts&... parts) {
    // The stream is touched only while the list is open, so is_open_ may be true only when stream_
    // is not null. Items have to be passed as a std::span of const elements: Append cannot deduce
    // the item type from a vector.
    if (is_open_) stream_->Append(parts...);
  }
  // A GPU descriptor handle and a GPU address both fit into 64 bits, so one function can serve
  // tables and root views.
  void SetRootArgument(bool is_compute, UINT parameter, UINT64 value);
  void SetRootConstants(bool is_compute, UINT parameter, UINT count, const void* values,
                        UINT first_value);
  // What is wrong with a list is told when it is closed.
  void Fail(const char* reason);

  // Owns what stream_ points to, so the two have to change together.
  ComPtr<CommandAllocator> allocator_;
  CommandStream* stream_ = nullptr;
  // A new list starts closed and without a stream. recorded() is then null, and a queue refuses
  // the list just as it refuses an open one.
  bool is_open_ = false;
  // While this is set, recorded() stays null even after the list is closed, so a faulty stream
  // never reaches the replay.
  bool error_ = false;
};

}  // namespace platform::graphics
