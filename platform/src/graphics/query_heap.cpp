/*
 * Keeps occlusion queries in a driver pool and moves their counts into a readback buffer. A query
 * is marked with NoteRun once it has ended, and Collect later copies and resets the marked ones
 * and takes their marks away. Pool, marks and buffer share one index: the count of query 3 lies at
 * byte 24.
 */
#include "query_heap.h"

#include <cstring>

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
  vkResetQueryPool(device.vulkan(), heap->pool_, 0, desc.Count);
  heap->has_run_.resize(desc.Count);
  heap->results_ =
      Buffer::Create(device.memory(), MemoryKind::kReadback, desc.Count * sizeof(uint64_t));
  if (!heap->results_) return E_OUTOFMEMORY;
  // Queries that Collect skips read as zero from the start.
  std::memset(heap->results_->data(), 0, heap->results_->size());
  *result = std::move(heap);
  return S_OK;
}

// Copies in runs, since waiting for the result of a query that has not run would not end: marks 1,
// 1, 0, 1 give one run of two and one run of one.
void QueryHeap::Collect(VkCommandBuffer commands, uint32_t first, uint32_t count) {
  const uint32_t end = first + count;
  while (first < end) {
    uint32_t run_end = first;
    while (run_end < end && has_run_[run_end]) has_run_[run_end++] = false;
    if (const uint32_t run = run_end - first) {
      vkCmdCopyQueryPoolResults(commands, pool_, first, run, results(), first * sizeof(uint64_t),
                                sizeof(uint64_t),
                                VK_QUERY_RESULT_64_BIT | VK_QUERY_RESULT_WAIT_BIT);
      vkCmdResetQueryPool(commands, pool_, first, run);
    }
    first = run_end + 1;
  }
}

}  // namespace platform::graphics
