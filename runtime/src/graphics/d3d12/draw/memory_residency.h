// Has the guest memory that a draw reads and writes uploaded, and tells what it has written.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "zub/graphics/draw_util.h"

namespace zub::graphics::d3d12 {

class D3D12SharedMemory;
struct Draw;

class MemoryResidency {
 public:
  MemoryResidency(const RegisterFile& regs, D3D12SharedMemory& shared_memory)
      : regs_(regs), shared_memory_(shared_memory) {}

  // A vertex buffer is looked at once, until its constant is written or it is forgotten.
  void ForgetVertexBuffers() { vertex_buffers_in_sync_ = {}; }
  void ForgetVertexBuffers(uint32_t first_constant, uint32_t last_constant);

  // These two answer null, or why the draw has to be dropped.
  const char* RequestVertexBuffers(const Draw& draw);
  const char* RequestMemexportRanges(const Draw& draw);

  // The ranges that the draw may export to. None when they cannot be told: then all of memory
  // counts as written.
  std::span<const draw_util::MemExportRange> FindMemexportRanges(const Draw& draw);
  void MarkMemexportRangesWritten();

 private:
  const char* RequestVertexBuffer(uint32_t constant);

  const RegisterFile& regs_;
  D3D12SharedMemory& shared_memory_;
  std::array<uint32_t, xenos::kVertexFetchConstantCount / 32> vertex_buffers_in_sync_{};
  std::vector<draw_util::MemExportRange> memexport_ranges_;
};

}  // namespace zub::graphics::d3d12
