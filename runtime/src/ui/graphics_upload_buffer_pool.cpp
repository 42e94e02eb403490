/*
 * Space for uploads is cut from the current page by advancing `used_`. A page without room for the
 * next request has its written part flushed and is retired, and the request starts at offset 0 of
 * another one.
 */
#include "zub/ui/graphics_upload_buffer_pool.h"

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::ui {

void GraphicsUploadBufferPool::ReleaseAllPages() {
  pages_.Clear();
  used_ = 0;
}

GraphicsUploadBufferPool::Reservation GraphicsUploadBufferPool::ReserveSpace(uint64_t submission,
                                                                             uint64_t size,
                                                                             uint64_t alignment) {
  alignment = std::max<uint64_t>(alignment, 1);
  // The size is rounded up next, so the aligned size has to fit: a page of 100 bytes at alignment
  // 16 takes up to 96, as 97 would become 112.
  if (size > RoundDown(page_size_, alignment)) return {};
  size = RoundUp(size, alignment);

  uint64_t offset = RoundUp(used_, alignment);
  if (offset + size > page_size_) {
    // There is a current page here: with `used_` at zero, the request would have fit.
    FlushPageWrites(*pages_.current(), 0, used_);
    pages_.RetireCurrent();
    offset = used_ = 0;
  }
  if (!pages_.has_current()) {
    std::unique_ptr<Page> page = CreatePageImplementation();
    if (!page) return {};
    pages_.Add(std::move(page));
  }
  pages_.UseCurrent(submission);
  used_ = offset + size;
  return {pages_.current().get(), offset, size};
}

GraphicsUploadBufferPool::Reservation GraphicsUploadBufferPool::ReservePartialSpace(
    uint64_t submission, uint64_t size, uint64_t alignment) {
  alignment = std::max<uint64_t>(alignment, 1);
  const uint64_t offset = RoundUp(used_, alignment);
  // If not even one aligned unit is left, a whole page counts as the room. In a page of 256 at
  // alignment 64, 100 used bytes leave 128, but 200 lead to a new page.
  const uint64_t room = offset + alignment <= page_size_ ? page_size_ - offset : page_size_;
  return ReserveSpace(submission, std::min(size, RoundDown(room, alignment)), alignment);
}

}  // namespace zub::ui
