// The copy of guest physical memory as a Direct3D 12 buffer.
//
// Its barriers go through the command processor, in the order of the draws, and so do copies to
// pages that earlier draws may have read. All other copies go in front of the submission, where
// they stand in no draw's way.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/buffer_views.h"
#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/graphics/d3d12/tracked_resource.h"
#include "zub/graphics/shared_memory.h"

namespace zub::ui::d3d12 {
class D3D12UploadBufferPool;
}
namespace zub::graphics {
class TraceWriter;
}

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

class D3D12SharedMemory final : public SharedMemory {
 public:
  // The buffer's state for draws that only read it.
  static constexpr auto kReadState = static_cast<D3D12_RESOURCE_STATES>(
      D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER | D3D12_RESOURCE_STATE_INDEX_BUFFER |
      D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);

  D3D12SharedMemory(D3D12CommandProcessor& command_processor, memory::Memory& memory,
                    TraceWriter& trace_writer);
  ~D3D12SharedMemory() override;

  bool Initialize();
  void Shutdown();
  void ResetCache() override;
  void OnSubmissionBegin();
  void OnSubmissionCompleted();
  // The commands that the submission has to begin with.
  const DeferredCommandList& FinishEarlyUploads();

  ID3D12Resource* buffer() const { return buffer_.Get(); }
  D3D12_GPU_VIRTUAL_ADDRESS buffer_gpu_address() const { return buffer_gpu_address_; }

  // Queues a barrier, if one is needed; the caller flushes them.
  void TransitionBuffer(D3D12_RESOURCE_STATES state);
  // Called after work that wrote through an unordered view: the next such work waits for it.
  void MarkUavWritesCommitNeeded() { buffer_.MarkUavWritten(); }
  void ClearUavWritesCommitNeeded() { buffer_.ForgetUavWrites(); }

  // Copies from the buffer, with the barrier that this needs.
  void CopyTo(ID3D12Resource* destination, uint64_t destination_offset, ByteRange range);

  // Views of the whole buffer. There are typed ones for elements of 4, 8 and 16 bytes.
  void CopyRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination);
  void CopyRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination);
  void CopyTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination, uint32_t element_size_log2);
  void CopyTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination, uint32_t element_size_log2);

  // A trace begins with what only the GPU has. The first call records its download in the open
  // submission, and answers false when there is none; the second follows when that has completed.
  bool InitializeTraceSubmitDownloads();
  void InitializeTraceCompleteDownloads();
  void ResetTraceDownload();

 private:
  bool AllocateSparseHostGpuMemoryRange(uint32_t first_granule, uint32_t granule_count) override;
  bool UploadRanges(std::span<const PageRange> ranges) override;
  void UploadBytes(ByteRange range) override;
  bool UploadPages(PageRange pages, DeferredCommandList& list);
  void TransitionEarlyBuffer(D3D12_RESOURCE_STATES state);

  bool CreateBuffer();
  void CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination, D3D12_CPU_DESCRIPTOR_HANDLE view);

  D3D12CommandProcessor& command_processor_;
  TraceWriter& trace_writer_;

  std::vector<platform::ComPtr<ID3D12Heap>> tile_heaps_;
  TrackedResource buffer_;
  CommandRecorder early_uploads_;
  D3D12_RESOURCE_STATES state_at_begin_ = D3D12_RESOURCE_STATE_COMMON;  // of the submission
  D3D12_RESOURCE_STATES early_state_ = D3D12_RESOURCE_STATE_COMMON;
  D3D12_GPU_VIRTUAL_ADDRESS buffer_gpu_address_ = 0;
  BufferViews views_;
  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> upload_pool_;

  std::vector<ByteRange> trace_download_ranges_;
  platform::ComPtr<ID3D12Resource> trace_download_buffer_;
};

}  // namespace zub::graphics::d3d12
