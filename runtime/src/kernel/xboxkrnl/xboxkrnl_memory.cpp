// The guest's memory manager: virtual and physical memory, pool blocks, kernel stacks.
//
// Everything works on the heaps of the guest's address space. Guests name protections by words of
// their own, whose execute bits mean nothing here.

#include <algorithm>
#include <bit>
#include <mutex>
#include <utility>
#include <vector>

#include "guest_memory.h"
#include "platform/ranked_mutex.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/image/guest_image.h"
#include "zub/kernel/export_binding.h"
#include "zub/memory/stack_area.h"

namespace zub::kernel::xboxkrnl {
namespace {

using memory::BaseHeap;
using memory::HeapRegionInfo;
using memory::HeapType;
using memory::kStackAreaBegin;
using memory::kStackAreaEnd;

enum GuestProtect : uint32_t {
  kPageNoAccess = 0x01,
  kPageReadOnly = 0x02,
  kPageReadWrite = 0x04,
  kPageAnyExecute = 0xF0,
  // The read and write masks each join the plain bit with its execute twin: 0x22 is 0x02 and 0x20,
  // 0x44 is 0x04 and 0x40.
  kPageReadable = 0x22,
  kPageWritable = 0x44,
};

enum GuestAllocationType : uint32_t {
  kMemCommit = 0x1000,
  kMemReserve = 0x2000,
  kMemDecommit = 0x4000,
  kMemFree = 0x10000,
  kMemReset = 0x80000,
  kMemTopDown = 0x100000,
  kMemNoZero = 0x800000,
  kMemLargePages = 0x20000000,
  kMem16MbPages = 0x80000000,
};

constexpr uint32_t kSmallPage = 4 << 10;
constexpr uint32_t kLargePage = 64 << 10;
constexpr uint32_t kHugePage = 16 << 20;

// Read is tested first, so a word with both kinds of bit becomes read-only. The caching bits 0x200
// and 0x400 move down to 4 and 8: 0x204 becomes read/write with bit 4 set.
uint32_t ToHeapProtect(uint32_t guest_protect) {
  const uint32_t access = guest_protect & kPageReadable   ? memory::kMemoryProtectRead
                          : guest_protect & kPageWritable ? memory::kMemoryProtectReadWrite
                                                          : memory::kMemoryProtectNone;
  return access | (guest_protect >> 7 & 0xC);  // how it is cached
}

// The way back from ToHeapProtect, except that execute bits are lost: 0x40 goes in and 0x04 comes
// out. The low two heap bits index the table, where a write bit without a read bit also gives
// read/write.
uint32_t ToGuestProtect(uint32_t heap_protect) {
  constexpr uint32_t kAccess[] = {kPageNoAccess, kPageReadOnly, kPageReadWrite, kPageReadWrite};
  return kAccess[heap_protect & 3] | (heap_protect & 0xC) << 7;
}

// Keeps just the reserve and commit bits. Page size, direction and clearing are read from the
// guest's word by the callers.
uint32_t ToHeapAllocation(uint32_t guest_type) {
  uint32_t type = 0;
  if (guest_type & kMemReserve) type |= memory::kMemoryAllocationReserve;
  if (guest_type & kMemCommit) type |= memory::kMemoryAllocationCommit;
  return type;
}

// Lets callers refuse an address outside the kind of heap they serve; a missing heap and a wrong
// type both give null.
BaseHeap* HeapOfType(uint32_t address, HeapType type) {
  BaseHeap* heap = GuestMemory().HeapForAddress(address);
  return heap && heap->heap_type() == type ? heap : nullptr;
}

using Range = std::pair<uint32_t, uint32_t>;  // address and size

// Walks the range region by region and collects the parts without the commit bit. It has to run
// before the allocation, which would mark them committed. If a query fails, the parts found so far
// are returned.
std::vector<Range> FindUncommitted(BaseHeap& heap, uint32_t address, uint32_t size) {
  std::vector<Range> ranges;
  // Kept in 64 bits because a range may end at 4 GB: 0xFFFF0000 plus 0x10000 would wrap to 0 and
  // end the loop at once.
  const uint64_t end = uint64_t{address} + size;
  for (uint64_t place = address; place < end;) {
    HeapRegionInfo region;
    if (!heap.QueryRegionInfo(static_cast<uint32_t>(place), &region)) break;
    const uint32_t length =
        static_cast<uint32_t>(std::min<uint64_t>(region.region_size, end - place));
    if (!(region.state & memory::kMemoryAllocationCommit)) {
      ranges.emplace_back(static_cast<uint32_t>(place), length);
    }
    place += length;
  }
  return ranges;
}

void ClearRanges(BaseHeap& heap, const std::vector<Range>& ranges, uint32_t protect) {
  constexpr uint32_t kReadWrite = memory::kMemoryProtectReadWrite;
  const bool is_writable = (protect & kReadWrite) == kReadWrite;
  for (const auto& [address, size] : ranges) {
    // Pages that the guest may not write are opened for the clearing and then given the protection
    // it asked for.
    if (!is_writable) heap.Protect(address, size, kReadWrite);
    GuestMemory().ZeroGuest(address, size);
    if (!is_writable) heap.Protect(address, size, protect);
  }
}

}  // namespace

// With a base address it reserves or commits there, otherwise the heap picks the place. The
// rounded address and size go back through the same two pointers, and are written on success
// alone. Pages that become committed are cleared unless the guest declines; pages committed
// earlier keep their contents.
X_STATUS NtAllocateVirtualMemory_entry(MappedPtr<be_u32> base_address,
                                       MappedPtr<be_s32> region_size, uint32_t type,
                                       uint32_t protect, uint32_t debug_memory) {
  const uint32_t base = base_address ? base_address->value() : 0;
  const int32_t requested_size = region_size ? region_size->value() : 0;
  ZUB_NOISY(Krnl,
            "[NtAllocateVirtualMemory] base={:#x} size={:#x} type={:#x} protect={:#x} debug={}",
            base, static_cast<uint32_t>(requested_size), type, protect, debug_memory);
  if (debug_memory) {
    ZUB_WARN(Krnl, "attmpted allocation to devkit memory area (debug_memory={})", debug_memory);
  }
  if (!base_address || !region_size || !requested_size ||
      !(type & (kMemCommit | kMemReserve | kMemReset)) || (type & kMemReset && type != kMemReset)) {
    return X_STATUS_INVALID_PARAMETER;
  }
  if (protect & kPageAnyExecute) ZUB_WARN(Krnl, "Game setting EXECUTE bit on allocation");

  // The large-page flag counts only when no base is given. An address already belongs to a heap,
  // whose own page size then applies.
  uint32_t page_size = type & kMemLargePages ? kLargePage : kSmallPage;
  if (base) {
    const BaseHeap* heap = HeapOfType(base, HeapType::kVirtual);
    if (!heap) return X_STATUS_INVALID_PARAMETER;
    page_size = heap->page_size();
  }
  // A base below one page is treated like none, and the heap chooses the address.
  const bool is_fixed = base >= page_size;
  // Some callers pass the size negated.
  const uint32_t magnitude = requested_size < 0 ? -static_cast<uint32_t>(requested_size)
                                                : static_cast<uint32_t>(requested_size);
  // Without a fixed base the size grows to whole 64 KB units even on small pages: 0x1001 becomes
  // 0x10000. At a fixed base in a heap of 4 KB pages it becomes 0x2000.
  const uint32_t size = RoundUp(magnitude, is_fixed ? page_size : kLargePage);

  uint32_t address = is_fixed ? base & ~(page_size - 1) : 0;
  const uint32_t heap_type = ToHeapAllocation(type);
  const uint32_t heap_protect = ToHeapProtect(protect);
  // Two threads may commit the same pages: the second goes on, and writes to them, once the first
  // has cleared them.
  static platform::RankedMutex<std::mutex> commit_mutex{41, "the guest's commitments'"};
  std::unique_lock lock(commit_mutex);
  std::vector<Range> fresh;
  BaseHeap* heap;
  if (type & kMemReset) {
    // The pages keep their contents, which the guest no longer needs.
    ZUB_ERROR(Krnl, "X_MEM_RESET not implemented");
    heap = nullptr;
  } else if (is_fixed) {
    heap = GuestMemory().HeapForAddress(address);
    if (!heap) return X_STATUS_INVALID_PARAMETER;
    // The page size came from the heap of the address as given, so the heap of the rounded address
    // has to agree with it.
    if (heap->page_size() != page_size) return X_STATUS_ACCESS_DENIED;
    // Taken before AllocFixed changes the state of the pages. If three pages are requested and the
    // first is committed already, the list holds the other two, and the data in the first
    // survives.
    fresh = FindUncommitted(*heap, address, size);
    // A refusal is turned into address 0, which the check after the branches reports as lack of
    // memory.
    if (!heap->AllocFixed(address, size, page_size, heap_type, heap_protect)) address = 0;
  } else {
    heap = GuestMemory().HeapForAllocation(false, page_size);
    heap->Alloc(size, page_size, heap_type, heap_protect, type & kMemTopDown, &address);
    fresh = {{address, size}};
  }
  if (!address) return X_STATUS_NO_MEMORY;

  // Memory that is merely reserved is not cleared here; that happens when a later call commits it,
  // since FindUncommitted still lists it then.
  if (type & kMemCommit && !(type & kMemNoZero)) ClearRanges(*heap, fresh, heap_protect);
  lock.unlock();  // the guest's words may lie on a watched page
  *base_address = address;
  *region_size = static_cast<int32_t>(size);
  ZUB_NOISY(Krnl, "[NtAllocateVirtualMemory] -> 0x0 addr={:#x} size={:#x}", address, size);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtAllocateVirtualMemory);

X_STATUS NtProtectVirtualMemory_entry(MappedPtr<be_u32> base_address, MappedPtr<be_u32> region_size,
                                      uint32_t protect, MappedPtr<be_u32> old_protect) {
  if (!base_address || !region_size || *region_size == 0) return X_STATUS_INVALID_PARAMETER;
  if (protect & kPageAnyExecute) {
    ZUB_WARN(Krnl, "Game setting EXECUTE bit on protect");
    // Execute bits are refused here, whereas NtAllocateVirtualMemory just logs them and goes on.
    return X_STATUS_INVALID_PAGE_PROTECTION;
  }
  BaseHeap* heap = HeapOfType(*base_address, HeapType::kVirtual);
  if (!heap) return X_STATUS_INVALID_PARAMETER;
  // Base and size are rounded separately, the base down and the size up, and the guest gets both
  // rounded values back.
  const uint32_t address = *base_address & ~(heap->page_size() - 1);
  const uint32_t size = RoundUp(*region_size, heap->page_size());
  uint32_t old;
  if (!heap->Protect(address, size, ToHeapProtect(protect), &old)) return X_STATUS_ACCESS_DENIED;
  *base_address = address;
  *region_size = size;
  // In the guest's words: it hands the value back to restore the protection.
  if (old_protect) *old_protect = ToGuestProtect(old);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtProtectVirtualMemory);

// Decommitting gives up the pages named by base and size, while releasing takes the allocation at
// base and reports its size. Only the exact decommit word selects the former; other types release.
X_STATUS NtFreeVirtualMemory_entry(MappedPtr<be_u32> base_address, MappedPtr<be_u32> region_size,
                                   uint32_t type, uint32_t debug_memory) {
  const uint32_t base = base_address ? base_address->value() : 0;
  uint32_t size = region_size ? region_size->value() : 0;
  ZUB_NOISY(Krnl, "[NtFreeVirtualMemory] base={:#x} size={:#x} type={:#x} debug={}", base, size,
            type, debug_memory);
  if (!base) return X_STATUS_MEMORY_NOT_ALLOCATED;
  BaseHeap* heap = HeapOfType(base, HeapType::kVirtual);
  if (!heap) return X_STATUS_INVALID_PARAMETER;
  if (type == kMemDecommit) {
    // A size of 0 counts as one byte and so becomes one page.
    size = RoundUp(std::max(size, 1u), heap->page_size());
    if (!heap->Decommit(base, size)) return X_STATUS_UNSUCCESSFUL;
  } else if (!heap->Release(base, &size)) {
    return X_STATUS_UNSUCCESSFUL;
  }
  *base_address = base;
  if (region_size) *region_size = size;
  ZUB_NOISY(Krnl, "[NtFreeVirtualMemory] -> 0x0");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtFreeVirtualMemory);

// Laid out as the guest reads it, seven big-endian words. NtQueryVirtualMemory fills it directly
// in guest memory, so order and size must stay as they are.
struct GuestMemoryInformation {
  be_u32 base_address;
  be_u32 allocation_base;
  be_u32 allocation_protect;
  be_u32 region_size;
  be_u32 state;
  be_u32 protect;
  be_u32 type;
};
static_assert(sizeof(GuestMemoryInformation) == 28);

X_STATUS NtQueryVirtualMemory_entry(uint32_t address, MappedPtr<GuestMemoryInformation> information,
                                    uint32_t selector) {
  constexpr uint32_t kLastSelector = 2;
  constexpr uint32_t kPrivateMemory = 0x20000;
  BaseHeap* heap = GuestMemory().HeapForAddress(address);
  HeapRegionInfo region;
  // The heap is tested before the query uses it, and region is read further on only because a
  // failed query has returned.
  if (!information || selector > kLastSelector || !heap ||
      !heap->QueryRegionInfo(address, &region)) {
    return X_STATUS_INVALID_PARAMETER;
  }
  information->base_address = region.base_address;
  information->allocation_base = region.allocation_base;
  information->allocation_protect = ToGuestProtect(region.allocation_protect);
  information->region_size = region.region_size;
  // Commit is tested first, because a region can carry the reserve bit as well and must then be
  // reported as committed.
  information->state = region.state & memory::kMemoryAllocationCommit    ? kMemCommit
                       : region.state & memory::kMemoryAllocationReserve ? kMemReserve
                                                                         : kMemFree;
  information->protect = ToGuestProtect(region.protect);
  information->type = kPrivateMemory;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtQueryVirtualMemory);

// The bounds are physical addresses, but the search runs over the heap's guest addresses and the
// result is one of those. The protection word also picks the page size: 0x20000004 asks for
// read/write memory on 64 KB pages.
uint32_t MmAllocatePhysicalMemoryEx_entry(uint32_t flags, uint32_t size, uint32_t protect,
                                          uint32_t lowest, uint32_t highest, uint32_t alignment) {
  ZUB_NOISY(Krnl,
            "[MmAllocatePhysicalMemoryEx] flags={:#x} size={:#x} protect={:#x} min={:#x} max={:#x} "
            "align={:#x}",
            flags, size, protect, lowest, highest, alignment);
  // One of the plain access bits is required; an execute-read word such as 0x20 fails although
  // ToHeapProtect would accept it.
  if (!(protect & (kPageReadOnly | kPageReadWrite))) {
    ZUB_ERROR(Krnl, "MmAllocatePhysicalMemoryEx: bad protection bits");
    return 0;
  }
  // When both page-size flags are set, 64 KB wins.
  const uint32_t page_size = protect & kMemLargePages  ? kLargePage
                             : protect & kMem16MbPages ? kHugePage
                                                       : kSmallPage;
  BaseHeap* heap = GuestMemory().HeapForAllocation(true, page_size);
  // Sizes beyond the console's memory must not wrap to small ones.
  if (size > heap->heap_size() || alignment > heap->heap_size()) return 0;

  const uint32_t physical_base = GuestMemory().PhysicalAddressOf(heap->heap_base());
  // Moves a physical bound into the heap's address range and clamps it. A bound below the heap
  // gives its first byte, and 0xFFFFFFFF, which MmAllocatePhysicalMemory passes as its highest,
  // gives its last.
  const auto to_heap = [&](uint32_t physical) {
    const uint32_t offset = physical < physical_base ? 0 : physical - physical_base;
    return heap->heap_base() + std::min(offset, heap->heap_size() - 1);
  };
  // Zero size or alignment becomes one page. The check against the heap's size has to come before
  // this rounding.
  size = RoundUp(std::max(size, 1u), page_size);
  alignment = RoundUp(std::max(alignment, 1u), page_size);
  uint32_t address;
  if (!heap->AllocRange(to_heap(lowest), to_heap(highest), size, alignment,
                        memory::kMemoryAllocationReserveCommit, ToHeapProtect(protect), true,
                        &address)) {
    return 0;
  }
  ZUB_NOISY(Krnl, "[MmAllocatePhysicalMemoryEx] -> addr={:#x}", address);
  return address;
}
ZUB_EXPORT(MmAllocatePhysicalMemoryEx);

uint32_t MmAllocatePhysicalMemory_entry(uint32_t flags, uint32_t size, uint32_t protect) {
  return MmAllocatePhysicalMemoryEx_entry(flags, size, protect, 0, 0xFFFFFFFF, 0);
}
ZUB_EXPORT(MmAllocatePhysicalMemory);

void MmFreePhysicalMemory_entry(uint32_t type, uint32_t address) {
  ZUB_NOISY(Krnl, "[MmFreePhysicalMemory] type={:#x} addr={:#x}", type, address);
  if (BaseHeap* heap = GuestMemory().HeapForAddress(address)) heap->Release(address);
}
ZUB_EXPORT(MmFreePhysicalMemory);

uint32_t MmQueryAddressProtect_entry(uint32_t address) {
  BaseHeap* heap = GuestMemory().HeapForAddress(address);
  uint32_t protect;
  // A protection of zero is answered with 0, not with kPageNoAccess, which ToGuestProtect would
  // make of it. An address without a heap gives 0 too.
  return heap && heap->QueryProtect(address, &protect) && protect ? ToGuestProtect(protect) : 0;
}
ZUB_EXPORT(MmQueryAddressProtect);

void MmSetAddressProtect_entry(uint32_t address, uint32_t size, uint32_t protect) {
  // The access bits 0x01, 0x02, 0x04, 0x20 and 0x40, of which exactly one must be set. 0x204
  // passes because caching bits lie outside the mask; 0x06 names two kinds of access and is
  // ignored.
  constexpr uint32_t kSelectors = 0x67;
  if (!std::has_single_bit(protect & kSelectors)) return;
  BaseHeap* heap = GuestMemory().HeapForAddress(address);
  // Pages of the image heap keep their protection, and the guest is not told.
  if (heap && heap->heap_type() != HeapType::kImage) {
    heap->Protect(address, size, ToHeapProtect(protect));
  }
}
ZUB_EXPORT(MmSetAddressProtect);

uint32_t MmQueryAllocationSize_entry(uint32_t address) {
  BaseHeap* heap = GuestMemory().HeapForAddress(address);
  uint32_t size;
  return heap && heap->QuerySize(address, &size) ? size : 0;
}
ZUB_EXPORT(MmQueryAllocationSize);

uint32_t MmGetPhysicalAddress_entry(uint32_t address) {
  uint32_t physical = GuestMemory().PhysicalAddressOf(address);
  // All ones marks an address without a physical counterpart; the guest is given 0 for it.
  if (physical == 0xFFFFFFFF) physical = 0;
  ZUB_NOISY(Krnl, "[MmGetPhysicalAddress] -> addr={:#x} -> {:#x}", address, physical);
  return physical;
}
ZUB_EXPORT(MmGetPhysicalAddress);

// The mapping is the identity: the guest uses the physical address as it stands.
uint32_t MmMapIoSpace_entry(uint32_t, uint32_t physical_address) { return physical_address; }
ZUB_EXPORT(MmMapIoSpace);

// Small blocks carry a header. A page-aligned address therefore belongs to a large one.
struct PoolHeader {
  uint8_t unused_00[2];
  uint8_t type;  // kType
  uint8_t unused_03;
  be_u32 tag;

