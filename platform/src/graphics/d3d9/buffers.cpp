/*
 * Keeps a buffer's contents in memory that the caller writes directly, and picks what a draw
 * reads. Map moves the buffer to other memory when a batch that is not done still uses it, and
 * drops the device copy, as that would be stale. Use returns the written memory at first, and the
 * copy once later batches draw the buffer unchanged.
 */
#include "d3d9/buffers.h"

#include <cstring>

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

using graphics::Buffer;
using graphics::MemoryKind;

constexpr uint64_t kRestOfDynamic = 60;  // batches

}  // namespace

HRESULT BufferMemory::Create(UINT size, DWORD usage, D3DPOOL pool) {
  if (!size || usage & ~(D3DUSAGE_WRITEONLY | D3DUSAGE_DYNAMIC) || pool != D3DPOOL_DEFAULT) {
    return Refuse("a buffer's size, usage or pool is not offered");
  }
  size_ = size;
  is_dynamic_ = usage & D3DUSAGE_DYNAMIC;
  return Move(false) ? D3D_OK : D3DERR_OUTOFVIDEOMEMORY;
}

HRESULT BufferMemory::Map(UINT offset, UINT size, void** data, DWORD flags) {
  *data = nullptr;
  // Subtracting avoids an overflow of offset + size. In a buffer of 100 bytes, offset 40 leaves
  // room for 60.
  if (offset >= size_ || size > size_ - offset) return Refuse("a lock leaves its buffer");
  // With this flag the caller writes only what no draw reads.
  const bool stays = flags & D3DLOCK_NOOVERWRITE;
  if (stays && !is_dynamic_) return Refuse("only dynamic buffers are written while they are read");
  const auto lock = recorder_->Lock();
  if (!(flags & D3DLOCK_READONLY)) {
    if (!stays) {
      if (!recorder_->IsDone(current_.batch) && !Move(!(flags & D3DLOCK_DISCARD))) {
        return E_OUTOFMEMORY;
      }
      current_.batch = 0;
    }
    written_ = recorder_->batch();
    copy_ = {};
  }
  *data = current_->data() + offset;
  return D3D_OK;
}

VkBuffer BufferMemory::Use() {
  const bool is_of_earlier_batch = current_.batch && current_.batch != recorder_->batch();
  // A dynamic buffer written in batch 100 rests from batch 161 on, as 161 - 100 is more than 60.
  const bool rests = !is_dynamic_ || recorder_->batch() - written_ > kRestOfDynamic;
  if (is_of_earlier_batch && rests) {
    if (copy_.object) return recorder_->Use(copy_).handle();
    copy_.object = Buffer::Create(recorder_->device().memory(), MemoryKind::kDevice, size_);
    // The copy is made at the batch's end, so this draw still reads the written memory.
    if (copy_.object) recorder_->CopyAtEnd(current_, copy_);
  }
  return recorder_->Use(current_).handle();
}

bool BufferMemory::Move(bool keeps_contents) {
  Used<Buffer> next;
  // The oldest memory is done first, so checking the front is enough.
  if (!left_.empty() && recorder_->IsDone(left_.front().batch)) {
    next = left_.TakeFront();
  } else {
    // The processor takes long to read upload memory, and only dynamic buffers are discarded.
    const MemoryKind kind = is_dynamic_ ? MemoryKind::kUpload : MemoryKind::kReadback;
    next.object = Buffer::Create(recorder_->device().memory(), kind, size_);
    if (!next.object) return false;
  }
  if (keeps_contents) std::memcpy(next->data(), current_->data(), size_);
  if (is_dynamic_ && current_.object) left_.push_back(std::move(current_));
  current_ = std::move(next);
  return true;
}

}  // namespace platform::d3d9
