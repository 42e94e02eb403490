/*
 * Keeps a bitmap with one bit per 4 KB page of the shared memory buffer. Mark sets the bits of a
 * range, HasAny looks for a set one, and the watch callback clears bits when something other than
 * the GPU changes the memory. The constructor registers the callback after the bitmap is built and
 * the destructor removes it before the bitmap goes.
 */
#include "scaled_resolve_pages.h"

#include "zub/core/bits.h"
#include "zub/core/global_mutex.h"
#include "zub/graphics/pipeline/texture/flags.h"

namespace zub::graphics {
namespace {

constexpr uint32_t kPageSize = 4 << 10;
constexpr uint32_t kBlockSize = 128 << 10;
constexpr uint32_t kGroupSize = 64 * kBlockSize;

// Pages touched in part are included: 0x1800 to 0x2001 gives first page 1 and count 2.
PageRange PagesBetween(uint64_t start, uint64_t end) {
  const auto first = static_cast<uint32_t>(start / kPageSize);
  return {first, static_cast<uint32_t>(RoundUp(end, kPageSize) / kPageSize) - first};
}

}  // namespace

ScaledResolvePages::ScaledResolvePages(SharedMemory& shared_memory)
    : shared_memory_(shared_memory),
      pages_(SharedMemory::kBufferSize / kPageSize),
      watch_(shared_memory.AddGlobalWatch(ScaledResolveGlobalWatchCallback, this)) {}

ScaledResolvePages::~ScaledResolvePages() { shared_memory_.RemoveGlobalWatch(watch_); }

void ScaledResolvePages::Mark(SharedMemory::ByteRange range) {
  const GlobalLock lock = AcquireGlobalMutex();
  pages_.Assign(PagesBetween(range.start, range.start + range.length), true);
}

bool ScaledResolvePages::HasAny(SharedMemory::ByteRange range) const {
  const GlobalLock lock = AcquireGlobalMutex();
  return !pages_.AllAre(PagesBetween(range.start, range.start + range.length), false);
}

// The caller passes the global lock it holds, so none is taken here.
void ScaledResolvePages::ScaledResolveGlobalWatchCallback(GlobalLock&, void* context,
                                                          uint32_t first, uint32_t last,
                                                          bool invalidated_by_gpu) {
  if (invalidated_by_gpu) return;  // the resolve itself has written the pages
  PageBitmap& pages = static_cast<ScaledResolvePages*>(context)->pages_;
  const uint32_t end = last + 1;
  pages.Assign(PagesBetween(first, end), false);
  if (FLAGS(pre_mask_resolve_l2_block)) return;
  // Without that flag, blocks that were not written lose their marks too, to the ends of their
  // groups.
  pages.Assign(PagesBetween(RoundDown(first, kGroupSize), RoundDown(first, kBlockSize)), false);
  // A write to 0x830000 through 0x83FFFF clears 0x840000 to 0x1000000 here, and 0x800000 to
  // 0x820000 in the line above.
  pages.Assign(PagesBetween(RoundUp(end, kBlockSize), RoundUp(end, kGroupSize)), false);
}

}  // namespace zub::graphics
