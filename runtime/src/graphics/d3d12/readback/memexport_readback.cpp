#include "readback/memexport_readback.h"

#include <algorithm>

#include "diagnostics/hitch_log.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/shared_memory.h"

namespace zub::graphics::d3d12 {

void MemexportReadback::ReadBack(Ranges ranges, bool may_lag) {
  uint64_t total = 0;
  for (const auto& range : ranges) total += range.size;
  if (total == 0 || total > UINT32_MAX) return;
  if (may_lag) {
    MemexportReadbackFast(ranges, LowHalf(total));
  } else {
    MemexportReadbackFull(ranges, LowHalf(total));
  }
}

void MemexportReadback::MemexportReadbackFull(Ranges ranges, uint32_t total) {
  if (total > buffer_.size - owed_size_) {
    Settle();
    if (!RequestReadbackBuffer(total) || !processor_.BeginSubmission(true)) return;
  }
  Copy(ranges, buffer_, owed_size_);
  owed_.insert(owed_.end(), ranges.begin(), ranges.end());
  owed_size_ += total;
  last_submission_ = processor_.submission_current();
}

bool MemexportReadback::AreOwedIn(SharedMemory::ByteRange range) const {
  return std::ranges::any_of(owed_, [&](const draw_util::MemExportRange& owed) {
    return Overlap(range, {owed.base * 4, owed.size});
  });
}

void MemexportReadback::Settle() {
  if (owed_.empty()) return;
  const Qx4HitchScope stage("D3D12.MemexportReadback.FullPath", processor_.frame_current(),
                            owed_size_);
  processor_.CheckSubmissionFence(last_submission_);
  TrySettle();
}

bool MemexportReadback::TrySettle() {
  if (owed_.empty()) return true;
  if (last_submission_ == processor_.submission_current()) processor_.EndSubmission(false);
  processor_.CheckSubmissionFence(0);
  if (last_submission_ > processor_.submission_completed()) return false;
  Deliver(owed_, buffer_);
  owed_.clear();
  owed_size_ = 0;
  return true;
}

void MemexportReadback::MemexportReadbackFast(Ranges ranges, uint32_t total) {
  const Qx4HitchScope stage("D3D12.MemexportReadback.FastPath", processor_.frame_current(), total);
  ReadbackCache::Entry& entry = cache_.Use(ranges.front().base, total);
  // Draws with other ranges can have the same first one and the same total.
  const ReadbackCache::Slot* earlier = cache_.FindNewestFilled(entry, ranges);
  if (earlier) Deliver(ranges, earlier->buffer);

  ReadbackCache::Slot& slot = entry.written();
  if (!slot.buffer.data) {
    slot.buffer = ReadbackBuffer::Create(processor_.provider(), ReadbackAllocationSize(total));
  }
  if (!slot.buffer.data) return MemexportReadbackFull(ranges, total);
  Copy(ranges, slot.buffer, 0);
  slot.submission = processor_.submission_current();
  slot.ranges.assign(ranges.begin(), ranges.end());
  if (!earlier && processor_.AwaitAllSubmissions()) Deliver(ranges, slot.buffer);
}

bool MemexportReadback::RequestReadbackBuffer(uint32_t size) {
  if (size <= buffer_.size) return true;
  const uint64_t rounded = RoundUp(size, 16 << 20);
  ReadbackBuffer buffer = ReadbackBuffer::Create(processor_.provider(), rounded);
  if (!buffer.data) {
    ZUB_ERROR(Gpu, "Failed to create a {} MB readback buffer", rounded >> 20);
    return false;
  }
  buffer_ = std::move(buffer);
  return true;
}

void MemexportReadback::Copy(Ranges ranges, const ReadbackBuffer& buffer, uint64_t offset) {
  for (const auto& [base, size] : ranges) {
    processor_.shared_memory().CopyTo(buffer.resource.Get(), offset, {base * 4, size});
    offset += size;
  }
}

void MemexportReadback::Deliver(Ranges ranges, const ReadbackBuffer& buffer) const {
  const uint8_t* data = buffer.data;
  for (const auto& [base, size] : ranges) {
    processor_.shared_memory().DeliverToGuest(base * 4, data, size);
    data += size;
  }
}

}  // namespace zub::graphics::d3d12
