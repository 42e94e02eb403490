// The guest pages whose newest contents a resolve has written at the drawing resolution.
//
// A page is one of them until the CPU writes to it. Changed and read under GlobalMutex.
#pragma once

#include <cstdint>

#include "zub/core/page_bitmap.h"
#include "zub/graphics/shared_memory.h"

namespace zub::graphics {

class ScaledResolvePages {
 public:
  explicit ScaledResolvePages(SharedMemory& shared_memory);
  ~ScaledResolvePages();

  // Both take ranges that are not empty and lie in physical memory.
  void Mark(SharedMemory::ByteRange range);
  bool HasAny(SharedMemory::ByteRange range) const;

 private:
  static void ScaledResolveGlobalWatchCallback(GlobalLock& lock, void* context, uint32_t first,
                                               uint32_t last, bool invalidated_by_gpu);

  SharedMemory& shared_memory_;
  PageBitmap pages_;
  SharedMemory::GlobalWatchHandle watch_;
};

}  // namespace zub::graphics
