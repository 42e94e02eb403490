// Occlusion queries.
#pragma once

#include <vector>

#include "com_object.h"
#include "vulkan_device.h"

namespace platform::graphics {

class Device;

class QueryHeap final : public NamedObject<ID3D12QueryHeap> {
 public:
  static HRESULT Create(Device& device, const D3D12_QUERY_HEAP_DESC& desc, ComPtr<QueryHeap>* heap);

  explicit QueryHeap(Device& device);

  VkQueryPool pool() const { return pool_; }
  uint32_t count() const { return static_cast<uint32_t>(has_result_.size()); }

  // Belongs to the queue's thread: the driver would wait for ever for a query that never ran.
  std::vector<bool>& has_result() { return has_result_; }

 private:
  ~QueryHeap() override;

  ComPtr<Device> device_;
  VkQueryPool pool_ = VK_NULL_HANDLE;
  std::vector<bool> has_result_;
};

}  // namespace platform::graphics
