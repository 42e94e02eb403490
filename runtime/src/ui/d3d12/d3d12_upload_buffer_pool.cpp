/*
 * Hands out pieces of upload buffers which the CPU writes and the GPU reads. The base class
 * chooses a page and an offset for a request, and SpaceOf turns that reservation into the
 * addresses a caller needs. New pages come from CreatePageImplementation, which maps each one once
 * and leaves it mapped.
 */
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {
namespace {

// A committed buffer takes whole units of this size in any case.
constexpr uint64_t kBufferGranularity = 0x10000;

}  // namespace

// A page size of 0x18000 becomes 0x20000, so the rest of the last unit is usable instead of
// wasted.
D3D12UploadBufferPool::D3D12UploadBufferPool(const D3D12Provider& provider, uint64_t page_size)
    : GraphicsUploadBufferPool(RoundUp(page_size, kBufferGranularity)), provider_(provider) {}

UploadSpace D3D12UploadBufferPool::AcquireUploadSpace(uint64_t submission, uint64_t size,
                                                      uint64_t alignment) {
  return SpaceOf(ReserveSpace(submission, size, alignment));
}

UploadSpace D3D12UploadBufferPool::AcquirePartialUploadSpace(uint64_t submission, uint64_t size,
                                                             uint64_t alignment) {
  return SpaceOf(ReservePartialSpace(submission, size, alignment));
}

UploadSpace D3D12UploadBufferPool::SpaceOf(const Reservation& reservation) {
  // Without a page the reservation failed, and the caller gets an empty space.
  if (!reservation.page) return {};
  const auto& page = static_cast<const D3D12Page&>(*reservation.page);
  // The pointer, the buffer with its offset and the GPU address all name the same byte. The size
  // is the reservation's, which callers of the partial variant have to go by.
  return {.data = page.mapping + reservation.offset,
          .buffer = page.buffer.Get(),
          .offset = reservation.offset,
          .size = reservation.size,
          .gpu_address = page.gpu_address + reservation.offset};
}

std::unique_ptr<GraphicsUploadBufferPool::Page> D3D12UploadBufferPool::CreatePageImplementation() {
  auto page = std::make_unique<D3D12Page>();
  page->buffer = util::CreateUploadBuffer(provider_, page_size());
  if (!page->buffer) {
    ZUB_ERROR(Core, "Failed to create a D3D upload buffer with {} bytes", page_size());
    return nullptr;
  }
  // An upload buffer may stay mapped while the GPU reads it, so no request has to map it again.
  page->mapping = util::MapForWriting(page->buffer.Get());
  if (!page->mapping) {
    ZUB_ERROR(Core, "Failed to map a D3D upload buffer with {} bytes", page_size());
    return nullptr;
  }
  page->gpu_address = page->buffer->GetGPUVirtualAddress();
  return page;
}

}  // namespace zub::ui::d3d12
