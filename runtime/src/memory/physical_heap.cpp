// The views of physical memory: their allocations, which the physical heap has to grant, and the
// write watches over their pages.

#include <algorithm>
#include <bit>

#include "zub/core/log.h"
#include "zub/memory/heap.h"
#include "zub/memory/memory.h"

namespace zub::memory {
namespace {

// The write callbacks may widen a request to the blocks of this size that it lies in.
constexpr uint32_t kUnwatchBlock = 0x400000;

// Calls `action` with each word of watch bits that the pages touch, and the mask of their bits.
template <class Words, class Action>
void ForEachWatchWord(Words& words, uint32_t first, uint32_t last, Action&& action) {
  for (uint32_t word = first / 64; word <= last / 64; ++word) {
    uint64_t mask = ~uint64_t{0};
    if (word == first / 64) mask &= ~uint64_t{0} << (first % 64);
    if (word == last / 64) mask &= ~uint64_t{0} >> (63 - last % 64);
    action(words[word], mask);
  }
}

}  // namespace

void PhysicalHeap::Initialize(Memory* memory, uint8_t* membase, HeapType heap_type,
                              uint32_t heap_base, uint32_t heap_size, uint32_t page_size,
                              VirtualHeap* parent) {
  BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size,
                       heap_base >= kTopViewBase ? kTopViewShift : 0);
  parent_heap_ = parent;
  system_page_size_ = static_cast<uint32_t>(HostPageSize());
  watch_bits_.resize(AllHostPages().last / 64 + 1);
}

bool PhysicalHeap::Alloc(uint32_t size, uint32_t alignment, uint32_t allocation_type,
                         uint32_t protect, bool, uint32_t* out_address) {
  return AllocRange(heap_base_, heap_end(), size, alignment, allocation_type, protect, true,
                    out_address);
}

bool PhysicalHeap::AllocForKernel(uint32_t size, uint32_t alignment, uint32_t allocation_type,
                                  uint32_t protect, bool top_down, uint32_t* out_address) {
  return Alloc(size, alignment, allocation_type, protect, top_down, out_address);
}

bool PhysicalHeap::AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                              uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                              bool top_down, uint32_t* out_address) {
  *out_address = 0;
  low_address = std::max(low_address, heap_base_);
  high_address = std::min(high_address, heap_end());
  if (high_address < low_address) return Report({"BaseHeap::Alloc invalid requested range"});

  const uint64_t rounded_size = RoundToPages(size);
  Outcome granted;
  Outcome pinned;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    std::unique_lock lock(heap_mutex_);
    uint32_t physical_address;
    granted = parent_heap_->TakeRange(
        PhysicalAddressOf(low_address), PhysicalAddressOf(high_address), rounded_size,
        RoundToPages(alignment), allocation_type, protect, top_down, &physical_address);
    if (!granted.error) {
      const uint32_t address = physical_address + heap_base_ - host_address_offset_;
      pinned =
          TakeFixed(address, rounded_size, allocation_type | kMemoryAllocationReserve, protect);
      if (pinned.error) {
        parent_heap_->FreeRegion(physical_address, nullptr);
      } else {
        *out_address = address;
      }
    }
    lock.unlock();
    // Somebody may keep a copy of the pages from before.
    if (*out_address) EndWatches(*out_address, rounded_size, true);
  }
  return ReportAllocation(granted, pinned);
}

bool PhysicalHeap::ReportAllocation(const Outcome& granted, const Outcome& pinned) {
  if (!Report(granted)) {
    return Report({"PhysicalHeap::Alloc unable to alloc physical memory in parent heap"});
  }
  if (!Report(pinned)) {
    return Report({"PhysicalHeap::Alloc unable to pin physical memory in physical heap"});
  }
  return true;
}

