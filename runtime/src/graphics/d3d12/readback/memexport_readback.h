// Gives the CPU what shaders have exported to memory.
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

  // After the draw that writes the ranges. `may_lag`: by a draw, where that saves waiting. Without,
  // they arrive when they are settled.
  void ReadBack(Ranges ranges, bool may_lag);

  // Whether something there is still to be delivered.
  bool AreOwedIn(SharedMemory::ByteRange range) const;
  // Waits for the GPU.
  void Settle();
  // False while the GPU is not done.
  bool TrySettle();

 private:
  void MemexportReadbackFull(Ranges ranges, uint32_t total);
  // Delivers an earlier draw's bytes when they are there, and else waits.
  void MemexportReadbackFast(Ranges ranges, uint32_t total);

  bool RequestReadbackBuffer(uint32_t size);
  void Copy(Ranges ranges, const ReadbackBuffer& buffer, uint64_t offset);
  void Deliver(Ranges ranges, const ReadbackBuffer& buffer) const;

  D3D12CommandProcessor& processor_;

  // The full path's.
  ReadbackBuffer buffer_;
  std::vector<draw_util::MemExportRange> owed_;  // in the buffer, one after the other
  uint64_t owed_size_ = 0;
  uint64_t last_submission_ = 0;  // that copies them

  ReadbackCache cache_;
};

}  // namespace zub::graphics::d3d12
