// The views of a whole buffer that stands for one of the guest's memories. Shaders do not see them:
// they are copied to where they are needed.
#pragma once

#include <cstdint>

#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {

class BufferViews {
 public:
  // Typed views have elements of 2^2 to 2^4 bytes.
  static constexpr bool HasTypedView(uint32_t size_log2) {
    return size_log2 - kSmallestElementLog2 < kTypedCount;
  }

  bool Initialize(const ui::d3d12::D3D12Provider& provider, ID3D12Resource* buffer, uint32_t size);

  D3D12_CPU_DESCRIPTOR_HANDLE RawSrv() const { return At(kRawSrv); }
  D3D12_CPU_DESCRIPTOR_HANDLE RawUav() const { return At(kRawUav); }
  D3D12_CPU_DESCRIPTOR_HANDLE TypedSrv(uint32_t size_log2) const {
    return At(kTypedSrvs + size_log2 - kSmallestElementLog2);
  }
  D3D12_CPU_DESCRIPTOR_HANDLE TypedUav(uint32_t size_log2) const {
    return At(kTypedUavs + size_log2 - kSmallestElementLog2);
  }

 private:
  static constexpr uint32_t kSmallestElementLog2 = 2;
  static constexpr uint32_t kTypedCount = 3;

  enum Place : uint32_t {
    kRawSrv,
    kRawUav,
    kTypedSrvs,
    kTypedUavs = kTypedSrvs + kTypedCount,
    kCount = kTypedUavs + kTypedCount,
  };

  D3D12_CPU_DESCRIPTOR_HANDLE At(uint32_t place) const {
    return provider_->OffsetViewDescriptor(heap_->GetCPUDescriptorHandleForHeapStart(), place);
  }

  const ui::d3d12::D3D12Provider* provider_ = nullptr;
  platform::ComPtr<ID3D12DescriptorHeap> heap_;
};

}  // namespace zub::graphics::d3d12