  static constexpr uint8_t kType = 0xAA;
};
static_assert(sizeof(PoolHeader) == 8);

// Small blocks start on a 64-byte boundary and the guest gets the address 8 bytes on, which
// therefore cannot be page-aligned. Larger ones start on a page and have no header. ExFreePool
// depends on this difference.
uint32_t ExAllocatePoolTypeWithTag_entry(uint32_t size, uint32_t tag) {
  constexpr uint32_t kLargestSmallBlock = 4056;
  if (size > kLargestSmallBlock) return GuestMemory().AllocKernelMemory(size, kSmallPage);
  const uint32_t block = GuestMemory().AllocKernelMemory(size + sizeof(PoolHeader), 64);
  if (!block) return 0;
  auto* header = GuestMemory().TranslateVirtual<PoolHeader>(block);
  *header = {.type = PoolHeader::kType};
  // Set after the assignment of the whole header, which zeroes the fields it does not name, the
  // tag among them.
  header->tag = tag;
  return block + sizeof(PoolHeader);
}
ZUB_EXPORT(ExAllocatePoolTypeWithTag);

uint32_t ExAllocatePoolWithTag_entry(uint32_t size, uint32_t tag) {
  return ExAllocatePoolTypeWithTag_entry(size, tag);
}
ZUB_EXPORT(ExAllocatePoolWithTag);

uint32_t ExAllocatePool_entry(uint32_t size) {
  constexpr uint32_t kNone = 0x656E6F4E;
  return ExAllocatePoolTypeWithTag_entry(size, kNone);
}
ZUB_EXPORT(ExAllocatePool);

void ExFreePool_entry(uint32_t address) {
  // An address ending in 0x048 lies inside a page, so the block began at 0x040. One ending in
  // 0x000 is itself the start of a large block.
  const bool has_header = address % kSmallPage;
  GuestMemory().FreeKernelMemory(has_header ? address - sizeof(PoolHeader) : address);
}
ZUB_EXPORT(ExFreePool);

// Gives the page's number within its heap, with bit 30 set when pages are smaller than 64 KB. An
// address 0x30000 into the heap gives 3 on 64 KB pages and 0x40000030 on 4 KB pages. The final
// mask keeps 20 bits of number and that flag.
uint32_t KeGetImagePageTableEntry_entry(uint32_t address) {
  constexpr uint32_t kSmallPages = 1 << 30;
  const BaseHeap* heap = HeapOfType(address, HeapType::kImage);
  if (!heap) return 0;
  const uint32_t page = (address - heap->heap_base()) / heap->page_size();
  return (page | (heap->page_size() < kLargePage ? kSmallPages : 0)) & 0x400FFFFF;
}
ZUB_EXPORT(KeGetImagePageTableEntry);

// Returns the high end, where the stack begins.
uint32_t MmCreateKernelStack_entry(uint32_t size) {
  // Checked before the size is rounded up, so the rounding cannot wrap to a small value.
  if (size > kStackAreaEnd - kStackAreaBegin) return 0;
  // Tests bits 12 to 15: a stack of 0x4000 bytes is placed on a 4 KB boundary, one of 0x10000 on a
  // 64 KB boundary.
  const uint32_t alignment = size & 0xF000 ? kSmallPage : kLargePage;
  uint32_t address;
  if (!GuestMemory()
           .HeapForAddress(kStackAreaBegin)
           ->AllocRange(kStackAreaBegin, kStackAreaEnd, RoundUp(size, kSmallPage), alignment,
                        memory::kMemoryAllocationReserveCommit, memory::kMemoryProtectReadWrite,
                        false, &address)) {
    return 0;
  }
  return address + size;
}
ZUB_EXPORT(MmCreateKernelStack);

// Expects the low end of the stack, where the allocation starts, and not the high end that
// MmCreateKernelStack returned.
X_STATUS MmDeleteKernelStack_entry(uint32_t, uint32_t stack_limit) {
  return GuestMemory().HeapForAddress(kStackAreaBegin)->Release(stack_limit)
             ? X_STATUS_SUCCESS
             : X_STATUS_UNSUCCESSFUL;
}
ZUB_EXPORT(MmDeleteKernelStack);

uint32_t MmIsAddressValid_entry(uint32_t address) {
  // One accessible byte is enough, and read-only access counts as valid.
  return GuestMemory().AccessOfRange(address, 1) != memory::PageAccess::kNone;
}
ZUB_EXPORT(MmIsAddressValid);

constexpr uint32_t kEncryptedStart = 0x8C000000;
constexpr uint32_t kEncryptedEnd = 0x8FFFFFFF;

// Hands out image-heap style addresses from a fixed window, in whole 64 KB units: a request for 1
// byte takes 0x10000.
X_STATUS NtAllocateEncryptedMemory_entry(uint32_t, uint32_t size, MappedPtr<be_u32> out_address) {
  constexpr uint32_t kLargest = 16 << 20;
  if (size == 0 || size > kLargest) return X_STATUS_INVALID_PARAMETER;
  BaseHeap* heap = GuestMemory().HeapForAddress(kEncryptedStart);
  uint32_t address;
  if (!heap || !heap->AllocRange(kEncryptedStart, kEncryptedEnd, RoundUp(size, kLargePage),
                                 kLargePage, memory::kMemoryAllocationCommit,
                                 memory::kMemoryProtectReadWrite, false, &address)) {
    return X_STATUS_UNSUCCESSFUL;
  }
  ZUB_NOISY(Krnl, "[NtAllocateEncryptedMemory] -> addr={:#x}", address);
  if (out_address) *out_address = address;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtAllocateEncryptedMemory);

// Takes the address that the allocation gave, or the number of its page in the image heap.
X_STATUS NtFreeEncryptedMemory_entry(uint32_t, MappedPtr<be_u32> place) {
  const BaseHeap* heap = GuestMemory().HeapForAddress(0x80000000);
  if (!place || !heap) return X_STATUS_INVALID_PARAMETER;
  // Values below the heap's base are taken as page numbers. If the heap starts at 0x80000000 with
  // 64 KB pages, 0xC00 means 0x8C000000.
  const uint32_t address =
      *place >= heap->heap_base() ? place->value() : *place * heap->page_size() + heap->heap_base();
  if (!HeapOfType(address, HeapType::kImage)) return X_STATUS_INVALID_PARAMETER;
  GuestMemory().FreeKernelMemory(address);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtFreeEncryptedMemory);

}  // namespace zub::kernel::xboxkrnl
