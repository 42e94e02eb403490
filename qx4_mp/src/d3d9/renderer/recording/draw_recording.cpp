#include "recording/draw_recording.h"

namespace qx4::d3d9 {

std::span<Vector> ConstantArena::Allocate(size_t count) {
  if (!open_pages_ || fill_ + count > kPageSize) {
    if (open_pages_ == pages_.size()) pages_.push_back(std::make_unique_for_overwrite<Page>());
    ++open_pages_;
    fill_ = 0;
  }
  fill_ += count;
  return std::span(*pages_[open_pages_ - 1]).subspan(fill_ - count, count);
}

void ConstantArena::Reset() { open_pages_ = 0; }

void DrawRecording::Reset() {
  DropExecuted();
  dropped_snapshots = 0;
  snapshots.reserve(kSnapshotLimit);
  records.reserve(kRecordLimit);
  constant_deltas.clear();
  constant_pool.clear();
}

void DrawRecording::DropExecuted() {
  dropped_snapshots += snapshots.size();
  snapshots.clear();
  records.clear();
  arena.Reset();
}

uint32_t DrawRecording::RecordConstantDelta(const GuestDevice& device,
                                            const PerStage<uint64_t>& dirty_masks) {
  if (dirty_masks[kVertexStage] || dirty_masks[kPixelStage] || constant_deltas.empty()) {
    const uint32_t start = constant_pool.size();
    for (const Stage stage : kStages) {
      ForEachDirtyGroup(dirty_masks[stage], [&](uint32_t first) {
        const GuestVector* const group = &device.constants[stage][first];
        constant_pool.insert(constant_pool.end(), group, group + kConstantsPerDirtyBit);
      });
    }
    constant_deltas.push_back({dirty_masks, start, uint32_t(constant_pool.size() - start)});
  }
  return constant_deltas.size() - 1;
}

size_t DrawRecording::used_bytes() const {
  return std::span(snapshots).size_bytes() + std::span(constant_deltas).size_bytes() +
         std::span(constant_pool).size_bytes() + arena.used_bytes();
}

}  // namespace qx4::d3d9
