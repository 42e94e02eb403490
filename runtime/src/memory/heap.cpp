/*
 * Hands out the guest addresses of one heap in pages and keeps the state of each page in
 * page_table_. Allocations check their range, then, with heap_mutex_ held, prepare the host's
 * memory and change the table last, so that a refusal by the host leaves the table unchanged. The
 * locked steps return their messages in an Outcome, which Report logs when the lock is gone. A
 * region has no record of its own: its pages' entries name its first page and its length, and
 * releases, queries and dumps go by these. Save and Restore stream entries and committed bytes.
 */
#include "zub/memory/heap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <string>

#include "zub/core/bits.h"
#include "zub/core/log.h"

ZUB_FLAG_BOOL(protect_on_release, false, "Memory", "Protect released memory to prevent accesses");
ZUB_FLAG_BOOL(scribble_heap, false, "Memory", "Scribble 0xCD into all allocated heap memory");

namespace zub::memory {
namespace {

// What is left to the kernel at the end of the ranges for virtual memory.
constexpr uint32_t kKernelShare = 0x10000000;
constexpr uint32_t kKernelShareOfLargePages = 0x0F000000;

// The state as MemoryAllocationType bits.
constexpr uint32_t StateOf(const PageEntry& entry) {
  uint32_t state = 0;
  if (entry.reserved) state |= kMemoryAllocationReserve;
  if (entry.committed) state |= kMemoryAllocationCommit;
  return state;
}

// Entries are written whole: the write watches read them without the heap's lock.
void SetProtection(PageEntry& page, uint32_t allocation_type, uint32_t protect) {
  PageEntry entry = page;
  entry.allocation_protect = protect;
  entry.current_protect = protect;
  entry.reserved = 1;
  entry.committed = (allocation_type & kMemoryAllocationCommit) != 0;
  page.word = entry.word;
}

}  // namespace

// The read bit decides first: a value with write bits alone gives kNone. Write-combined memory is
// plain read-write memory to the host.
PageAccess ToPageAccess(uint32_t protect) {
  if (!(protect & kMemoryProtectRead)) return PageAccess::kNone;
  const bool writable = protect & (kMemoryProtectWrite | kMemoryProtectWriteCombine);
  return writable ? PageAccess::kReadWrite : PageAccess::kRead;
}

// page_size has to be a power of two, because its trailing zeros become the shift between
// addresses and pages: 0x1000 gives 12, and a heap of 0x40000000 bytes then has 0x40000 entries. A
// new entry is zero, which stands for a free page.
void BaseHeap::Initialize(Memory* memory, uint8_t* membase, HeapType heap_type, uint32_t heap_base,
                          uint32_t heap_size, uint32_t page_size, uint32_t host_address_offset) {
  memory_ = memory;
  membase_ = membase;
  heap_type_ = heap_type;
  heap_base_ = heap_base;
  heap_size_ = heap_size;
  page_size_ = page_size;
  page_size_shift_ = std::countr_zero(page_size);
  host_address_offset_ = host_address_offset;
  page_table_.resize(heap_size >> page_size_shift_);
  unreserved_page_count_ = PageCount();
}

// A warning alone still counts as success; only an error makes the caller return false. The locked
// methods hand their Outcome up to here, so their messages are logged without heap_mutex_.
bool BaseHeap::Report(const Outcome& outcome) {
  if (outcome.warning) ZUB_WARN(Sys, "{}", outcome.warning);
  if (outcome.error) ZUB_ERROR(Sys, "{}", outcome.error);
  return !outcome.error;
}

// A size of 0 takes a page, too.
uint64_t BaseHeap::RoundToPages(uint64_t size) const {
  // In 64 bits a size near 4 GB cannot wrap: with pages of 0x1000, 0xFFFFF001 becomes 0x100000000,
  // which the range checks can then refuse, and not 0.
  return RoundUp(std::max<uint64_t>(size, 1), page_size_);
}

// The first page after the region that holds this page. The clamp keeps it past the page and
// inside the table, so loops that step by it move on and end even when an entry's page count is 0.
uint32_t BaseHeap::RegionEnd(uint32_t page) const {
  const PageEntry entry = page_table_[page];
  const uint32_t end = entry.base_page + entry.region_page_count;
  return std::clamp(end, page + 1, PageCount());
}

void BaseHeap::FreeAllRegions() {
  for (uint32_t page = 0; page < PageCount();) {
    if (!page_table_[page].used()) {
      ++page;
      continue;
    }
    HostRelease(HostPage(page), 0, DeallocationKind::kRelease);
    page = RegionEnd(page);
  }
}

bool BaseHeap::Alloc(uint32_t size, uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                     bool top_down, uint32_t* out_address) {
  uint64_t high_address = heap_end();
  if (heap_type_ == HeapType::kVirtual) {
    // The title also gets the first page of the kernel's share, when it lies on its alignment.
    high_address -= page_size_ == 0x10000 ? kKernelShareOfLargePages : kKernelShare;
    // For a heap that ends at 0x3FFFFFFF with pages of 0x1000, the limit falls to 0x2FFFFFFF,
    // rounds up to 0x30000000 and ends at 0x30000FFF, the last byte of that extra page. A large
    // alignment can carry it past the heap's end, hence the 64 bits and the min below.
    high_address = RoundUp(high_address, RoundToPages(alignment)) + page_size_ - 1;
  }
  return AllocRange(heap_base_, static_cast<uint32_t>(std::min<uint64_t>(high_address, heap_end())),
                    size, alignment, allocation_type, protect, top_down, out_address);
}

// Searches a virtual heap from the start of the kernel's share, 0x30000000 when the heap ends at
// 0x3FFFFFFF, and any other heap as a whole.
bool BaseHeap::AllocForKernel(uint32_t size, uint32_t alignment, uint32_t allocation_type,
                              uint32_t protect, bool top_down, uint32_t* out_address) {
  const uint32_t low_address =
      heap_type_ == HeapType::kVirtual ? heap_end() + 1 - kKernelShare : heap_base_;
  return AllocRange(low_address, heap_end(), size, alignment, allocation_type, protect, top_down,
                    out_address);
}

bool BaseHeap::AllocRange(uint32_t low_address, uint32_t high_address, uint32_t size,
                          uint32_t alignment, uint32_t allocation_type, uint32_t protect,
                          bool top_down, uint32_t* out_address) {
  return Report(TakeRange(low_address, high_address, RoundToPages(size), RoundToPages(alignment),
                          allocation_type, protect, top_down, out_address));
}

BaseHeap::Outcome BaseHeap::TakeRange(uint32_t low_address, uint32_t high_address, uint64_t size,
                                      uint64_t alignment, uint32_t allocation_type,
                                      uint32_t protect, bool top_down, uint32_t* out_address) {
  *out_address = 0;
  const uint64_t low = std::max<uint64_t>(heap_base_, RoundUp(low_address, alignment));
  // One past the last byte, in 64 bits: for a heap that reaches 0xFFFFFFFF the 32-bit sum would be
  // 0.
  const uint64_t end = uint64_t{std::min(heap_end(), high_address)} + 1;
  if (end <= low) return {"BaseHeap::Alloc invalid requested range"};
  const uint32_t low_page = PageOf(static_cast<uint32_t>(low));
  const auto end_page = static_cast<uint32_t>((end - heap_base_) >> page_size_shift_);
  const uint64_t count = size >> page_size_shift_;
  if (low_page + count > end_page) {
    return {"BaseHeap::Alloc page count too big for requested range"};
  }

  std::lock_guard lock(heap_mutex_);
  const std::optional<uint32_t> page =
      FindFreePages(low_page, end_page, static_cast<uint32_t>(count),
                    static_cast<uint32_t>(alignment >> page_size_shift_), top_down);
  if (!page) return {"BaseHeap::Alloc failed to find contiguous range"};
  if (!AllocateOnHost(*page, count, allocation_type, protect)) {
    return {"BaseHeap::Alloc failed to alloc range from host"};
  }
  // SetRegion has to come first: SetProtection marks pages as reserved, and after it the free
  // pages could no longer be told apart and counted.
  SetRegion(*page, count);
  for (uint32_t i = 0; i < count; ++i) {
    SetProtection(page_table_[*page + i], allocation_type, protect);
  }
  *out_address = heap_base_ + (*page << page_size_shift_);
  return {};
}

// Finds count free pages in a row. Going up, it begins at low_page, which TakeRange has aligned
// already; later starts are multiples of alignment, counted in pages from the heap's base. The
// caller holds heap_mutex_ until the pages are marked, or another thread could take them. Each
// miss moves the start past or below the used page that was hit, so the loop ends.
std::optional<uint32_t> BaseHeap::FindFreePages(uint32_t low_page, uint32_t end_page,
                                                uint32_t count, uint32_t alignment,
                                                bool top_down) const {
  const uint32_t last_start = end_page - count;
  uint32_t start = top_down ? last_start / alignment * alignment : low_page;
  while (start >= low_page && start <= last_start) {
    uint32_t page = start;
    while (page < start + count && !page_table_[page].used()) ++page;
    if (page == start + count) return start;
    if (!top_down) {
      // A used page rules out each start up to itself: at alignment 16, page 0x13 moves the search
      // to 0x20.
      start = (page / alignment + 1) * alignment;
    } else if (page >= count) {
      // The run can end right below the used page at best: for 4 pages at alignment 4, page 0x13
      // gives 0xF, lowered to 0xC.
      start = (page - count) / alignment * alignment;
    } else {
      return std::nullopt;
    }
  }
  return std::nullopt;
}

bool BaseHeap::AllocateOnHost(uint32_t first_page, uint32_t count, uint32_t allocation_type,
                              uint32_t protect) {
  // A plain reservation exists in the page table alone and asks nothing of the host. For a commit,
  // this method has to run before the caller changes the table, as the scribbling goes by the old
  // committed bits.
  if (!(allocation_type & kMemoryAllocationCommit)) return true;
  if (!SetHostAccess(first_page, count, ToPageAccess(protect))) return false;
  if (FLAGS(scribble_heap) && (protect & kMemoryProtectReadWrite) == kMemoryProtectReadWrite) {
    for (uint32_t page = first_page; page < first_page + count; ++page) {
      // Memory that is committed once more keeps its contents.
      if (!page_table_[page].committed) std::memset(HostPage(page), 0xCD, page_size_);
    }
  }
  return true;
}

bool BaseHeap::SetHostAccess(uint32_t first_page, uint32_t count, PageAccess access) {
  return HostAllocate(HostPage(first_page), size_t{count} << page_size_shift_,
                      AllocationKind::kCommit, access);
}

// A region may be laid over parts of others. They keep what is left of them at either end.
void BaseHeap::CutRegions(uint32_t first_page, uint32_t count) {
  const auto set_extent = [this](uint32_t first, uint32_t end) {
    for (uint32_t page = first; page < end; ++page) {
      PageEntry entry = page_table_[page];
      entry.base_page = first;
      entry.region_page_count = end - first;
      page_table_[page].word = entry.word;
    }
  };
  // Laying pages 3 and 4 over a region of pages 0 to 9 leaves a region 5 to 9 and a region 0 to 2.
  // The entries under the new region keep stale extents until SetRegion writes them.
  const uint32_t end = first_page + count;
  const PageEntry after = end < PageCount() ? page_table_[end] : PageEntry{};
  if (after.used() && after.base_page < end) set_extent(end, RegionEnd(end));
  const PageEntry first = page_table_[first_page];
  if (first.used() && first.base_page < first_page) set_extent(first.base_page, first_page);
}

void BaseHeap::SetRegion(uint32_t first_page, uint32_t count) {
  CutRegions(first_page, count);
  for (uint32_t page = first_page; page < first_page + count; ++page) {
    PageEntry entry = page_table_[page];
    if (!entry.used()) --unreserved_page_count_;
    entry.base_page = first_page;
    entry.region_page_count = count;
    page_table_[page].word = entry.word;
  }
}

// Fixed addresses that miss the alignment are taken as they are when they begin a page.
bool BaseHeap::SettleAlignment(uint32_t address, uint32_t requested_alignment,
                               uint64_t* alignment) const {
  *alignment = RoundToPages(requested_alignment);
  if (address % *alignment == 0) return true;
  if (address % page_size_ != 0) {
    ZUB_ERROR(Sys,
              "BaseHeap::AllocFixed invalid base alignment: base={:08X} page_size={:08X} "
              "requested_alignment={:08X} heap={:08X}-{:08X}",
              address, page_size_, *alignment, heap_base_, heap_end());
    return false;
  }
  ZUB_WARN(Sys,
           "BaseHeap::AllocFixed clamping alignment from {:08X} to page size {:08X} for "
           "base={:08X}",
           *alignment, page_size_, address);
  *alignment = page_size_;
  return true;
}

bool BaseHeap::AllocFixed(uint32_t address, uint32_t size, uint32_t alignment,
                          uint32_t allocation_type, uint32_t protect) {
  uint64_t unit;
  if (!SettleAlignment(address, alignment, &unit)) return false;
  // With pages of 0x1000 and a requested alignment of 0x10000, 0x1800 bytes at 0x20000 take
  // 0x10000, but at 0x25000, where the unit has shrunk to a page, 0x2000.
  const uint64_t rounded_size = RoundToPages(RoundUp(size, unit));
  return Report(TakeFixed(address, rounded_size, allocation_type, protect));
}

// A plain reserve wants free pages only. A plain commit keeps the regions it finds, if all pages
// are reserved. Reserve and commit together may cover used pages: SetRegion then cuts the range
// out of older regions.
BaseHeap::Outcome BaseHeap::TakeFixed(uint32_t address, uint64_t size, uint32_t allocation_type,
                                      uint32_t protect) {
  const uint32_t first_page = PageOf(address);
  const uint64_t count = size >> page_size_shift_;
  if (address < heap_base_ || first_page + count > PageCount()) {
    return {"BaseHeap::AllocFixed passed out of range address range"};
  }

  std::lock_guard lock(heap_mutex_);
  const std::span pages(&page_table_[first_page], count);
  Outcome outcome;
  if (allocation_type == kMemoryAllocationReserve) {
    if (std::ranges::any_of(pages, [](PageEntry page) { return page.used(); })) {
      return {"BaseHeap::AllocFixed attempting to reserve an already reserved range"};
    }
  } else if (allocation_type == kMemoryAllocationCommit) {
    if (!std::ranges::all_of(pages, [](PageEntry page) { return page.reserved; })) {
      outcome.warning = "BaseHeap::AllocFixed attempting commit on unreserved page";
      // One free page is enough to turn the commit into a reserve and commit of the whole range,
      // which becomes a single new region; the call can still succeed, with the warning.
      allocation_type = kMemoryAllocationReserveCommit;
    }
  }
  if (!AllocateOnHost(first_page, count, allocation_type, protect)) {
    outcome.error = "BaseHeap::AllocFixed failed to alloc range from host";
    return outcome;
  }
  if (allocation_type & kMemoryAllocationReserve) SetRegion(first_page, count);
  for (PageEntry& page : pages) SetProtection(page, allocation_type, protect);
  return outcome;
}

bool BaseHeap::Decommit(uint32_t address, uint32_t size) {
  DecommitPages(address, size);
  return true;
}

// Only the committed bit goes. Reservation, region and protection stay, and the host is not told,
// so the old bytes are still there. Pages past the heap's end are skipped.
void BaseHeap::DecommitPages(uint32_t address, uint32_t size) {
  std::lock_guard lock(heap_mutex_);
  const uint64_t first_page = PageOf(address);
  const uint64_t end = first_page + (RoundToPages(size) >> page_size_shift_);
  for (uint64_t page = first_page; page < std::min<uint64_t>(end, PageCount()); ++page) {
    PageEntry entry = page_table_[page];
    entry.committed = 0;
    page_table_[page].word = entry.word;
  }
}

bool BaseHeap::Release(uint32_t address, uint32_t* out_region_size) {
  return Report(FreeRegion(address, out_region_size));
}

// Frees a whole region, named by an address in its first page; an address further inside is
// refused. The size stored for the caller is that of the region as it stands now, after later
// allocations may have cut it.
BaseHeap::Outcome BaseHeap::FreeRegion(uint32_t address, uint32_t* out_region_size) {
  std::lock_guard lock(heap_mutex_);
  const uint32_t first_page = PageOf(address);
  if (first_page >= PageCount() || !page_table_[first_page].reserved ||
      page_table_[first_page].base_page != first_page) {
    return {"BaseHeap::Release failed because address is not a region start"};
  }
  // Page 0 of a heap that starts at address 0 stays taken, so a release cannot put address 0 back
  // among the free pages.
  if (heap_base_ == 0 && first_page == 0) return {"BaseHeap::Release: Attempt to free 0!"};

  // The host's pages stay committed and keep their bytes.
  const uint32_t count = RegionEnd(first_page) - first_page;
  const uint32_t size = count << page_size_shift_;
  if (out_region_size) *out_region_size = size;
  Outcome outcome;
  if (FLAGS(protect_on_release) && !SetHostAccess(first_page, count, PageAccess::kNone)) {
    outcome.warning = "BaseHeap::Release failed due to host VirtualProtect failure";
  }
  for (uint32_t i = 0; i < count; ++i) page_table_[first_page + i].word = 0;
  unreserved_page_count_ += count;
  return outcome;
}

bool BaseHeap::CheckProtectRange(uint32_t address, uint32_t size) const {
  if (size == 0) {
    ZUB_ERROR(Sys, "BaseHeap::Protect failed due to zero size");
    return false;
  }
  if (PageOf(address) >= PageCount()) {
    ZUB_ERROR(Sys, "BaseHeap::Protect failed due to out-of-bounds base address {:08X}", address);
    return false;
  }
  // In 64 bits, or 0x90001000 plus 0xFFFFF000 would wrap to 0x90000000 and pass. After this check
  // ProtectPages can add in 32 bits.
  if (uint64_t{address} + size - 1 > heap_end()) {
    ZUB_ERROR(Sys, "BaseHeap::Protect failed due to out-of-bounds range ({:08X} bytes from {:08x})",
              size, address);
    return false;
  }
  return true;
}

bool BaseHeap::Protect(uint32_t address, uint32_t size, uint32_t protect,
                       uint32_t* out_old_protect) {
  return CheckProtectRange(address, size) &&
         Report(ProtectPages(address, size, protect, out_old_protect));
}

BaseHeap::Outcome BaseHeap::ProtectPages(uint32_t address, uint32_t size, uint32_t protect,
                                         uint32_t* out_old_protect) {
  std::lock_guard lock(heap_mutex_);
  const uint32_t first_page = PageOf(address);
  // Counted by the last byte: with pages of 0x1000 from address 0, 2 bytes at 0x1FFF touch pages 1
  // and 2, so count is 2.
  const size_t count = PageOf(address + size - 1) - first_page + 1;
  const std::span pages(&page_table_[first_page], count);
  // All pages are checked before the host or the table is changed, so a request refused here
  // leaves no half-protected range.
  for (const PageEntry page : pages) {
    if (page.base_page != pages.front().base_page) {
      return {"BaseHeap::Protect failed due to request spanning regions"};
    }
    if (!page.committed) return {"BaseHeap::Protect failed due to uncommitted page"};
  }
  if (!SetHostAccess(first_page, count, ToPageAccess(protect))) {
    return {"BaseHeap::Protect failed due to host VirtualProtect failure"};
  }
  if (out_old_protect) *out_old_protect = pages.front().current_protect;
  for (PageEntry& page : pages) {
    PageEntry entry = page;
    entry.current_protect = protect;
    page.word = entry.word;
  }
  return {};
}

bool BaseHeap::QueryProtect(uint32_t address, uint32_t* out_protect) {
  *out_protect = 0;
  if (PageOf(address) >= PageCount()) {
    ZUB_ERROR(Sys, "BaseHeap::QueryProtect base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  *out_protect = page_table_[PageOf(address)].current_protect;
  return true;
}

// Describes the region around the address and, in region_size, the run of pages from there on that
// share state, region and current protection. In a region of 16 pages of 0x1000 with pages 4 to 7
// protected differently, page 5 yields a region_size of 0x3000 and an allocation_size of 0x10000.
bool BaseHeap::QueryRegionInfo(uint32_t address, HeapRegionInfo* out_info) {
  const uint32_t page = PageOf(address);
  if (page >= PageCount()) {
    ZUB_ERROR(Sys, "BaseHeap::QueryRegionInfo base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  const PageEntry entry = page_table_[page];
  *out_info = {.base_address = address};
  if (entry.used()) {
    out_info->allocation_base = heap_base_ + (entry.base_page << page_size_shift_);
    out_info->allocation_protect = entry.allocation_protect;
    out_info->allocation_size = entry.region_page_count << page_size_shift_;
    out_info->state = StateOf(entry);
    out_info->protect = entry.current_protect;
  }
  const uint32_t end = entry.used() ? RegionEnd(page) : PageCount();
  uint32_t alike = page + 1;
  while (alike < end && StateOf(page_table_[alike]) == StateOf(entry) &&
         page_table_[alike].base_page == entry.base_page &&
         page_table_[alike].current_protect == entry.current_protect) {
    ++alike;
  }
  out_info->region_size = (alike - page) << page_size_shift_;
  return true;
}

bool BaseHeap::QuerySize(uint32_t address, uint32_t* out_size) {
  return QueryBaseAndSize(&address, out_size);
}

// A free page yields the heap's base and a size of 0 and still returns true, so callers have to
// tell it by the size.
bool BaseHeap::QueryBaseAndSize(uint32_t* in_out_address, uint32_t* out_size) {
  *out_size = 0;
  const uint32_t page = PageOf(*in_out_address);
  if (page >= PageCount()) {
    ZUB_ERROR(Sys, "BaseHeap::QuerySize base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  const PageEntry entry = page_table_[page];
  *in_out_address = heap_base_ + (entry.base_page << page_size_shift_);
  *out_size = entry.region_page_count << page_size_shift_;
  return true;
}

// Gives the weakest access found in the range, last_address included; an uncommitted page makes it
// kNone.
PageAccess BaseHeap::QueryRangeAccess(uint32_t first_address, uint32_t last_address) {
  if (last_address < first_address || first_address < heap_base_ || last_address > heap_end()) {
    return PageAccess::kNone;
  }
  std::lock_guard lock(heap_mutex_);
  PageAccess access = PageAccess::kReadWrite;
  for (uint32_t page = PageOf(first_address); page <= PageOf(last_address); ++page) {
    const PageEntry entry = page_table_[page];
    if (!entry.committed) return PageAccess::kNone;
    access = std::min(access, ToPageAccess(entry.current_protect));
  }
  return access;
}

bool BaseHeap::IsRangeCommitted(uint32_t first_address, uint32_t last_address) {
  if (last_address < first_address || first_address < heap_base_ || last_address > heap_end()) {
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  const std::span pages(&page_table_[PageOf(first_address)],
                        &page_table_[PageOf(last_address)] + 1);
  return std::ranges::all_of(pages, [](PageEntry page) { return page.committed; });
}

// Counts afresh, where unreserved_page_count_ is carried along by SetRegion and FreeRegion.
// Restore calls this with heap_mutex_ held, so the mutex has to let its owner lock it again.
uint32_t BaseHeap::CountUnreservedPages() {
  std::lock_guard lock(heap_mutex_);
  return std::ranges::count_if(page_table_, [](PageEntry page) { return !page.used(); });
}

void BaseHeap::ClearPageTable() {
  std::lock_guard lock(heap_mutex_);
  std::ranges::fill(page_table_, PageEntry{});
  unreserved_page_count_ = PageCount();
}

// Range lines end with the first address after the range, the last line with the last byte.
void BaseHeap::DumpMap() {
  std::vector<PageEntry> pages;
  {
    std::lock_guard lock(heap_mutex_);
    pages = page_table_;
  }
  const auto address_of = [this](size_t page) {
    return static_cast<uint32_t>(heap_base_ + (page << page_size_shift_));
  };

  const std::string rule(66, '-');
  ZUB_ERROR(Sys, "{}", rule);
  ZUB_ERROR(Sys, "Heap: {:08X}-{:08X}", heap_base_, heap_end());
  ZUB_ERROR(Sys, "{}", rule);
  ZUB_ERROR(Sys, "            Heap Base: {:08X}", heap_base_);
  ZUB_ERROR(Sys, "            Heap Size: {0} ({0:08X})", heap_size_);
  ZUB_ERROR(Sys, "            Page Size: {0} ({0:08X})", page_size_);
  ZUB_ERROR(Sys, "           Page Count: {}", pages.size());
  ZUB_ERROR(Sys, "  Host Address Offset: {0} ({0:08X})", host_address_offset_);

  size_t free_start = 0;
  for (size_t page = 0; page < pages.size();) {
    const PageEntry entry = pages[page];
    if (!entry.used()) {
      ++page;
      continue;
    }
    if (free_start < page) {
      ZUB_ERROR(Sys, "  {:08X}-{:08X} {:6d}p {:10d}b unreserved", address_of(free_start),
                address_of(page), page - free_start, (page - free_start) << page_size_shift_);
    }
    // At least one page per step, or an entry with a count of 0 would stall the loop.
    const size_t count = std::max<size_t>(entry.region_page_count, 1);
    ZUB_ERROR(Sys, "  {:08X}-{:08X} {:6d}p {:10d}b {} {}{}", address_of(page),
              address_of(page + count), count, count << page_size_shift_,
              entry.committed  ? "COM"
              : entry.reserved ? "RES"
                               : "   ",
              entry.current_protect & kMemoryProtectRead ? 'R' : ' ',
              entry.current_protect & kMemoryProtectWrite ? 'W' : ' ');
    page += count;
    free_start = page;
  }
  if (free_start < pages.size()) {
    ZUB_ERROR(Sys, "  {:08X}-{:08X} - {} unreserved pages)", address_of(free_start), heap_end(),
              pages.size() - free_start);
  }
}

// A record for each page: its word, then its bytes when it is committed.
bool BaseHeap::Save(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "Heap {:08X}-{:08X}", heap_base_, heap_end());
  std::lock_guard lock(heap_mutex_);
  for (uint32_t page = 0; page < PageCount(); ++page) {
    stream->Write(page_table_[page].word);
    if (!page_table_[page].committed) continue;
    uint8_t* const bytes = HostPage(page);
    PageAccess access;
    // The page may be closed to reads, so it is opened for the copy and gets its former access
    // back. A refusal ends the save with the records so far already written.
    if (!HostProtect(bytes, page_size_, PageAccess::kReadWrite, &access)) return false;
    stream->Write({bytes, page_size_});
    HostProtect(bytes, page_size_, access);
  }
  return stream->ok();
}

// Reads the records in the order in which Save wrote them. The committed bit in the word just read
// tells whether page bytes follow, so the heap needs the same page size and count as the saved
// one.
bool BaseHeap::Restore(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "Heap {:08X}-{:08X}", heap_base_, heap_end());
  std::lock_guard lock(heap_mutex_);
  for (uint32_t page = 0; page < PageCount(); ++page) {
    PageEntry& entry = page_table_[page];
    entry.word = stream->Read<uint64_t>();
    if (!entry.committed) continue;
    uint8_t* const bytes = HostPage(page);
    if (!HostAllocate(bytes, page_size_, AllocationKind::kCommit, PageAccess::kReadWrite)) {
      return false;
    }
    stream->Read({bytes, page_size_});
    SetHostAccess(page, 1, ToPageAccess(entry.current_protect & kMemoryProtectReadWrite));
  }
  // The words were replaced without SetRegion, so the carried count has to be taken anew.
  unreserved_page_count_ = CountUnreservedPages();
  return stream->ok();
}

}  // namespace zub::memory
