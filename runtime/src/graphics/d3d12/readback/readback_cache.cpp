/*
 * Makes mapped readback buffers and keeps them in entries, one for each place and length. An
 * entry's slots are used in turn, one a frame, so the GPU can fill one while the CPU reads
 * another. Callers store the submission that fills a slot, and the search for a finished copy
 * relies on it.
 */
#include "readback/readback_cache.h"

#include <algorithm>
#include <utility>

#include "zub/core/bits.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr size_t kMaxEntries = 256;
constexpr uint64_t kMaxUnusedFrames = 60;

}  // namespace

ReadbackBuffer ReadbackBuffer::Create(const ui::d3d12::D3D12Provider& provider, uint64_t size) {
  ReadbackBuffer buffer{util::CreateReadbackBuffer(provider, size)};
  if (buffer.resource) buffer.data = util::MapForReading(buffer.resource.Get());
  if (buffer.data) buffer.size = size;
  return buffer;
}

// For example, 300 KiB becomes 512 KiB, 1.5 MiB becomes 2 MiB and 5 MiB becomes 16 MiB.
uint64_t ReadbackAllocationSize(uint32_t length) {
  constexpr uint32_t kMiB = 1 << 20;
  return RoundUp(length, length < kMiB ? kMiB / 4 : length < 4 * kMiB ? kMiB : 16 * kMiB);
}

ReadbackCache::Entry& ReadbackCache::Use(uint32_t place, uint32_t length) {
  Entry& entry = entries_[uint64_t{place} << 32 | length];
  const uint64_t frame = processor_.frame_current();
  // Only the first use in a frame moves on. Later ones in that frame get the same slot and
  // overwrite it.
  if (std::exchange(entry.last_frame, frame) != frame) {
    entry.current = (entry.current + 1) % entry.slots.size();
  }
  return entry;
}

const ReadbackCache::Slot* ReadbackCache::FindNewestFilled(
    const Entry& entry, std::span<const draw_util::MemExportRange> ranges) {
  processor_.CheckSubmissionFence(0);
  const Slot* newest = nullptr;
  for (const Slot& slot : entry.slots) {
    // Starting from 0 leaves out slots that were never filled. Without ranges, only slots that
    // store none match.
    if (slot.submission > (newest ? newest->submission : 0) &&
        slot.submission <= processor_.submission_completed() &&
        std::ranges::equal(slot.ranges, ranges)) {
      newest = &slot;
    }
  }
  return newest;
}

void ReadbackCache::PruneReadbackCache() {
  for (auto entry = entries_.begin(); entry != entries_.end();) {
    const bool is_unused = entry->second.last_frame + kMaxUnusedFrames < processor_.frame_current();
    entry = is_unused ? Erase(entry) : std::next(entry);
  }
  while (entries_.size() > kMaxEntries) {
    Erase(std::ranges::min_element(entries_, {},
                                   [](auto& entry) { return entry.second.last_frame; }));
  }
}

ReadbackCache::Entries::iterator ReadbackCache::Erase(Entries::iterator entry) {
  for (const Slot& slot : entry->second.slots) {
    // The GPU may still be copying into the buffer, so it has to outlive the entry.
    processor_.ReleaseAfterCurrentSubmission(slot.buffer.resource.Get());
  }
  return entries_.erase(entry);
}

}  // namespace zub::graphics::d3d12
