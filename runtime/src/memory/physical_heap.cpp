// The views of physical memory: their allocations, which the physical heap has to grant, and their
// part of the write watches.
//
// One rule holds for each host page of a view: it allows what the view's page table allows the
// guest, but no write while it is closed. So the next write to a watched page always faults, also
// when its protection has changed since. Pages that the view has not committed allow everything:
// there the guest reaches what it has allocated through another view.
//
// Each change of protection from one page to the next takes one of the host's mappings, and a
// process has few. So pages are closed in whole blocks, whoever watches only one of them.
//
// Who changes pages holds GlobalMutex from before the physical heap grants the change until the
// view has followed. Between the two the watches end, if the memory changes hands.

#include <algorithm>

#include "zub/core/log.h"
#include "zub/memory/heap.h"
#include "zub/memory/memory.h"

namespace zub::memory {
namespace {

constexpr uint32_t kPagesPerBlock = PageBitmap::kPagesPerWord;

}  // namespace

void PhysicalHeap::Initialize(Memory* memory, uint8_t* membase, HeapType heap_type,
                              uint32_t heap_base, uint32_t heap_size, uint32_t page_size,
                              VirtualHeap* parent) {
  BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size,
                       heap_base >= kTopViewBase ? kTopViewShift : 0);
  parent_heap_ = parent;
  system_page_size_ = static_cast<uint32_t>(HostPageSize());
  closed_pages_ = PageBitmap(AllHostPages().end());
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
  memory_->ReportWrite(PhysicalAddressOf(address), static_cast<uint32_t>(size));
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
      // Another view may have allocated it.
      if (region_size) Abandon(region_base, region_size);
      unpinned = FreeRegion(address, out_region_size);
    }
  }
  if (!Report(freed)) return Report({"PhysicalHeap::Release failed due to parent heap failure"});
  return Report(unpinned);
}

void PhysicalHeap::Abandon(uint32_t address, uint32_t size) {
  const uint32_t physical_address = PhysicalAddressOf(address);
  memory_->ReportWrite(physical_address, size);
  DecommitPages(address, size);
  ApplyAccess({physical_address / system_page_size_, size / system_page_size_});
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

// The host's protection.

PageRange PhysicalHeap::AllHostPages() const {
  return {host_address_offset_ / system_page_size_, heap_size_ / system_page_size_};
}

// The part of the range that the view has.
PageRange PhysicalHeap::Reach(PageRange pages) const {
  const PageRange all = AllHostPages();
  const uint32_t first = std::clamp(pages.first, all.first, all.end());
  return {first, std::clamp(pages.end(), first, all.end()) - first};
}

PageAccess PhysicalHeap::GuestAccess(uint32_t host_page) const {
  const uint32_t offset = host_page * system_page_size_ - host_address_offset_;
  const PageEntry page = page_table_[offset >> page_size_shift_];
  return page.committed ? ToPageAccess(page.current_protect) : PageAccess::kReadWrite;
}

// `access_of` answers what the guest may do with each host page.
template <class AccessOf>
bool PhysicalHeap::ProtectHostPages(PageRange pages, AccessOf&& access_of) const {
  const auto allowed = [&](uint32_t page) {
    return IsClosed(page) ? std::min(access_of(page), PageAccess::kRead) : access_of(page);
  };
  bool complete = true;
  for (uint32_t first = pages.first; first < pages.end();) {
    const PageAccess access = allowed(first);
    uint32_t end = first + 1;
    while (end < pages.end() && allowed(end) == access) ++end;
    uint8_t* const start = membase_ + heap_base_ + size_t{first} * system_page_size_;
    complete &= HostProtect(start, size_t{end - first} * system_page_size_, access);
    first = end;
  }
  return complete;
}

bool PhysicalHeap::ApplyAccess(PageRange pages) const {
  return ProtectHostPages(pages, [this](uint32_t page) { return GuestAccess(page); });
}

bool PhysicalHeap::SetHostAccess(uint32_t first_page, uint32_t count, PageAccess access) {
  const uint32_t pages_per_page = page_size_ / system_page_size_;
  return ProtectHostPages(
      {AllHostPages().first + first_page * pages_per_page, count * pages_per_page},
      [access](uint32_t) { return access; });
}

bool PhysicalHeap::Close(PageRange pages) {
  const uint32_t first = pages.first / kPagesPerBlock * kPagesPerBlock;
  const uint32_t blocks = (pages.end() - first + kPagesPerBlock - 1) / kPagesPerBlock;
  bool complete = true;
  closed_pages_.ForEachRun(Reach({first, blocks * kPagesPerBlock}), false, [&](PageRange open) {
    closed_pages_.Assign(open, true);
    if (ApplyAccess(open)) return;
    complete = false;
    Open(open);
  });
  return complete;
}

bool PhysicalHeap::Open(PageRange pages) {
  closed_pages_.Assign(Reach(pages), false);
  return ApplyAccess(Reach(pages));
}

uint32_t PhysicalHeap::CountPieces() const {
  uint32_t count = 0;
  closed_pages_.ForEachRun(AllHostPages(), true, [&](PageRange) { ++count; });
  return count;
}

}  // namespace zub::memory
