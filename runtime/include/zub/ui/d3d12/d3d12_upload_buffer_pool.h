// Upload memory in Direct3D 12 buffers that stay mapped for life.
#pragma once

#include <cstdint>
#include <memory>

#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/graphics_upload_buffer_pool.h"

namespace zub::ui::d3d12 {

// Room in an upload buffer, which belongs to the submission that it was asked for. False when there
// was no room.
struct UploadSpace {
  uint8_t* data = nullptr;  // where the CPU writes
  ID3D12Resource* buffer = nullptr;
  uint64_t offset = 0;  // in the buffer
  uint64_t size = 0;    // a multiple of the alignment
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address = 0;

  explicit operator bool() const { return data != nullptr; }
};

class D3D12UploadBufferPool final : public GraphicsUploadBufferPool {
 public:
  static constexpr uint64_t kUsualPageSize = 2 << 20;

  // The size is rounded up to 64 KiB.
  explicit D3D12UploadBufferPool(const D3D12Provider& provider,
                                 uint64_t page_size = kUsualPageSize);

  // Fails when asked for more than a page.
  UploadSpace AcquireUploadSpace(uint64_t submission, uint64_t size, uint64_t alignment);
  // For what can be uploaded in pieces: the space may be smaller than asked for.
  UploadSpace AcquirePartialUploadSpace(uint64_t submission, uint64_t size, uint64_t alignment);

 private:
  struct D3D12Page final : Page {
    ComPtr<ID3D12Resource> buffer;
    uint8_t* mapping = nullptr;
    D3D12_GPU_VIRTUAL_ADDRESS gpu_address = 0;
  };

  static UploadSpace SpaceOf(const Reservation& reservation);

  std::unique_ptr<Page> CreatePageImplementation() override;

  const D3D12Provider& provider_;
};

}  // namespace zub::ui::d3d12