bool PhysicalHeap::AllocFixed(uint32_t address, uint32_t size, uint32_t alignment,
                              uint32_t allocation_type, uint32_t protect) {
  uint64_t unit;
  if (!SettleAlignment(address, alignment, &unit)) return false;
  const uint64_t rounded_size = RoundToPages(size);
  const uint32_t physical_address = PhysicalAddressOf(address);
  Outcome granted;
  Outcome pinned;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    // Pages that are committed again get a new protection, which would end their watches unnoticed.
    EndWatches(address, rounded_size, true);
    std::lock_guard lock(heap_mutex_);
    granted = parent_heap_->TakeFixed(physical_address, rounded_size, allocation_type, protect);
    if (!granted.error) {
      pinned = TakeFixed(address, rounded_size, allocation_type, protect);
      if (pinned.error && (allocation_type & kMemoryAllocationReserve)) {
        parent_heap_->FreeRegion(physical_address, nullptr);
      }
    }
  }
  return ReportAllocation(granted, pinned);
}

// Ends the watches over guest pages that change as a whole. That happens outside the heaps' locks,
// since the callbacks may want locks of their own; the caller keeps new watches away with the
// global lock.
void PhysicalHeap::EndWatches(uint32_t address, uint64_t size, bool unprotect) {
  if (size == 0) return;
  const uint32_t in_page = (address - heap_base_) % page_size_;
  const uint64_t length = std::min<uint64_t>(RoundToPages(in_page + size), heap_size_);
  InvalidateWatchedRange(AcquireGlobalMutex(), address - in_page, static_cast<uint32_t>(length),
                         true, true, unprotect);
}

bool PhysicalHeap::Decommit(uint32_t address, uint32_t size) {
  const GlobalLock global_lock = AcquireGlobalMutex();
  EndWatches(address, size, true);
  std::lock_guard lock(heap_mutex_);
  parent_heap_->DecommitPages(PhysicalAddressOf(address), size);
  DecommitPages(address, size);
  return true;
}

bool PhysicalHeap::Release(uint32_t address, uint32_t* out_region_size) {
  uint32_t region_base = address;
  uint32_t region_size;
  if (!QueryBaseAndSize(&region_base, &region_size)) return false;
  Outcome freed;
  Outcome unpinned;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    freed = parent_heap_->FreeRegion(PhysicalAddressOf(address), out_region_size);
    if (!freed.error) {
      EndWatches(address, region_size, true);
      unpinned = FreeRegion(address, out_region_size);
    }
  }
  if (!Report(freed)) return Report({"PhysicalHeap::Release failed due to parent heap failure"});
  return Report(unpinned);
}

bool PhysicalHeap::Protect(uint32_t address, uint32_t size, uint32_t protect,
                           uint32_t* out_old_protect) {
  if (!CheckProtectRange(address, size)) return false;
  Outcome granted;
  Outcome outcome;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    if (protect & (kMemoryProtectWrite | kMemoryProtectWriteCombine)) {
      EndWatches(address, size, false);
    }
    std::lock_guard lock(heap_mutex_);
    granted =
        parent_heap_->ProtectPages(PhysicalAddressOf(address), size, protect, out_old_protect);
    if (!granted.error) outcome = ProtectPages(address, size, protect, nullptr);
  }
  if (!Report(granted)) return Report({"PhysicalHeap::Protect failed due to parent heap failure"});
  return Report(outcome);
}

std::optional<PhysicalHeap::HostPages> PhysicalHeap::HostPagesOf(uint64_t physical_address,
                                                                 uint64_t length) const {
  const uint64_t start = std::max<uint64_t>(physical_address, host_address_offset_);
  const uint64_t end =
      std::min(physical_address + length, uint64_t{host_address_offset_} + heap_size_);
  if (start >= end) return std::nullopt;
  return HostPages{static_cast<uint32_t>(start / system_page_size_),
                   static_cast<uint32_t>((end - 1) / system_page_size_)};
}

bool PhysicalHeap::IsWatched(uint32_t host_page) const {
  return watch_bits_[host_page / 64] >> (host_page % 64) & 1;
}

bool PhysicalHeap::IsAnyWatched(HostPages pages) const {
  uint64_t found = 0;
  ForEachWatchWord(watch_bits_, pages.first, pages.last,
                   [&](uint64_t word, uint64_t mask) { found |= word & mask; });
  return found != 0;
}

void PhysicalHeap::SetWatched(HostPages pages, bool watched) {
  ForEachWatchWord(watch_bits_, pages.first, pages.last, [&](uint64_t& word, uint64_t mask) {
    word = watched ? word | mask : word & ~mask;
  });
}

