/*
 * Lends one GPU buffer to one user at a time: Request hands it out in the wanted state, by a
 * barrier or as a new, larger buffer, and Return records the state from which the next barrier
 * starts.
 */
#include "command_processor/scratch_buffer.h"

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr uint64_t kSizeStep = 16 << 20;

}  // namespace

ID3D12Resource* ScratchBuffer::Request(uint32_t size, D3D12_RESOURCE_STATES state) {
  if (size == 0 || in_use_) return nullptr;

  if (size <= size_) {
    processor_.recorder().QueueTransitionBarrier(buffer_.Get(), state_, state);
  } else {
    // A request for 17 MB makes a buffer of 32 MB.
    const uint64_t new_size = RoundUp(size, kSizeStep);
    auto buffer = util::CreateGpuResource(
        processor_.provider(),
        util::BufferDesc(new_size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS), state);
    if (!buffer) {
      ZUB_ERROR(Gpu, "Failed to create a {} MB scratch GPU buffer", new_size >> 20);
      return nullptr;
    }
    // Recorded commands may still use the old buffer, so it outlives this submission.
    processor_.ReleaseAfterCurrentSubmission(buffer_.Get());
    buffer_ = std::move(buffer);
    size_ = new_size;
  }
  state_ = state;
  in_use_ = true;
  return buffer_.Get();
}

void ScratchBuffer::Return(ID3D12Resource* buffer, D3D12_RESOURCE_STATES state) {
  in_use_ = false;
  if (buffer == buffer_.Get()) state_ = state;
}

void ScratchBuffer::Release() {
  buffer_.Reset();
  size_ = 0;
}

}  // namespace zub::graphics::d3d12
