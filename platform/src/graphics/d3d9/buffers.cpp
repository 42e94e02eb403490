#include "d3d9/buffers.h"

#include <cstring>

#include "d3d9/results.h"

namespace platform::d3d9 {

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
  if (offset >= size_ || size > size_ - offset) return Refuse("a lock leaves its buffer");
  const auto lock = recorder_->Lock();
  const bool has_to_move = !(flags & D3DLOCK_READONLY) && !recorder_->IsDone(current_.batch);
  if (has_to_move && !Move(!(flags & D3DLOCK_DISCARD))) return E_OUTOFMEMORY;
  *data = current_->data() + offset;
  return D3D_OK;
}

bool BufferMemory::Move(bool keeps_contents) {
  Used<graphics::Buffer> next;
  if (!left_.empty() && recorder_->IsDone(left_.front().batch)) {
    next = std::move(left_.front());
    left_.pop_front();
  } else {
    next.object = graphics::Buffer::Create(recorder_->device().memory(),
                                           graphics::MemoryKind::kUpload, size_);
    if (!next.object) return false;
  }
  if (keeps_contents) std::memcpy(next->data(), current_->data(), size_);
  if (is_dynamic_ && current_.object) left_.push_back(std::move(current_));
  current_ = std::move(next);
  return true;
}

}  // namespace platform::d3d9