bool PhysicalHeap::IsGuestWritable(uint32_t host_page) const {
  const uint32_t offset = host_page * system_page_size_ - host_address_offset_;
  const PageEntry page = page_table_[offset >> page_size_shift_];
  return ToPageAccess(page.current_protect) == PageAccess::kReadWrite;
}

std::optional<PhysicalHeap::HostPages> PhysicalHeap::NextRun(HostPages pages, bool watched) const {
  const auto belongs = [&](uint32_t page) {
    return IsWatched(page) == watched && IsGuestWritable(page);
  };
  while (pages.first <= pages.last && !belongs(pages.first)) ++pages.first;
  if (pages.first > pages.last) return std::nullopt;
  uint32_t last = pages.first;
  while (last < pages.last && belongs(last + 1)) ++last;
  return HostPages{pages.first, last};
}

bool PhysicalHeap::ProtectHostPages(HostPages pages, PageAccess access) const {
  uint8_t* const start = membase_ + heap_base_ + size_t{pages.first} * system_page_size_;
  return HostProtect(start, size_t{pages.last - pages.first + 1} * system_page_size_, access);
}

bool PhysicalHeap::WatchRange(uint32_t physical_address, uint32_t length, bool write_watch,
                              bool no_access) {
  const std::optional<HostPages> pages = HostPagesOf(physical_address, length);
  if (!write_watch || !pages) return true;
  const GlobalLock global_lock = AcquireGlobalMutex();
  bool complete = true;
  std::optional<HostPages> run = NextRun(*pages, false);
  while (run) {
    if (ProtectHostPages(*run, no_access ? PageAccess::kNone : PageAccess::kRead)) {
      SetWatched(*run, true);
    } else {
      complete = false;
    }
    run = NextRun({run->last + 1, pages->last}, false);
  }
  // The guest cannot write to the others. When it is allowed to, that counts as a write.
  for (uint32_t page = pages->first; page <= pages->last; ++page) {
    if (!IsGuestWritable(page)) SetWatched({page, page}, true);
  }
  return complete;
}

bool PhysicalHeap::UnprotectWatchedPages(HostPages pages) const {
  bool complete = true;
  std::optional<HostPages> run = NextRun(pages, true);
  while (run) {
    complete &= ProtectHostPages(*run, PageAccess::kReadWrite);
    run = NextRun({run->last + 1, pages.last}, true);
  }
  return complete;
}

bool PhysicalHeap::InvalidateWatchedRange(GlobalLock, uint32_t address, uint32_t length,
                                          bool is_write, bool exact, bool unprotect) {
  const std::optional<HostPages> request = HostPagesOf(PhysicalAddressOf(address), length);
  if (!is_write || !request || !IsAnyWatched(*request)) return false;

  // The callbacks see whole host pages.
  const auto byte_range = [this](HostPages pages) {
    return PhysicalRange{
        std::max(pages.first * system_page_size_, host_address_offset_),
        std::min((pages.last + 1) * system_page_size_, host_address_offset_ + heap_size_) - 1};
  };
  exact |= !unprotect;
  const PhysicalRange written = byte_range(*request);
  const PhysicalRange unneeded = memory_->ReportPhysicalWrite(written, exact);

  HostPages pages = *request;
  if (!exact) {
    const uint32_t first = std::max(std::min(unneeded.first, written.first),
                                    written.first / kUnwatchBlock * kUnwatchBlock);
    const uint32_t last =
        std::min(std::max(unneeded.last, written.last), written.last | (kUnwatchBlock - 1));
    pages = *HostPagesOf(first, uint64_t{last} - first + 1);
  }
  if (unprotect && !UnprotectWatchedPages(pages)) {
    // Making part of a run writable takes one more of the host's mappings, and none was left.
    // Whole runs take none.
    pages = AllHostPages();
    memory_->ReportPhysicalWrite(byte_range(pages), true);
    UnprotectWatchedPages(pages);
  }
  SetWatched(pages, false);
  return true;
}

}  // namespace zub::memory
