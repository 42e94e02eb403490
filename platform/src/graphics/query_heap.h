// Occlusion queries.
#pragma once

#include <memory>
#include <vector>

#include "com_object.h"
#include "gpu_memory.h"

namespace platform::graphics {

class Device;

// The driver's queries have to be reset before they are used again, which ends all rendering. So
// their results are moved into a buffer, many at once, and they are reset there.
//
// After its creation it belongs to the queue's thread.
class QueryHeap final : public NamedObject<ID3D12QueryHeap> {
 public:
  static HRESULT Create(Device& device, const D3D12_QUERY_HEAP_DESC& desc, ComPtr<QueryHeap>* heap);

  explicit QueryHeap(Device& device);

  VkQueryPool pool() const { return pool_; }
  uint32_t count() const { return static_cast<uint32_t>(has_run_.size()); }

  bool has_run(uint32_t index) const { return has_run_[index]; }
  void NoteRun(uint32_t index) { has_run_[index] = true; }

  // Outside of all rendering: leaves the queries ready to run, and their results in the buffer. One
  // that has never run has counted nothing.
  void Collect(VkCommandBuffer commands, uint32_t first, uint32_t count);
  VkBuffer results() const { return results_->handle(); }

 private:
  ~QueryHeap() override;

  ComPtr<Device> device_;
  VkQueryPool pool_ = VK_NULL_HANDLE;
  std::vector<bool> has_run_;  // since it was collected
  std::shared_ptr<Buffer> results_;
};

}  // namespace platform::graphics
