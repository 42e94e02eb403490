// The views of physical memory: their allocations, which the physical heap has to grant, and the
// write watches over their pages.
//
// One rule holds for each host page of a view: it allows what the view's page table allows the
// guest, but no write while it is watched. So the next write to a watched page is always reported,
// also when its protection has changed since. Pages that the view has not committed are open: there
// the guest reaches what it has allocated through another view.
//
// Who changes pages holds GlobalMutex from before the physical heap grants the change until the
// view has followed. Between the two the watches end, if the memory changes hands.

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
  watch_bits_ = std::vector<std::atomic<uint64_t>>(AllHostPages().last / 64 + 1);
}

// Allocations.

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
    uint32_t physical_address;
    granted = parent_heap_->TakeRange(
        PhysicalAddressOf(low_address), PhysicalAddressOf(high_address), rounded_size,
        RoundToPages(alignment), allocation_type, protect, top_down, &physical_address);
    if (!granted.error) {
      const uint32_t address = physical_address + heap_base_ - host_address_offset_;
      pinned = Pin(address, rounded_size, allocation_type | kMemoryAllocationReserve, protect);
      if (!pinned.error) *out_address = address;
    }
  }
  return ReportAllocation(granted, pinned);
}

bool PhysicalHeap::AllocFixed(uint32_t address, uint32_t size, uint32_t alignment,
                              uint32_t allocation_type, uint32_t protect) {
  uint64_t unit;
  if (!SettleAlignment(address, alignment, &unit)) return false;
  const uint64_t rounded_size = RoundToPages(size);
  Outcome granted;
  Outcome pinned;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    granted =
        parent_heap_->TakeFixed(PhysicalAddressOf(address), rounded_size, allocation_type, protect);
    if (!granted.error) pinned = Pin(address, rounded_size, allocation_type, protect);
  }
  return ReportAllocation(granted, pinned);
}

// Takes what the physical heap has granted, or gives it back.
BaseHeap::Outcome PhysicalHeap::Pin(uint32_t address, uint64_t size, uint32_t allocation_type,
                                    uint32_t protect) {
  EndWatches(address, size);
  const Outcome pinned = TakeFixed(address, size, allocation_type, protect);
  if (pinned.error && (allocation_type & kMemoryAllocationReserve)) {
    parent_heap_->FreeRegion(PhysicalAddressOf(address), nullptr);
  }
  return pinned;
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

bool PhysicalHeap::Decommit(uint32_t address, uint32_t size) {
  const GlobalLock global_lock = AcquireGlobalMutex();
  WidenToPages(&address, &size);
  parent_heap_->DecommitPages(PhysicalAddressOf(address), size);
  Abandon(address, size);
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
      Abandon(region_base, region_size);
      unpinned = FreeRegion(address, out_region_size);
    }
  }
  if (!Report(freed)) return Report({"PhysicalHeap::Release failed due to parent heap failure"});
  return Report(unpinned);
}

// Leaves the pages open: their memory may come back through another view.
void PhysicalHeap::Abandon(uint32_t address, uint32_t size) {
  const std::optional<HostPages> pages = HostPagesOf(PhysicalAddressOf(address), size);
  if (!pages) return;
  EndWatches(address, size);
  DecommitPages(address, size);
  OpenHostPages(*pages);
}

bool PhysicalHeap::Protect(uint32_t address, uint32_t size, uint32_t protect,
                           uint32_t* out_old_protect) {
  if (!CheckProtectRange(address, size)) return false;
  WidenToPages(&address, &size);
  Outcome granted;
  Outcome outcome;
  {
    const GlobalLock global_lock = AcquireGlobalMutex();
    granted =
        parent_heap_->ProtectPages(PhysicalAddressOf(address), size, protect, out_old_protect);
    if (!granted.error) outcome = ProtectPages(address, size, protect, nullptr);
  }
  if (!Report(granted)) return Report({"PhysicalHeap::Protect failed due to parent heap failure"});
  return Report(outcome);
}

// The physical heap's pages are smaller than the view's, which change as a whole.
void PhysicalHeap::WidenToPages(uint32_t* address, uint32_t* size) const {
  const uint32_t in_page = (*address - heap_base_) % page_size_;
  *address -= in_page;
  *size = static_cast<uint32_t>(
      std::min<uint64_t>(RoundToPages(uint64_t{in_page} + *size), heap_end() - *address + 1));
}

// Watches.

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

