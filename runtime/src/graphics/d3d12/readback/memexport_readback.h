// Gives the CPU what shaders have exported to memory.
//
// A draw tells which streams it may write, but not what it writes of them. So they are copied
// before it and after it: where the guest has written meanwhile, only what differs comes from the
// draw.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "readback/readback_cache.h"

namespace zub::graphics::d3d12 {

class MemexportReadback {
 public:
  using Ranges = std::span<const draw_util::MemExportRange>;

  explicit MemexportReadback(D3D12CommandProcessor& processor)
      : processor_(processor), cache_(processor) {}

  void OnFrameBegin() { cache_.PruneReadbackCache(); }

  // Before a draw begins to be recorded. Where the guest has written beside exports that it is
  // still owed, their page would reach the GPU without them.
  void SettleBesideGuestWrites();
  // Before a draw that writes the ranges begins to be recorded, and around its command. `may_lag`:
  // by a draw, where that saves waiting. Without, they arrive when they are settled.
  void MakeRoom(Ranges ranges, bool may_lag);
  void BeginDraw();
  void EndDraw();

  // Whether exported bytes in the range are still to be delivered.
  bool AreOwedIn(SharedMemory::ByteRange range) const;
  // Delivers all bytes, after waiting for the GPU.
  void Settle();
  // Delivers all bytes if the GPU is done with them. False while it is not.
  bool TrySettle();

 private:
  // Each range is copied twice, before the draw and after it. The copies lie side by side.
  enum class Copy { kBefore, kAfter };

  void MakeRoomToLag(uint32_t total);
  bool RequestReadbackBuffer(uint64_t size);
  void Record(Copy copy);
  void Deliver(Ranges ranges, const ReadbackBuffer& buffer) const;

  D3D12CommandProcessor& processor_;

  // What the draw that is being recorded exports to.
  Ranges ranges_;
  const ReadbackBuffer* destination_ = nullptr;  // null: it is not read back
  ReadbackCache::Slot* slot_ = nullptr;          // when it may lag
  bool has_earlier_ = false;                     // which the guest has been given

  // The bytes of draws that may not lag.
  ReadbackBuffer buffer_;
  std::vector<draw_util::MemExportRange> owed_;  // in the buffer, one after the other
  uint64_t owed_size_ = 0;
  uint64_t last_submission_ = 0;  // that copies them

  ReadbackCache cache_;
};

}  // namespace zub::graphics::d3d12
