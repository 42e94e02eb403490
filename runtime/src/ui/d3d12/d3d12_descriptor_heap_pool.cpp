/*
 * Deals out ranges of shader-visible descriptors from one page at a time. The generation tells a
 * caller whether its earlier descriptors are still in the current page: if so partial_count is
 * enough, otherwise it has to write full_count again.
 */
#include "zub/ui/d3d12/d3d12_descriptor_heap_pool.h"

#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {

uint64_t D3D12DescriptorHeapPool::Request(uint64_t submission, uint64_t previous_generation,
                                          uint32_t partial_count, uint32_t full_count,
                                          uint32_t& first_index) {
  if (partial_count > full_count || full_count > page_size_) return kNoGeneration;

  uint32_t count = previous_generation == generation_ ? partial_count : full_count;
  // With 1 of 2048 descriptors left, a partial request for 2 starts a new page and takes the full
  // count, since the earlier descriptors stay behind in the old one.
  if (page_size_ - used_ < count) {
    pages_.RetireCurrent();
    ++generation_;
    used_ = 0;
    count = full_count;
  }
  if (!pages_.has_current() && !AddPage()) return kNoGeneration;
  pages_.UseCurrent(submission);
  first_index = used_;
  used_ += count;
  return generation_;
}

void D3D12DescriptorHeapPool::ReleaseAllPages() {
  ++generation_;
  used_ = 0;
  pages_.Clear();
}

bool D3D12DescriptorHeapPool::AddPage() {
  const ComPtr<ID3D12DescriptorHeap> heap = util::CreateDescriptorHeap(
      device_, type_, page_size_, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!heap) {
    ZUB_ERROR(Core, "Failed to create a heap for {} shader-visible descriptors", page_size_);
    return false;
  }
  pages_.Add({heap, heap->GetCPUDescriptorHandleForHeapStart(),
              heap->GetGPUDescriptorHandleForHeapStart()});
  return true;
}

}  // namespace zub::ui::d3d12