uint64_t PhysicalHeap::CountWatched(HostPages pages) const {
  uint64_t count = 0;
  ForEachWatchWord(watch_bits_, pages.first, pages.last,
                   [&](uint64_t word, uint64_t mask) { count += std::popcount(word & mask); });
  return count;
}

void PhysicalHeap::SetWatched(HostPages pages, bool watched) {
  ForEachWatchWord(watch_bits_, pages.first, pages.last,
                   [&](std::atomic<uint64_t>& word, uint64_t mask) {
                     watched ? word.fetch_or(mask) : word.fetch_and(~mask);
                   });
}

PageAccess PhysicalHeap::GuestAccess(uint32_t host_page) const {
  const uint32_t offset = host_page * system_page_size_ - host_address_offset_;
  const PageEntry page = page_table_[offset >> page_size_shift_];
  return page.committed ? ToPageAccess(page.current_protect) : PageAccess::kReadWrite;
}

// `access_of` answers what each host page is to allow.
template <class AccessOf>
bool PhysicalHeap::ProtectHostPages(HostPages pages, AccessOf&& access_of) const {
  bool complete = true;
  for (uint32_t first = pages.first; first <= pages.last;) {
    const PageAccess access = access_of(first);
    uint32_t end = first + 1;
    while (end <= pages.last && access_of(end) == access) ++end;
    uint8_t* const start = membase_ + heap_base_ + size_t{first} * system_page_size_;
    complete &= HostProtect(start, size_t{end - first} * system_page_size_, access);
    first = end;
  }
  return complete;
}

bool PhysicalHeap::SetHostAccess(uint32_t first_page, uint32_t count, PageAccess access) {
  const uint64_t offset = uint64_t{first_page} << page_size_shift_;
  const uint64_t size = uint64_t{count} << page_size_shift_;
  return ProtectHostPages(*HostPagesOf(host_address_offset_ + offset, size), [&](uint32_t page) {
    return IsWatched(page) ? std::min(access, PageAccess::kRead) : access;
  });
}

bool PhysicalHeap::OpenHostPages(HostPages pages) {
  SetWatched(pages, false);
  return ProtectHostPages(pages, [this](uint32_t page) { return GuestAccess(page); });
}

bool PhysicalHeap::WatchRange(uint32_t physical_address, uint32_t length, bool write_watch,
                              bool no_access) {
  const std::optional<HostPages> pages = HostPagesOf(physical_address, length);
  if (!write_watch || !pages) return true;
  const GlobalLock global_lock = AcquireGlobalMutex();
  if (CountWatched(*pages) == pages->last - pages->first + 1) return true;
  SetWatched(*pages, true);
  const PageAccess most = no_access ? PageAccess::kNone : PageAccess::kRead;
  const bool complete =
      ProtectHostPages(*pages, [&](uint32_t page) { return std::min(GuestAccess(page), most); });
  if (!complete) OpenHostPages(*pages);
  return complete;
}

// Of memory that changes hands.
void PhysicalHeap::EndWatches(uint32_t address, uint64_t size) {
  InvalidateWatchedRange(AcquireGlobalMutex(), address, static_cast<uint32_t>(size), true, true);
}

// Changes no bit, but has its place among the changes: who sets one later finds the caller's bytes.
bool PhysicalHeap::MayBeWatched(uint32_t address, uint32_t length) {
  const std::optional<HostPages> pages = HostPagesOf(PhysicalAddressOf(address), length);
  uint64_t found = 0;
  if (pages) {
    ForEachWatchWord(
        watch_bits_, pages->first, pages->last,
        [&](std::atomic<uint64_t>& word, uint64_t mask) { found |= word.fetch_or(0) & mask; });
  }
  return found != 0;
}

bool PhysicalHeap::InvalidateWatchedRange(GlobalLock, uint32_t address, uint32_t length,
                                          bool is_write, bool exact) {
  const std::optional<HostPages> request = HostPagesOf(PhysicalAddressOf(address), length);
  if (!is_write || !request || !CountWatched(*request)) return false;

  // The callbacks see whole host pages.
  const auto byte_range = [this](HostPages pages) {
    return PhysicalRange{
        std::max(pages.first * system_page_size_, host_address_offset_),
        std::min((pages.last + 1) * system_page_size_, host_address_offset_ + heap_size_) - 1};
  };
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
  if (!OpenHostPages(pages)) {
    // Making part of a run writable takes one more of the host's mappings, and none was left.
    // Whole runs take none.
    memory_->ReportPhysicalWrite(byte_range(AllHostPages()), true);
    OpenHostPages(AllHostPages());
  }
  return true;
}

}  // namespace zub::memory
