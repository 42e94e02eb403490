#include "query_heap.h"

#include "device.h"

namespace platform::graphics {

QueryHeap::QueryHeap(Device& device) : device_(&device) {}

QueryHeap::~QueryHeap() { vkDestroyQueryPool(device_->vulkan(), pool_, nullptr); }

HRESULT QueryHeap::Create(Device& device, const D3D12_QUERY_HEAP_DESC& desc,
                          ComPtr<QueryHeap>* result) {
  if (desc.Type != D3D12_QUERY_HEAP_TYPE_OCCLUSION || desc.Count == 0) return E_INVALIDARG;
  ComPtr<QueryHeap> heap = Make<QueryHeap>(device);
  const VkQueryPoolCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
      .queryType = VK_QUERY_TYPE_OCCLUSION,
      .queryCount = desc.Count,
  };
  if (vkCreateQueryPool(device.vulkan(), &info, nullptr, &heap->pool_) != VK_SUCCESS) {
    return E_OUTOFMEMORY;
  }
  heap->has_result_.resize(desc.Count);
  *result = std::move(heap);
  return S_OK;
}

}  // namespace platform::graphics
