/*
 * Hands out shader-visible descriptors in one of two ways, fixed at construction. With bindless
 * resources, views and samplers are slots in large heaps, found by index; otherwise runs of
 * descriptors come from pooled pages that are bound as they are requested. Reuse follows the GPU's
 * progress: transient bindless views and replaced sampler heaps are tagged with a submission
 * number, pages with a frame number, and each is taken back only against the completed count of
 * its own kind. Initialize has to succeed before bindless heaps are used, because it creates them.
 */
#include "command_processor/descriptor_heaps.h"

#include <algorithm>

#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/graphics/d3d12/submission_timeline.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr auto kViews = D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV;
constexpr auto kSamplers = D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER;
constexpr uint32_t kViewPageSize = 32768;
// D3D12 allows no more than 2048 descriptors in a shader-visible sampler heap, so a page has to
// stay under that.
constexpr uint32_t kSamplerPageSize = 2000;

}  // namespace

bool BindlessViewHeap::Initialize(const ui::d3d12::D3D12Provider& provider) {
  heap_ = util::CreateDescriptorHeap(provider.GetDevice(), kViews, kSize,
                                     D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!heap_) {
    ZUB_ERROR(Gpu, "Failed to create the bindless CBV/SRV/UAV descriptor heap");
    return false;
  }
  descriptors_ = DescriptorRun::Of(*heap_, provider.GetDescriptorSize(kViews));
  return true;
}

uint32_t BindlessViewHeap::Allocate() {
  // Freed slots go first, the latest on top. Slots below SystemView::kCount are never handed out
  // here, as first_unused_ starts there. Free makes a slot available at once, so its caller must
  // know that the GPU has finished with it.
  if (free_.empty()) return first_unused_ < kSize ? first_unused_++ : kNoBindlessIndex;
  const uint32_t index = free_.back();
  free_.pop_back();
  return index;
}

bool BindlessViewHeap::AllocateTransient(uint64_t submission,
                                         std::span<DescriptorHandles> descriptors) {
  // Counting beforehand means that no Allocate below can fail, so there is never a half-filled
  // span to undo. With 3 freed slots and first_unused_ at 262142, 5 descriptors can be had and a
  // request for 6 is turned down.
  if (free_.size() + (kSize - first_unused_) < descriptors.size()) return false;
  for (DescriptorHandles& descriptor : descriptors) {
    const uint32_t index = Allocate();
    // Submission numbers must not fall from one call to the next: FreeTransient does a binary
    // search on this order.
    transient_.push_back({index, submission});
    descriptor = descriptors_[index];
  }
  return true;
}

void BindlessViewHeap::FreeTransient(uint64_t completed_submission) {
  // Finds the first entry of a later submission than the completed one. For submissions 5, 5, 6, 8
  // and a completed 6, the first three are freed and 8 stays.
  const auto in_use =
      std::ranges::upper_bound(transient_, completed_submission, {}, &TransientIndex::submission);
  std::for_each(transient_.begin(), in_use, [this](const auto& done) { Free(done.index); });
  transient_.erase(transient_.begin(), in_use);
}

bool BindlessSamplerHeap::Initialize(const ui::d3d12::D3D12Provider& provider) {
  provider_ = &provider;
  auto heap = CreateHeap();
  if (!heap) {
    ZUB_ERROR(Gpu, "Failed to create the bindless sampler descriptor heap");
    return false;
  }
  Use(std::move(heap));
  return true;
}

bool BindlessSamplerHeap::Replace(const SubmissionTimeline& timeline) {
  platform::ComPtr<ID3D12DescriptorHeap> heap;
  // Heaps retire in submission order, so if the oldest is still in use, the others are too. A heap
  // that is done is written over from the start, which saves creating one.
  if (!retired_.empty() && retired_.front().submission <= timeline.submission_completed()) {
    heap = std::move(retired_.front().heap);
    retired_.pop_front();
  } else {
    heap = CreateHeap();
  }
  // Up to here nothing has changed for the current heap, so after a failure it and its indices
  // still hold.
  if (!heap) {
    ZUB_ERROR(Gpu,
              "Failed to create a new bindless sampler descriptor heap after an overflow of the "
              "previous one");
    return false;
  }
  // The reference keeps the old heap alive for commands of the current submission that use it, and
  // has to be taken before Use overwrites heap_. The new heap is not bound here; BindBindlessHeaps
  // does that.
  retired_.push_back({heap_, timeline.submission_current()});
  Use(std::move(heap));
  return true;
}

void BindlessSamplerHeap::Clear() {
  // The current heap stays and is refilled from index 0, which is why the GPU must not be reading
  // it.
  indices_.clear();
  retired_.clear();
}

