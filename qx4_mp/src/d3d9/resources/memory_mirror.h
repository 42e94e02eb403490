// A copy of the guest's physical memory, from which textures are decoded.
//
// A page is copied when it is first read, and stays as it was while the guest rewrites it: the
// write is only noted, and the next frame begins by forgetting the pages that were written.
//
// Each piece of unwatched memory between watched pages takes two of the host's mappings, and a
// process has few. So a write ends the watches of its whole block, but for the pages that somebody
// has read; and when there are too many pieces, for these too. Only the resolves' destinations,
// which are few, stay watched in any case: who misses a write to one never learns of it.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "d3d9/guest_memory.h"
#include "zub/core/page_bitmap.h"

namespace qx4::d3d9 {

inline constexpr uint32_t kPageSize = 4096;
inline constexpr uint32_t kPageCount = kPhysicalMemorySize / kPageSize;

// A range of physical memory, in bytes.
struct GuestRange {
  uint32_t address = 0;
  uint32_t length = 0;

  uint64_t end() const { return uint64_t{address} + length; }
  bool Overlaps(GuestRange other) const {
    return length && other.length && address < other.end() && other.address < end();
  }
  // The pages that the range touches, as far as they exist.
  zub::PageRange pages() const;
};

struct PendingWrite : GuestRange {
  zub::PageRange unwatched;  // no longer watched, and perhaps written since
};

// The writes of one frame.
struct GuestWrites {
  bool MayTouch(GuestRange range) const { return !pages.AllAre(range.pages(), false); }
  bool HasWriteSince(uint64_t count_before, GuestRange range) const;

  std::vector<PendingWrite> list;  // in the order in which they arrived
  uint64_t count_before = 0;       // of all writes, when the list began
  zub::PageBitmap pages{kPageCount};
};

class MemoryMirror {
 public:
  MemoryMirror();
  ~MemoryMirror();
  MemoryMirror(const MemoryMirror&) = delete;

  // Guest memory as the mirror has it, and as it is. Both calls watch the range from then on, and
  // answer nothing when it passes the end of memory.
  std::span<const uint8_t> MirrorRead(uint32_t address, uint64_t length);
  std::span<const uint8_t> LiveRead(uint32_t address, uint64_t length);
  // For the destination of a resolve, when the guest asks for it: another thread may read
  // meanwhile. Returns how many writes have been noted before.
  uint64_t WatchResolve(GuestRange range);
  // Whether the guest has written there since `count_before`, in writes that are not drained yet.
  bool HasPendingWrite(uint64_t count_before, GuestRange range);

  // Once a frame. The result is good until the next call.
  const GuestWrites& DrainWrites();
  // Called once a frame, until it has gone through all of memory: watches the next part and copies
  // what is in use.
  void Prefill();

  // After the host has written there itself: no write of the guest's, but news to all others that
  // keep copies.
  void ReportHostWrite(GuestRange range);
  void Forget(GuestRange range) { Forget(range.pages()); }
  void ClearPageBits() { Forget(GuestRange{0, kPhysicalMemorySize}); }

  // Up to 255.
  uint32_t WritesToPage(uint32_t page) const { return page < kPageCount ? page_writes_[page] : 0; }
  size_t CountPendingWrites();
  uint32_t CountMirroredPages() const;

 private:
  static std::pair<uint32_t, uint32_t> OnPhysicalWrite(void* mirror, uint32_t address,
                                                       uint32_t length, bool exact);
  zub::PageRange PagesToUnwatch(zub::PageRange written) const;
  void Snapshot(zub::PageRange pages);
  void ArmWriteWatch(zub::PageRange pages);
  void Forget(zub::PageRange pages);

  zub::memory::Memory& memory_;
  uint8_t* const mirror_;  // null when the host has no room for it
  zub::PageBitmap mirror_valid_{kPageCount};
  zub::PageBitmap watch_armed_{kPageCount};
  zub::PageBitmap read_{kPageCount};  // since they were last written
  zub::PageBitmap resolved_{kPageCount};
  std::atomic<uint32_t> unwatched_pieces_ = 0;  // as it was when writes were last drained
  std::vector<uint8_t> page_writes_ = std::vector<uint8_t>(kPageCount);
  uint32_t prefill_next_ = 0;
  GuestWrites drained_;

  // The mutex is taken by whichever thread writes to a watched page, under GlobalMutex.
  std::mutex pending_mutex_;
  std::vector<PendingWrite> pending_writes_;
  uint64_t drained_count_ = 0;
  zub::memory::PhysicalWriteCallback* const write_callback_;
};

}  // namespace qx4::d3d9
