// The heap of the guest's run-time library, served by the host.
//
// A recompiled image can ask for it: the guest's RtlAllocateHeap and its kin are then bound to the
// functions below. Blocks come from segments of guest memory that are only ever added.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <list>
#include <mutex>

#include "zub/core/flags.h"
#include "zub/guest/ppc_context.h"

ZUB_DECLARE_UINT32(zubcrt_heap_size_mb);

namespace zub::memory {
class Memory;
}

namespace zub::kernel::crt {

class O1Heap;

struct HeapStats {
  uint64_t capacity;
  uint64_t allocated;
  uint64_t peak_allocated;
  uint64_t peak_request_size;
  uint64_t oom_count;
};

class ZubHeap {
 public:
  ZubHeap();
  ~ZubHeap();

  bool Init(uint32_t size, memory::Memory* memory);

  // Guest addresses; 0 on failure.
  uint32_t Alloc(uint32_t size, bool zero);
  uint32_t Realloc(uint32_t address, uint32_t size, bool zero);
  void Free(uint32_t address);
  uint32_t Size(uint32_t address);  // 0xFFFFFFFF for what is no block

  bool Contains(uint32_t address);
  HeapStats GetStats();

 private:
  struct HeapSegment;

  bool AllocateSegmentLocked(uint64_t size);
  uint32_t AllocLocked(uint32_t size, bool zero);
  uint32_t AllocFrom(HeapSegment& segment, uint32_t size, bool zero);
  HeapSegment* SegmentOfLocked(uint32_t address);
  HeapSegment* SegmentOfBlockLocked(uint32_t address);
  HeapStats GetStatsLocked() const;

  std::mutex mutex_;
  std::list<HeapSegment> segments_;
  uint32_t segment_size_ = 0;
  memory::Memory* memory_ = nullptr;
};

ZubHeap& GetGuestCrtHeap();
bool InitGuestCrtHeap(uint32_t size_mb, memory::Memory* memory);

// The guest's functions for the host. Its heap handle is of no meaning: there is one heap.
uint32_t CrtHeapAlloc(uint32_t heap, uint32_t flags, uint32_t size);
uint32_t CrtHeapFree(uint32_t heap, uint32_t flags, uint32_t address);
uint32_t CrtHeapSize(uint32_t heap, uint32_t flags, uint32_t address);
uint32_t CrtHeapReAlloc(uint32_t heap, uint32_t flags, uint32_t address, uint32_t size);

}  // namespace zub::kernel::crt

// The same for the function table.
extern "C" {
void zubcrt_RtlAllocateHeap(PPCContext& context, uint8_t* base);
void zubcrt_RtlFreeHeap(PPCContext& context, uint8_t* base);
void zubcrt_RtlSizeHeap(PPCContext& context, uint8_t* base);
void zubcrt_RtlReAllocateHeap(PPCContext& context, uint8_t* base);
}