platform::ComPtr<ID3D12DescriptorHeap> BindlessSamplerHeap::CreateHeap() const {
  return util::CreateDescriptorHeap(provider_->GetDevice(), kSamplers, kSize,
                                    D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
}

void BindlessSamplerHeap::Use(platform::ComPtr<ID3D12DescriptorHeap> heap) {
  heap_ = std::move(heap);
  descriptors_ = DescriptorRun::Of(*heap_, provider_->GetDescriptorSize(kSamplers));
  // FindOrAdd takes the number of keys as the next index, so this is also what restarts the count
  // at 0.
  indices_.clear();
}

std::optional<DescriptorPages::Reservation> DescriptorPages::Request(uint64_t use,
                                                                     uint64_t previous_generation,
                                                                     uint32_t partial_count,
                                                                     uint32_t full_count) {
  uint32_t first = 0;
  const uint64_t generation =
      pool_.Request(use, previous_generation, partial_count, full_count, first);
  // Callers compare the returned generation with their previous one: if it differs, full_count
  // descriptors were reserved and all of them have to be written anew.
  if (generation == kNoGeneration) return std::nullopt;
  const DescriptorRun page{{pool_.GetCurrentPageCpuStart(), pool_.GetCurrentPageGpuStart()},
                           descriptor_size_};
  return Reservation{pool_.GetCurrentPageHeap(), generation, {page[first], descriptor_size_}};
}

DescriptorHeaps::DescriptorHeaps(const ui::d3d12::D3D12Provider& provider,
                                 const SubmissionTimeline& timeline, CommandRecorder& recorder,
                                 bool bindless)
    : provider_(provider),
      timeline_(timeline),
      recorder_(recorder),
      bindless_(bindless),
      view_pages_(provider, kViews, kViewPageSize),
      sampler_pages_(provider, kSamplers, kSamplerPageSize) {}

bool DescriptorHeaps::Initialize() {
  return !bindless_ ||
         (bindless_views_.Initialize(provider_) && bindless_samplers_.Initialize(provider_));
}

void DescriptorHeaps::OnSubmissionBegin() {
  if (bindless_) BindBindlessHeaps();
}

void DescriptorHeaps::OnSubmissionCompleted() {
  bindless_views_.FreeTransient(timeline_.submission_completed());
}

void DescriptorHeaps::OnFrameBegin() {
  // Pages are requested under frame numbers, so they must be recycled by frames too, not by
  // submissions as the transient views are.
  view_pages_.RecycleCompletedPages(timeline_.frame_completed());
  sampler_pages_.RecycleCompletedPages(timeline_.frame_completed());
}

void DescriptorHeaps::ClearCache() {
  bindless_samplers_.Clear();
  sampler_pages_.ReleaseAllPages();
  view_pages_.ReleaseAllPages();
}

// The handles need not be neighbours: bindless slots may come from anywhere in the heap, so each
// has to be used by itself.
bool DescriptorHeaps::AllocateTransientViews(std::span<DescriptorHandles> descriptors) {
  if (descriptors.empty()) return true;
  if (bindless_) {
    return bindless_views_.AllocateTransient(timeline_.submission_current(), descriptors);
  }
  const auto count = static_cast<uint32_t>(descriptors.size());
  // With no previous generation there is nothing to add to, so both counts are the same.
  auto reservation = RequestViewBindfulDescriptors(DescriptorPages::kNoGeneration, count, count);
  if (!reservation) return false;
  for (DescriptorHandles& descriptor : descriptors) descriptor = reservation->descriptors.Take();
  return true;
}

void DescriptorHeaps::BindBindlessHeaps() {
  recorder_.BindDescriptorHeaps(bindless_views_.heap(), bindless_samplers_.heap());
}

std::optional<DescriptorPages::Reservation> DescriptorHeaps::RequestViewBindfulDescriptors(
    uint64_t previous_generation, uint32_t partial_count, uint32_t full_count) {
  const auto reservation = view_pages_.Request(timeline_.frame_current(), previous_generation,
                                               partial_count, full_count);
  // Handles from a page work only while its heap is bound, and a request may have moved on to
  // another page.
  if (reservation) recorder_.BindViewHeap(reservation->heap);
  return reservation;
}

std::optional<DescriptorPages::Reservation> DescriptorHeaps::RequestSamplerBindfulDescriptors(
    uint64_t previous_generation, uint32_t partial_count, uint32_t full_count) {
  const auto reservation = sampler_pages_.Request(timeline_.frame_current(), previous_generation,
                                                  partial_count, full_count);
  if (reservation) recorder_.BindSamplerHeap(reservation->heap);
  return reservation;
}

}  // namespace zub::graphics::d3d12
