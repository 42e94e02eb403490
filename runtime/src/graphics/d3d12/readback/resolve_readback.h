// Gives the CPU what resolves have written. A scaled resolve is first brought back to the guest's
// size.
#pragma once

#include <cstdint>

#include "command_processor/compute_pass.h"
#include "readback/readback_cache.h"
#include "zub/graphics/command_processor.h"

namespace zub::graphics::d3d12 {

class FrameProbes;

class ResolveReadback {
 public:
  using Mode = CommandProcessor::ReadbackResolveMode;

  ResolveReadback(D3D12CommandProcessor& processor, FrameProbes& probes);

  void OnFrameBegin() { cache_.PruneReadbackCache(); }

  // Called after the resolve that has written the range.
  void ReadBack(Mode mode, uint32_t address, uint32_t length);

 private:
  bool EnsureBuffer(ReadbackBuffer& buffer, uint32_t length) const;
  bool EnsureDownscaleBuffer(uint32_t length);
  bool CopyDownscaled(uint32_t address, uint32_t length, ID3D12Resource* destination);
  void Deliver(uint32_t address, uint32_t length, const ReadbackBuffer& buffer);

  D3D12CommandProcessor& processor_;
  FrameProbes& probes_;
  ReadbackCache cache_;

  ComputePass downscale_;  // may have no pipeline
  platform::ComPtr<ID3D12Resource> downscale_buffer_;
  uint64_t downscale_buffer_size_ = 0;
};

}  // namespace zub::graphics::d3d12
