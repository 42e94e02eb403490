/*
 * Serves the guest's heap calls from segments of guest memory, each managed by an O1Heap of its
 * own. A request tries the segments in order and adds a new one when none has room. Every block
 * carries a header with the requested size, and guest addresses are turned into header pointers
 * and back at the segment. One mutex guards everything: the public methods take it, and those
 * named Locked expect it to be held. Init must come before the first allocation, because it
 * supplies the memory that segments are cut from.
 */
#include <algorithm>
#include <cstring>

#include "crt/o1_heap.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/kernel/crt_heap.h"
#include "zub/kernel/export_binding.h"
#include "zub/memory/memory.h"

ZUB_FLAG_BOOL(zubcrt_heap_enable, false, "crt",
              "Enable o1heap-backed CRT heap for RtlAllocateHeap/Free/Size/ReAlloc");
ZUB_FLAG_UINT32(zubcrt_heap_size_mb, 256, "crt", "Heap size in megabytes")
    .range(1, 2048)
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::kernel::crt {
namespace {

constexpr uint32_t kMinimumSegmentSize = 0x400000;
constexpr uint32_t kMinimumGrowth = 0x4000000;
constexpr uint32_t kZeroMemory = 0x00000008;  // flag of the guest's allocations
// Size answers this for an address that is not a block. It cannot be mistaken for a small size,
// and 0 would not occur either, as empty requests are raised to 1 byte.
constexpr uint32_t kNoBlock = 0xFFFFFFFF;

// Stands before the guest's data, in host byte order.
struct BlockHeader {
  uint64_t requested_size;
  uint64_t unused;
};
// The O1Heap hands out blocks at multiples of 16 bytes, and a 16-byte header keeps the guest's
// data aligned in the same way.
static_assert(sizeof(BlockHeader) == 16);

uint64_t Megabytes(uint64_t bytes) { return bytes >> 20; }

}  // namespace

// The O1Heap writes its first header while it is constructed, so the pages must be committed by
// then. Its own header and the BlockHeader take 16 bytes each: in a segment at 0x40000000 the
// first block's data begins at 0x40000020.
struct ZubHeap::HeapSegment {
  HeapSegment(uint8_t* membase, uint32_t base, uint32_t size)
      : heap(membase + base, size), membase(membase), base(base), end(base + size) {}

  // Plain arithmetic without a look at the memory, so it may be applied to any address before
  // IsAllocated judges the result.
  BlockHeader* HeaderOf(uint32_t address) const {
    return reinterpret_cast<BlockHeader*>(membase + address) - 1;
  }
  uint32_t AddressBehind(const void* header) const {
    return static_cast<uint32_t>(static_cast<const uint8_t*>(header) - membase +
                                 sizeof(BlockHeader));
  }

  O1Heap heap;
  uint8_t* membase;
  uint32_t base;
  uint32_t end;
};

ZubHeap::ZubHeap() = default;
ZubHeap::~ZubHeap() = default;

bool ZubHeap::Init(uint32_t size, memory::Memory* memory) {
  std::lock_guard lock(mutex_);
  memory_ = memory;
  if (!memory) {
    ZUB_ERROR(Krnl, "zubcrt_heap: memory is null");
    return false;
  }
  if (!memory->virtual_membase()) {
    ZUB_ERROR(Krnl, "zubcrt_heap: virtual_membase is null");
    return false;
  }
  segment_size_ = RoundUp(std::max(size, kMinimumSegmentSize), O1Heap::kGranule);
  segments_.clear();
  if (!AllocateSegmentLocked(segment_size_)) return false;
  ZUB_INFO(Krnl, "zubcrt_heap: initialized with {} segment(s), capacity={}MB", segments_.size(),
           Megabytes(GetStatsLocked().capacity));
  return true;
}

bool ZubHeap::AllocateSegmentLocked(uint64_t size) {
  if (!memory_) {
    ZUB_ERROR(Krnl, "zubcrt_heap: kernel memory is null during segment allocation");
    return false;
  }
  // Counted in 64 bits, so that a request near 4 GB does not wrap; the comparison with heap_size
  // comes before the size is narrowed to 32 bits.
  size = RoundUp(std::max<uint64_t>(size, kMinimumSegmentSize), O1Heap::kGranule);
  memory::BaseHeap* const pages = memory_->HeapForAllocation(false, 0x1000);
  uint32_t base = 0;
  if (size > pages->heap_size() ||
      !pages->Alloc(static_cast<uint32_t>(size), 16,
                    memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                    memory::kMemoryProtectReadWrite, true, &base)) {
    ZUB_ERROR(Krnl, "zubcrt_heap: virtual heap allocation of {} bytes failed", size);
    return false;
  }
  // The new segment must go to the back, where AllocLocked looks for it after growing.
  const HeapSegment& segment =
      segments_.emplace_back(memory_->virtual_membase(), base, static_cast<uint32_t>(size));
  ZUB_INFO(Krnl, "zubcrt_heap: added segment guest=0x{:08X}-0x{:08X} size={}MB", segment.base,
           segment.end, Megabytes(size));
  return true;
}

uint32_t ZubHeap::AllocFrom(HeapSegment& segment, uint32_t size, bool zero) {
  // The sum is made in 64 bits, since a guest size close to 0xFFFFFFFF would wrap when the header
  // is added.
  void* const block = segment.heap.Allocate(uint64_t{size} + sizeof(BlockHeader));
  if (!block) return 0;
  *static_cast<BlockHeader*>(block) = {size, 0};
  const uint32_t address = segment.AddressBehind(block);
  if (zero) std::memset(segment.membase + address, 0, size);
  return address;
}

uint32_t ZubHeap::AllocLocked(uint32_t size, bool zero) {
  // An empty request still gets an address of its own, because 0 means failure to the caller.
  size = std::max(size, 1u);
  for (HeapSegment& segment : segments_) {
    if (const uint32_t address = AllocFrom(segment, size, zero)) return address;
  }
  // Room for the block, its header and the heap's own.
  const uint64_t needed_size =
      RoundUp(uint64_t{size} + sizeof(BlockHeader) + O1Heap::kGranule, O1Heap::kGranule);
  // With 256 MB segments, a request of 0x12C00000 bytes (300 MB) needs 0x12C00020 and gets a
  // segment of just that size, which it fills completely. Smaller requests get a full-sized
  // segment, so that growth stays rare.
  const bool grown =
      AllocateSegmentLocked(std::max<uint64_t>({segment_size_, kMinimumGrowth, needed_size}));
  if (grown) {
    if (const uint32_t address = AllocFrom(segments_.back(), size, zero)) return address;
  }
  const HeapStats stats = GetStatsLocked();
  const auto capacity = Megabytes(stats.capacity);
  const auto allocated = Megabytes(stats.allocated);
  const auto free = Megabytes(stats.capacity - stats.allocated);
  if (grown) {
    ZUB_WARN(Krnl,
             "zubcrt_RtlAllocateHeap: allocation still failed after growth for {} bytes "
             "(segments={}, capacity={}MB, allocated={}MB, free={}MB, oom_count={})",
             size, segments_.size(), capacity, allocated, free, stats.oom_count);
  } else {
    // Walks through every block of every segment, which is slow, and so is done only once growth
    // has failed.
    const bool invariants_ok = std::ranges::all_of(
        segments_, [](const HeapSegment& segment) { return segment.heap.InvariantsHold(); });
    ZUB_WARN(Krnl,
             "zubcrt_RtlAllocateHeap: o1heapAllocate({}) failed (segments={}, capacity={}MB, "
             "allocated={}MB, free={}MB, oom_count={}, invariants_ok={})",
             size, segments_.size(), capacity, allocated, free, stats.oom_count, invariants_ok);
  }
  return 0;
}

uint32_t ZubHeap::Alloc(uint32_t size, bool zero) {
  std::lock_guard lock(mutex_);
  return AllocLocked(size, zero);
}

ZubHeap::HeapSegment* ZubHeap::SegmentOfLocked(uint32_t address) {
  const auto segment = std::ranges::find_if(segments_, [address](const HeapSegment& candidate) {
    return candidate.base <= address && address < candidate.end;
  });
  return segment == segments_.end() ? nullptr : &*segment;
}

ZubHeap::HeapSegment* ZubHeap::SegmentOfBlockLocked(uint32_t address) {
  HeapSegment* const segment = SegmentOfLocked(address);
  // The marks are set only where an allocated block begins, so pointers into the middle of a block
  // and blocks already freed are turned down. For an address at the segment's very base the header
  // would lie before the heap, and IsAllocated refuses that too.
  return segment && segment->heap.IsAllocated(segment->HeaderOf(address)) ? segment : nullptr;
}

void ZubHeap::Free(uint32_t address) {
  if (!address) return;
  std::lock_guard lock(mutex_);
  HeapSegment* const segment = SegmentOfBlockLocked(address);
  if (!segment) {
    ZUB_WARN(Krnl, "zubcrt_RtlFreeHeap: skipping OOB ptr 0x{:08X}", address);
    return;
  }
  segment->heap.Free(segment->HeaderOf(address));
}

uint32_t ZubHeap::Size(uint32_t address) {
  std::lock_guard lock(mutex_);
  const HeapSegment* const segment = SegmentOfBlockLocked(address);
  return segment ? static_cast<uint32_t>(segment->HeaderOf(address)->requested_size) : kNoBlock;
}

uint32_t ZubHeap::Realloc(uint32_t address, uint32_t size, bool zero) {
  std::lock_guard lock(mutex_);
  if (!address) return AllocLocked(size, zero);
  // Size 0 shrinks the block to 1 byte; it does not free it.
  size = std::max(size, 1u);
  HeapSegment* const segment = SegmentOfBlockLocked(address);
  if (!segment) {
    ZUB_WARN(Krnl, "zubcrt_RtlReAllocateHeap: OOB ptr 0x{:08X}, treating as new alloc({})", address,
             size);
    return AllocLocked(size, zero);
  }

  BlockHeader* const old_header = segment->HeaderOf(address);
  // Read before the block is resized, because the header is overwritten with the new size while
  // the clearing below still needs the old one.
  const uint32_t old_size = static_cast<uint32_t>(old_header->requested_size);
  uint32_t new_address = 0;
  if (void* const block =
          segment->heap.Reallocate(old_header, uint64_t{size} + sizeof(BlockHeader))) {
    static_cast<BlockHeader*>(block)->requested_size = size;
    new_address = segment->AddressBehind(block);
  } else {
    // The block's own segment is full, so another one has to take it. This may add a segment while
    // `segment` is in use, so segments_ must keep its elements in place as it grows. Zeroing is
    // left to the end, as the old data is copied over the start anyway.
    new_address = AllocLocked(size, false);
    if (!new_address) {
      ZUB_WARN(Krnl, "zubcrt_RtlReAllocateHeap: o1heapReallocate({}) failed", size);
      // The old block is untouched and still belongs to the guest.
      return 0;
    }
    // All segments share one membase, so the old segment's can also reach an address in another.
    std::memcpy(segment->membase + new_address, old_header + 1, std::min(size, old_size));
    segment->heap.Free(old_header);
  }
  if (zero && size > old_size) {
    // Growing from 20 to 50 bytes clears the 30 bytes from offset 20 on.
    std::memset(segment->membase + new_address + old_size, 0, size - old_size);
  }
  return new_address;
}

bool ZubHeap::Contains(uint32_t address) {
  std::lock_guard lock(mutex_);
  // True for any address within a segment, whether or not a block is allocated there.
  return SegmentOfLocked(address) != nullptr;
}

HeapStats ZubHeap::GetStats() {
  std::lock_guard lock(mutex_);
  return GetStatsLocked();
}

HeapStats ZubHeap::GetStatsLocked() const {
  HeapStats sum{};
  for (const HeapSegment& segment : segments_) {
    const O1Heap::Diagnostics diagnostics = segment.heap.GetDiagnostics();
    sum.capacity += diagnostics.capacity;
    sum.allocated += diagnostics.allocated;
    // The segments may have peaked at different times, so the sum is an upper bound of the true
    // peak.
    sum.peak_allocated += diagnostics.peak_allocated;
    sum.peak_request_size = std::max(sum.peak_request_size, diagnostics.peak_request_size);
    // Counts refusals by single segments: one guest request that finds three segments full adds
    // three.
    sum.oom_count += diagnostics.oom_count;
  }
  return sum;
}

ZubHeap& GetGuestCrtHeap() {
  static ZubHeap heap;
  return heap;
}

bool InitGuestCrtHeap(uint32_t size_mb, memory::Memory* memory) {
  // The product has 32 bits: 2048, the flag's upper limit, gives 0x80000000, while 4096 would wrap
  // to 0.
  return GetGuestCrtHeap().Init(size_mb * 0x100000, memory);
}

uint32_t CrtHeapAlloc(uint32_t, uint32_t flags, uint32_t size) {
  return GetGuestCrtHeap().Alloc(size, flags & kZeroMemory);
}

uint32_t CrtHeapFree(uint32_t, uint32_t, uint32_t address) {
  GetGuestCrtHeap().Free(address);
  // Reports success even when Free skipped the address.
  return 1;
}

uint32_t CrtHeapSize(uint32_t, uint32_t, uint32_t address) {
  return GetGuestCrtHeap().Size(address);
}

uint32_t CrtHeapReAlloc(uint32_t, uint32_t flags, uint32_t address, uint32_t size) {
  // Only the zeroing flag is looked at; the block may move whatever the other bits say.
  return GetGuestCrtHeap().Realloc(address, size, flags & kZeroMemory);
}

}  // namespace zub::kernel::crt

void zubcrt_RtlAllocateHeap(PPCContext& context, uint8_t* base) {
  zub::kernel::ExportTrampoline<&zub::kernel::crt::CrtHeapAlloc>(context, base);
}

void zubcrt_RtlFreeHeap(PPCContext& context, uint8_t* base) {
  zub::kernel::ExportTrampoline<&zub::kernel::crt::CrtHeapFree>(context, base);
}

void zubcrt_RtlSizeHeap(PPCContext& context, uint8_t* base) {
  zub::kernel::ExportTrampoline<&zub::kernel::crt::CrtHeapSize>(context, base);
}

void zubcrt_RtlReAllocateHeap(PPCContext& context, uint8_t* base) {
  zub::kernel::ExportTrampoline<&zub::kernel::crt::CrtHeapReAlloc>(context, base);
}
