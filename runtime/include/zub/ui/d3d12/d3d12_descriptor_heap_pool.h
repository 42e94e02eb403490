// Shader-visible descriptors for the work of one submission.
//
// All descriptors of a draw have to lie in one heap. So a caller that goes on using descriptors
// from its earlier requests must learn when the heap changes: the heap's generation tells it.
#pragma once

#include <cstdint>

#include "platform/d3d12.h"
#include "zub/ui/submission_pages.h"

namespace zub::ui::d3d12 {

class D3D12DescriptorHeapPool {
 public:
  // The generation of no heap: the answer to a request that failed.
  static constexpr uint64_t kNoGeneration = UINT64_MAX;

  D3D12DescriptorHeapPool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t page_size)
      : device_(device), type_(type), page_size_(page_size) {}

  // Reserves `partial_count` descriptors when they fit into the heap of `previous_generation`, and
  // otherwise `full_count`. Answers the generation of the heap that they are in.
  uint64_t Request(uint64_t submission, uint64_t previous_generation, uint32_t partial_count,
                   uint32_t full_count, uint32_t& first_index);

  // The heap of the last request that succeeded.
  ID3D12DescriptorHeap* GetCurrentPageHeap() const { return pages_.current().heap.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE GetCurrentPageCpuStart() const { return pages_.current().cpu_start; }
  D3D12_GPU_DESCRIPTOR_HANDLE GetCurrentPageGpuStart() const { return pages_.current().gpu_start; }

  void RecycleCompletedPages(uint64_t completed_submission) {
    pages_.RecycleCompleted(completed_submission);
  }
  // Called when all submissions are complete and the owner counts them from the start again.
  void ResetSubmissionMarks() { pages_.ResetMarks(); }
  // Called after the owner has waited for the GPU.
  void ReleaseAllPages();

 private:
  struct Page {
    platform::ComPtr<ID3D12DescriptorHeap> heap;
    D3D12_CPU_DESCRIPTOR_HANDLE cpu_start;
    D3D12_GPU_DESCRIPTOR_HANDLE gpu_start;
  };

  bool AddPage();

  ID3D12Device* const device_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const uint32_t page_size_;
  SubmissionPages<Page> pages_;
  uint64_t generation_ = 0;
  uint32_t used_ = 0;  // descriptors of the current page
};

}  // namespace zub::ui::d3d12
