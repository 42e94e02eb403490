/*
 * Makes a descriptor heap and fills it with views of one buffer: a raw pair, then a typed pair for
 * each element size that HasTypedView accepts. The heap must come first, since the views are
 * written into it.
 */
#include "zub/graphics/d3d12/buffer_views.h"

#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool BufferViews::Initialize(const ui::d3d12::D3D12Provider& provider, ID3D12Resource* buffer,
                             uint32_t size) {
  ID3D12Device* const device = provider.GetDevice();
  provider_ = &provider;
  heap_ = util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kCount,
                                     D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
  if (!heap_) return false;

  util::WriteRawBufferSrv(device, RawSrv(), buffer, size);
  util::WriteRawBufferUav(device, RawUav(), buffer, size);
  for (uint32_t size_log2 = kSmallestElementLog2; HasTypedView(size_log2); ++size_log2) {
    const DXGI_FORMAT format = util::UintFormatOfSize(size_log2);
    // The count is in elements: 1024 bytes at a log2 of 2 make 256.
    util::WriteTypedBufferSrv(device, TypedSrv(size_log2), buffer, format, size >> size_log2);
    util::WriteTypedBufferUav(device, TypedUav(size_log2), buffer, format, size >> size_log2);
  }
  return true;
}

}  // namespace zub::graphics::d3d12
