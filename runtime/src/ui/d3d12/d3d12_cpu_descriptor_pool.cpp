/*
 * Hands out single CPU descriptors by an index that runs on through heaps of equal size. A
 * DescriptorRef owns its index, keeps the pool alive and gives the index back for reuse; a new
 * heap is created only when no index is left.
 */
#include "zub/ui/d3d12/d3d12_cpu_descriptor_pool.h"

#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {

using DescriptorRef = D3D12CpuDescriptorPool::DescriptorRef;

DescriptorRef& DescriptorRef::operator=(DescriptorRef&& other) noexcept {
  if (this == &other) return *this;
  Free();
  pool_ = std::move(other.pool_);
  index_ = other.index_;
  return *this;
}

// Leaves pool_ set, so a second call would list the index twice. The move assignment replaces
// pool_ right afterwards.
void DescriptorRef::Free() {
  if (pool_) pool_->free_indices_.push_back(index_);
}

DescriptorRef D3D12CpuDescriptorPool::AllocateDescriptor() {
  if (!free_indices_.empty()) {
    const uint64_t index = free_indices_.back();
    free_indices_.pop_back();
    return {shared_from_this(), index};
  }
  if (first_unused_index_ == heaps_.size() << heap_size_log2_) {
    ComPtr<ID3D12DescriptorHeap> heap = util::CreateDescriptorHeap(
        provider_.GetDevice(), type_, heap_size(), D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
    if (!heap) {
      ZUB_ERROR(Core, "Failed to create a non-shader-visible descriptor heap for {} descriptors",
                heap_size());
      return {};
    }
    heaps_.push_back(std::move(heap));
  }
  return {shared_from_this(), first_unused_index_++};
}

// With heaps of 1024, index 2050 is slot 2 of heap 2.
D3D12_CPU_DESCRIPTOR_HANDLE D3D12CpuDescriptorPool::HandleOf(uint64_t index) const {
  return provider_.OffsetDescriptor(
      type_, heaps_[index >> heap_size_log2_]->GetCPUDescriptorHandleForHeapStart(),
      index & (heap_size() - 1));
}

}  // namespace zub::ui::d3d12
