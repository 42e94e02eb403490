/*
 * Manages the memory of a recording, which is emptied and refilled without giving back what it has
 * allocated.
 */
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

std::span<Vector> ConstantArena::Allocate(size_t count) {
  // A request never spans two pages: with 0x3F00 filled, 0x200 more open the next page. The count
  // must not exceed kPageSize.
  if (!open_pages_ || fill_ + count > kPageSize) {
    if (open_pages_ == pages_.size()) pages_.push_back(std::make_unique_for_overwrite<Page>());
    ++open_pages_;
    fill_ = 0;
  }
  fill_ += count;
  return std::span(*pages_[open_pages_ - 1]).subspan(fill_ - count, count);
}

// The old fill_ does no harm, since the next Allocate opens a page and zeroes it.
void ConstantArena::Reset() { open_pages_ = 0; }

void DrawRecording::Reset() {
  DropExecuted();
  // Must follow DropExecuted, which adds to this count.
  dropped_snapshots = 0;
  snapshots.reserve(kSnapshotLimit);
  records.reserve(kRecordLimit);
}

void DrawRecording::DropExecuted() {
  dropped_snapshots += snapshots.size();
  snapshots.clear();
  records.clear();
  for (ConstantArena& arena : arenas) arena.Reset();
  user_arrays.Reset();
}

size_t DrawRecording::used_bytes() const {
  return std::span(snapshots).size_bytes() + arenas[kVertexStage].used_bytes() +
         arenas[kPixelStage].used_bytes() + user_arrays.used_bytes();
}

}  // namespace qx4::d3d9
