/*
 * Copies the memory that a draw may export to into readback buffers, and hands the bytes to the
 * guest once the GPU has run the copies. MakeRoom picks the destination, and BeginDraw and EndDraw
 * record the two copies there. A draw that may lag uses a slot of the cache and gives the guest an
 * earlier draw's bytes meanwhile. Other draws are appended to one shared buffer and stay owed
 * until Settle or TrySettle delivers them.
 */
#include "readback/memexport_readback.h"

#include <algorithm>

#include "diagnostics/hitch_log.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/shared_memory.h"

namespace zub::graphics::d3d12 {

void MemexportReadback::SettleBesideGuestWrites() {
  const bool are_undisturbed =
      std::ranges::all_of(owed_, [this](const draw_util::MemExportRange& owed) {
        return processor_.shared_memory().IsOnlyWrittenByGpu(owed.base * 4, owed.size);
      });
  if (!are_undisturbed) Settle();
}

// Keeps only a view of the ranges, so the caller's array has to live until EndDraw. When this
// leaves destination_ null, the draw runs without being read back.
void MemexportReadback::MakeRoom(Ranges ranges, bool may_lag) {
  ranges_ = ranges;
  destination_ = nullptr;
  slot_ = nullptr;
  uint64_t total = 0;
  for (const auto& range : ranges) total += range.size;
  if (total == 0 || total > UINT32_MAX) return;
  if (may_lag) MakeRoomToLag(LowHalf(total));
  // Without a mapped slot, the draw falls back to the shared buffer and is owed like one that may
  // not lag.
  if (destination_) return;

  // Each range needs room for two copies. With 16 MiB of buffer and 15 MiB owed, a draw of 1 MiB
  // needs 2 MiB, so the owed bytes are settled first. The buffer may be replaced only when nothing
  // in it is owed any more.
  if (2 * total > buffer_.size - owed_size_) {
    Settle();
    if (!owed_.empty() || !RequestReadbackBuffer(2 * total)) return;
  }
  destination_ = &buffer_;
}

// Makes room for a draw whose bytes may come late, and delivers an earlier draw's when they are
// there.
void MemexportReadback::MakeRoomToLag(uint32_t total) {
  const Qx4HitchScope stage("D3D12.MemexportReadback.FastPath", processor_.frame_current(), total);
  ReadbackCache::Entry& entry = cache_.Use(ranges_.front().base, total);
  // The ranges are compared, since draws with other ones can have the same first range and the same
  // total.
  const ReadbackCache::Slot* earlier = cache_.FindNewestFilled(entry, ranges_);
  // Has to come before the new copies: if an earlier submission of this same frame filled the
  // slot, it is also the one written next.
  if (earlier) Deliver(ranges_, earlier->buffer);
  has_earlier_ = earlier != nullptr;

  ReadbackCache::Slot& slot = entry.written();
  if (!slot.buffer.data) {
    slot.buffer = ReadbackBuffer::Create(processor_.provider(), 2 * ReadbackAllocationSize(total));
  }
  if (!slot.buffer.data) return;
  slot_ = &slot;
  destination_ = &slot.buffer;
}

void MemexportReadback::BeginDraw() {
  if (destination_) Record(Copy::kBefore);
}

void MemexportReadback::EndDraw() {
  if (!destination_) return;
  // Recorded before owed_size_ grows, since that is where both copies of this draw start.
  Record(Copy::kAfter);
  if (!slot_) {
    owed_.insert(owed_.end(), ranges_.begin(), ranges_.end());
    for (const auto& range : ranges_) owed_size_ += 2 * range.size;
    last_submission_ = processor_.submission_current();
    return;
  }
  slot_->submission = processor_.submission_current();
  slot_->ranges.assign(ranges_.begin(), ranges_.end());
  // With nothing earlier to give, the first draw waits for its own bytes.
  if (!has_earlier_ && processor_.AwaitAllSubmissions()) Deliver(ranges_, slot_->buffer);
}

// Covers only the shared buffer. Draws that lag in a cache slot are not reported.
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
  // Copies in the submission that is still open would not reach the GPU, and asking again would
  // not help.
  if (last_submission_ == processor_.submission_current()) processor_.EndSubmission(false);
  processor_.CheckSubmissionFence(0);
  if (last_submission_ > processor_.submission_completed()) return false;
  // Goes through the draws in the order they were recorded, so where ranges overlap the later draw
  // is delivered last.
  Deliver(owed_, buffer_);
  owed_.clear();
  owed_size_ = 0;
  return true;
}

bool MemexportReadback::RequestReadbackBuffer(uint64_t size) {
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

// Two ranges of 256 and 64 bytes, starting at 0, have their copies from before at 0 and 512 and
// those from after at 256 and 576. Deliver walks the same layout, so the two have to change
// together.
void MemexportReadback::Record(Copy copy) {
  uint64_t offset = slot_ ? 0 : owed_size_;
  for (const auto& [base, size] : ranges_) {
    processor_.shared_memory().CopyTo(destination_->resource.Get(),
                                      offset + (copy == Copy::kAfter ? size : 0), {base * 4, size});
    offset += 2 * size;
  }
}

void MemexportReadback::Deliver(Ranges ranges, const ReadbackBuffer& buffer) const {
  const uint8_t* before = buffer.data;
  for (const auto& [base, size] : ranges) {
    processor_.shared_memory().DeliverToGuest(base * 4, before + size, size, before);
    before += 2 * size;
  }
}

}  // namespace zub::graphics::d3d12
