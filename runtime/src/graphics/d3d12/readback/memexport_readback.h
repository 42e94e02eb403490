// Gives the CPU what shaders have exported to memory.
#pragma once

#include <cstdint>
#include <span>

#include "readback/readback_cache.h"

namespace zub::graphics::d3d12 {

class MemexportReadback {
 public:
  using Ranges = std::span<const draw_util::MemExportRange>;

  explicit MemexportReadback(D3D12CommandProcessor& processor)
      : processor_(processor), cache_(processor) {}

  void OnFrameBegin() { cache_.PruneReadbackCache(); }

  // After the draw that writes the ranges. `may_lag`: by a draw, where that saves waiting.
  void ReadBack(Ranges ranges, bool may_lag);

 private:
  // Waits for the GPU.
  void MemexportReadbackFull(Ranges ranges, uint32_t total);
  // Delivers an earlier draw's bytes when they are there, and else waits.
  void MemexportReadbackFast(Ranges ranges, uint32_t total);

  bool RequestReadbackBuffer(uint32_t size);
  void Copy(Ranges ranges, const ReadbackBuffer& buffer);
  void Deliver(Ranges ranges, const ReadbackBuffer& buffer) const;

  D3D12CommandProcessor& processor_;
  ReadbackBuffer buffer_;  // of the full path
  ReadbackCache cache_;
};

}  // namespace zub::graphics::d3d12
