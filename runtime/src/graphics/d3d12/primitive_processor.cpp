/*
 * Holds the index buffers that the host needs beyond the guest's own. The built-in buffer is
 * filled through an upload buffer, which is copied at the start of the next submission and freed
 * once the GPU has finished that one. Converted indices go to a pool whose space is tagged with
 * the current frame and recycled when that frame is completed. CreateResources has to succeed
 * before the frame methods are used, as they dereference the pool.
 */
#include "zub/graphics/d3d12/primitive_processor.h"

#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The largest converted buffer is that of the longest fan, with indices of 32 bits.
constexpr uint64_t kLargestConversion = (UINT16_MAX - 2) * 3 * sizeof(uint32_t);
// Room for sixteen of the largest conversions: (65535 - 2) * 3 * 4 = 786396 bytes each, 12582336
// in all.
constexpr uint64_t kPoolPageSize = 16 * kLargestConversion;

constexpr uint32_t kVectorSize = 16;

}  // namespace

D3D12PrimitiveProcessor::D3D12PrimitiveProcessor(const RegisterFile& register_file,
                                                 memory::Memory& memory,
                                                 const GuestMemoryReader& memory_reader,
                                                 SharedMemory& shared_memory,
                                                 D3D12CommandProcessor& command_processor)
    : PrimitiveProcessor(register_file, memory, memory_reader, shared_memory),
      command_processor_(command_processor) {}

D3D12PrimitiveProcessor::~D3D12PrimitiveProcessor() = default;

bool D3D12PrimitiveProcessor::CreateResources() {
  // The host lacks fans and line loops. Quads, points and rectangles are made by geometry shaders.
  if (!InitializeCommon({.full_32_bit_indices = true,
                         .triangle_fans = false,
                         .line_loops = false,
                         .quad_lists = true,
                         .point_sprites = true,
                         .rectangle_lists = true})) {
    return false;
  }
  frame_index_buffer_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(
      command_processor_.provider(), kPoolPageSize);
  return true;
}

void D3D12PrimitiveProcessor::ClearCache() {
  // The stored GPU addresses point into the pool's pages, so they are dropped before the pages
  // are.
  OnFrameEnd();
  frame_index_buffer_pool_->ReleaseAllPages();
}

bool D3D12PrimitiveProcessor::InitializeBuiltinIndexBuffer(size_t size,
                                                           const std::function<void(void*)>& fill) {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const auto fail = [size](const char* verb, const char* resource) {
    ZUB_ERROR(Gpu,
              "D3D12 primitive processor: Failed to {} the built-in index buffer {} resource with "
              "{} bytes",
              verb, resource, size);
    return false;
  };
  // Created as a copy destination, which is the state that the barrier in OnSubmissionBegin starts
  // from.
  const auto buffer =
      util::CreateGpuResource(provider, util::BufferDesc(size), D3D12_RESOURCE_STATE_COPY_DEST);
  if (!buffer) return fail("create", "GPU");
  const auto upload_buffer = util::CreateUploadBuffer(provider, size);
  if (!upload_buffer) return fail("create", "upload");
  uint8_t* const mapping = util::MapForWriting(upload_buffer.Get());
  if (!mapping) return fail("map", "upload");
  fill(mapping);
  upload_buffer->Unmap(0, nullptr);

  // Members change only after every step has succeeded, so a failure leaves the earlier buffers in
  // place.
  builtin_buffer_ = buffer;
  builtin_gpu_address_ = buffer->GetGPUVirtualAddress();
  builtin_upload_buffer_ = upload_buffer;
  // Marks the copy as not yet recorded, which is what OnSubmissionBegin looks for.
  builtin_upload_submission_.reset();
  return true;
}

PrimitiveProcessor::FrameIndexBuffer D3D12PrimitiveProcessor::AllocateFrameIndexBuffer(
    xenos::IndexFormat format, uint32_t index_count, std::optional<uint32_t> match_address) {
  const uint32_t index_size = xenos::IndexSize(format);
  // With an address to match, the start may move by up to 15 bytes, and the extra 16 leave room
  // for that.
  const ui::d3d12::UploadSpace space = frame_index_buffer_pool_->AcquireUploadSpace(
      command_processor_.frame_current(),
      index_count * index_size + (match_address ? kVectorSize : 0), index_size);
  // Nothing has been added to frame_index_buffers_ yet, so a failure uses up no handle.
  if (!space) return {};
  // Indices that have become wider than the guest's still have to be aligned to their size.
  const uint32_t shift =
      match_address ? (*match_address - reinterpret_cast<uintptr_t>(space.data)) % kVectorSize &
                          ~(index_size - 1)
                    : 0;
  // CPU pointer and GPU address move by the same shift, which gives the data the guest's offset
  // within 16 bytes. For a guest address ending in A and space ending in 4, 16-bit indices move by
  // 6, but 32-bit ones by 4, to stay aligned. The handle is the position in the list and holds
  // until OnFrameEnd clears it.
  frame_index_buffers_.push_back(space.gpu_address + shift);
  return {space.data + shift, frame_index_buffers_.size() - 1};
}

void D3D12PrimitiveProcessor::OnSubmissionBegin() {
  // Skipped if there is nothing to upload or the copy has been recorded already, so it is recorded
  // once for each built-in buffer.
  if (!builtin_upload_buffer_ || builtin_upload_submission_) return;
  command_processor_.recorder().list().CopyResource(builtin_buffer_.Get(),
                                                    builtin_upload_buffer_.Get());
  command_processor_.recorder().QueueTransitionBarrier(
      builtin_buffer_.Get(), D3D12_RESOURCE_STATE_COPY_DEST, D3D12_RESOURCE_STATE_INDEX_BUFFER);
  // Kept because the GPU reads the upload buffer until this submission is completed.
  builtin_upload_submission_ = command_processor_.submission_current();
}

void D3D12PrimitiveProcessor::OnSubmissionCompleted() {
  // A copy recorded in submission 7 lets the buffer go once 7 or a later one is completed. The
  // number stays set, and resetting again does no harm.
  if (builtin_upload_submission_ &&
      command_processor_.submission_completed() >= *builtin_upload_submission_) {
    builtin_upload_buffer_.Reset();
  }
}

void D3D12PrimitiveProcessor::OnFrameBegin() {
  // Goes by completed frames, not ended ones, as the GPU may still be reading indices of frames in
  // flight.
  frame_index_buffer_pool_->RecycleCompletedPages(command_processor_.frame_completed());
}

void D3D12PrimitiveProcessor::OnFrameEnd() {
  EndFrame();
  // Handles given out during the frame end here, while the memory behind them stays in the pool
  // until the GPU is done with the frame.
  frame_index_buffers_.clear();
}

}  // namespace zub::graphics::d3d12
