/*
 * Gets the guest memory that a draw touches into the shared buffer and reports what the draw
 * exports. Vertex buffers are uploaded on first use and remembered with one bit per fetch constant
 * until that bit is cleared. For exports, FindMemexportRanges has to run first: it fills the list
 * that both the request and the later marking read, and an empty list stands for the whole buffer.
 */
#include "draw/memory_residency.h"

#include <bit>

#include "diagnostics/hitch_log.h"
#include "draw/draw.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/flags.h"

namespace zub::graphics::d3d12 {

// Both ends are included, and last_constant has to stay below kVertexFetchConstantCount. Constant
// 37, for example, is bit 5 of word 1.
void MemoryResidency::ForgetVertexBuffers(uint32_t first_constant, uint32_t last_constant) {
  for (uint32_t i = first_constant; i <= last_constant; ++i) {
    vertex_buffers_in_sync_[i / 32] &= ~(1u << i % 32);
  }
}

const char* MemoryResidency::RequestVertexBuffers(const Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.VertexResidency", draw.frame, draw.index);
  const auto& used = draw.vertex_shader->constant_register_map().vertex_fetch_bitmap;
  for (uint32_t word = 0; word < used.size(); ++word) {
    // The mask is worked out anew on each pass. With 0b1010 used and 0b0010 in sync, 0b1000 is
    // missing: bit 3 is requested, and once it is set the loop ends.
    while (const uint32_t missing = used[word] & ~vertex_buffers_in_sync_[word]) {
      const uint32_t bit = std::countr_zero(missing);
      if (const char* failure = RequestVertexBuffer(32 * word + bit)) return failure;
      // Set only after success, so a buffer that failed is requested again by the next draw that
      // uses it.
      vertex_buffers_in_sync_[word] |= 1u << bit;
    }
  }
  return nullptr;
}

const char* MemoryResidency::RequestVertexBuffer(uint32_t constant) {
  const xenos::VertexFetchConstant fetch = regs_.GetVertexFetchConstant(constant);
  const auto words = std::bit_cast<std::array<uint32_t, 2>>(fetch);
  if (fetch.type == xenos::FetchConstantType::kInvalidVertex) {
    // With the flag set, such a constant goes on to the upload below with the address and size it
    // holds.
    if (!FLAGS(gpu_allow_invalid_fetch_constants)) {
      ZUB_WARN(Gpu,
               "Vertex fetch constant {} ({:08X} {:08X}) has \"invalid\" type! This is incorrect "
               "behavior, but you can try bypassing this by launching Yarvik with "
               "--gpu_allow_invalid_fetch_constants=true.",
               constant, words[0], words[1]);
      return "invalid vertex fetch constant";
    }
  } else if (fetch.type != xenos::FetchConstantType::kVertex) {
    ZUB_WARN(Gpu, "Vertex fetch constant {} ({:08X} {:08X}) is completely invalid!", constant,
             words[0], words[1]);
    return "malformed vertex fetch constant";
  }

  if (!shared_memory_.EnsureRangeUploaded(fetch.address(), fetch.size())) {
    ZUB_ERROR(Gpu, "Failed to request vertex buffer at 0x{:08X} (size {}) in the shared memory",
              fetch.address(), fetch.size());
    return "shared-memory vertex buffer request failed";
  }
  return nullptr;
}

std::span<const draw_util::MemExportRange> MemoryResidency::FindMemexportRanges(const Draw& draw) {
  memexport_ranges_.clear();
  for (const Shader* shader : {draw.vertex_shader, draw.pixel_shader}) {
    if (shader && shader->memexport_eM_written()) {
      draw_util::AddMemExportRanges(regs_, *shader, memexport_ranges_);
    }
  }
  // The result views the member list, so the next call changes what an earlier span shows.
  return memexport_ranges_;
}

const char* MemoryResidency::RequestMemexportRanges(const Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.MemexportResidency", draw.frame, draw.index);
  for (const auto& [base, size] : memexport_ranges_) {
    // The base counts units of four bytes, while the size is passed on as it is: base 0x1000
    // becomes address 0x4000.
    if (!shared_memory_.EnsureRangeUploaded(base * 4, size)) {
      ZUB_ERROR(Gpu,
                "Failed to request memexport stream at 0x{:08X} (size {}) in the shared memory",
                base * 4, size);
      return "shared-memory memexport request failed";
    }
  }
  // A draw that exports nothing also has an empty list, so calling this for it would request the
  // whole buffer.
  if (memexport_ranges_.empty() &&
      !shared_memory_.EnsureRangeUploaded(0, SharedMemory::kBufferSize)) {
    ZUB_ERROR(
        Gpu,
        "Failed to request full shared memory residency for unresolved memexport destinations");
    return "full shared-memory memexport request failed";
  }
  return nullptr;
}

// Relies on the list still being that of the draw just handled, so no other draw's ranges may be
// looked up in between.
void MemoryResidency::MarkMemexportRangesWritten() {
  shared_memory_.MarkUavWritesCommitNeeded();
  for (const auto& [base, size] : memexport_ranges_) {
    shared_memory_.RangeWrittenByGpu(base * 4, size);
  }
  if (memexport_ranges_.empty()) shared_memory_.RangeWrittenByGpu(0, SharedMemory::kBufferSize);
}

}  // namespace zub::graphics::d3d12
