// The shader-visible descriptors of the back end.
//
// With bindless resources there is one large heap of views and one of samplers, and shaders are
// told indices. Without them every draw writes what has changed into the frame's pages.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "zub/graphics/d3d12/descriptor_handles.h"
#include "zub/ui/d3d12/d3d12_descriptor_heap_pool.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {

class CommandRecorder;
class SubmissionTimeline;

// Descriptors that follow each other, from some place in a heap on.
struct DescriptorRun {
  static DescriptorRun Of(ID3D12DescriptorHeap& heap, uint32_t descriptor_size) {
    return {{heap.GetCPUDescriptorHandleForHeapStart(), heap.GetGPUDescriptorHandleForHeapStart()},
            descriptor_size};
  }

  DescriptorHandles operator[](uint32_t index) const {
    const uint64_t offset = uint64_t{index} * descriptor_size;
    return {{first.cpu.ptr + offset}, {first.gpu.ptr + offset}};
  }
  // Takes the first descriptor out of the run.
  DescriptorHandles Take() { return std::exchange(first, (*this)[1]); }

  DescriptorHandles first{};
  uint32_t descriptor_size = 0;
};

class BindlessViewHeap {
 public:
  static constexpr uint32_t kSize = 262144;

  bool Initialize(const ui::d3d12::D3D12Provider& provider);

  ID3D12DescriptorHeap* heap() const { return heap_.Get(); }
  DescriptorHandles operator[](uint32_t index) const { return descriptors_[index]; }

  uint32_t Allocate();
  void Free(uint32_t index) { free_.push_back(index); }
  // Allocates all of the descriptors, or none.
  bool AllocateTransient(uint64_t submission, std::span<DescriptorHandles> descriptors);
  void FreeTransient(uint64_t completed_submission);

 private:
  struct TransientIndex {
    uint32_t index;
    uint64_t submission;
  };

  platform::ComPtr<ID3D12DescriptorHeap> heap_;
  DescriptorRun descriptors_;
  uint32_t first_unused_ = static_cast<uint32_t>(SystemView::kCount);
  std::vector<uint32_t> free_;
  std::vector<TransientIndex> transient_;  // the oldest first
};

// Every sampler state gets one descriptor. A full heap is put aside for an empty one.
class BindlessSamplerHeap {
 public:
  static constexpr uint32_t kSize = 2000;

  bool Initialize(const ui::d3d12::D3D12Provider& provider);

  ID3D12DescriptorHeap* heap() const { return heap_.Get(); }
  D3D12_GPU_DESCRIPTOR_HANDLE gpu_start() const { return descriptors_.first.gpu; }

  // Has `write` fill the descriptor of a new key. Nothing when the heap is full.
  std::optional<uint32_t> FindOrAdd(uint32_t key, auto&& write) {
    if (const auto found = indices_.find(key); found != indices_.end()) return found->second;
    const auto index = static_cast<uint32_t>(indices_.size());
    if (index == kSize) return std::nullopt;
    write(descriptors_[index].cpu);
    indices_.emplace(key, index);
    return index;
  }

  // Puts an empty heap in this one's place. No index is valid afterwards.
  bool Replace(const SubmissionTimeline& timeline);
  // Empties the heap, while the GPU is idle. No index is valid afterwards.
  void Clear();

 private:
  struct RetiredHeap {
    platform::ComPtr<ID3D12DescriptorHeap> heap;
    uint64_t submission;
  };

  platform::ComPtr<ID3D12DescriptorHeap> CreateHeap() const;
  void Use(platform::ComPtr<ID3D12DescriptorHeap> heap);

  const ui::d3d12::D3D12Provider* provider_ = nullptr;
  platform::ComPtr<ID3D12DescriptorHeap> heap_;
  DescriptorRun descriptors_;
  std::unordered_map<uint32_t, uint32_t> indices_;  // by key
  std::deque<RetiredHeap> retired_;
};

// A pool of heaps that hands out handles.
class DescriptorPages {
 public:
  static constexpr uint64_t kNoGeneration = ui::d3d12::D3D12DescriptorHeapPool::kNoGeneration;

  struct Reservation {
    ID3D12DescriptorHeap* heap;
    uint64_t generation;
    DescriptorRun descriptors;
  };

  DescriptorPages(const ui::d3d12::D3D12Provider& provider, D3D12_DESCRIPTOR_HEAP_TYPE type,
                  uint32_t page_size)
      : pool_(provider.GetDevice(), type, page_size),
        descriptor_size_(provider.GetDescriptorSize(type)) {}

  // `use`: the number of a frame or of a submission. `partial_count` descriptors while the page of
  // `previous_generation` has room for them, else `full_count`.
  std::optional<Reservation> Request(uint64_t use, uint64_t previous_generation,
                                     uint32_t partial_count, uint32_t full_count);
  std::optional<Reservation> Request(uint64_t use, uint32_t count) {
    return Request(use, kNoGeneration, count, count);
  }
  void RecycleCompletedPages(uint64_t completed_use) { pool_.RecycleCompletedPages(completed_use); }
  void ReleaseAllPages() { pool_.ReleaseAllPages(); }

 private:
  ui::d3d12::D3D12DescriptorHeapPool pool_;
  uint32_t descriptor_size_;
};

// The heaps of either kind, bound whenever descriptors are taken from them.
class DescriptorHeaps {
 public:
  DescriptorHeaps(const ui::d3d12::D3D12Provider& provider, const SubmissionTimeline& timeline,
                  CommandRecorder& recorder, bool bindless);

  bool Initialize();

  void OnSubmissionBegin();
  void OnSubmissionCompleted();
  void OnFrameBegin();
  // Called while the GPU is idle.
  void ClearCache();

  bool AllocateTransientViews(std::span<DescriptorHandles> descriptors);

  BindlessViewHeap& bindless_views() { return bindless_views_; }
  BindlessSamplerHeap& bindless_samplers() { return bindless_samplers_; }
  void BindBindlessHeaps();

  // These call DescriptorPages::Request for the current frame.
  std::optional<DescriptorPages::Reservation> RequestViewBindfulDescriptors(
      uint64_t previous_generation, uint32_t partial_count, uint32_t full_count);
  std::optional<DescriptorPages::Reservation> RequestSamplerBindfulDescriptors(
      uint64_t previous_generation, uint32_t partial_count, uint32_t full_count);

 private:
  const ui::d3d12::D3D12Provider& provider_;
  const SubmissionTimeline& timeline_;
  CommandRecorder& recorder_;
  const bool bindless_;

  // Of these two pairs, only one ever gets memory: the bindless heaps, or the pages.
  BindlessViewHeap bindless_views_;
  BindlessSamplerHeap bindless_samplers_;
  DescriptorPages view_pages_;
  DescriptorPages sampler_pages_;
};

}  // namespace zub::graphics::d3d12
