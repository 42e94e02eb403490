// Guest physical memory once more, as many times as large as a guest pixel has host pixels:
// resolves write here when the resolution is scaled, and their textures are loaded from here.
//
// That is up to 24.5 GiB of addresses, which get memory in heaps where they are used. A view
// reaches only 2 GiB, so there is a reserved buffer for each GiB that shows it and the next one:
// every range of up to 1 GiB lies whole in some buffer. Only one of the two buffers of a GiB may be
// in use.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/d3d12/tracked_resource.h"

namespace zub::graphics::d3d12 {

class ScaledResolveMemory {
 public:
  ScaledResolveMemory(D3D12CommandProcessor& command_processor, ResolutionScale scale);

  static uint64_t SizeAt(ResolutionScale scale) {
    return uint64_t{SharedMemory::kBufferSize} * scale.area();
  }

  void OnSubmissionBegin();

  bool Commit(uint32_t start, uint32_t length, uint32_t length_alignment_log2);
  bool MakeCurrent(uint32_t start, uint32_t length, uint32_t length_alignment_log2);

  D3D12TextureCache::ScaledResolveRange current_range() const;
  void CreateSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;
  void CreateUav(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;
  void SetBufferState(D3D12_RESOURCE_STATES state);
  void MarkUavWritten();

 private:
  // A range in scaled bytes.
  struct Range {
    uint64_t start = 0;
    uint64_t length = 0;

    uint64_t last() const { return start + length - 1; }
  };

  // Nothing for a range that is empty or does not end in guest memory.
  std::optional<Range> Scale(uint32_t start, uint32_t length, uint32_t alignment_log2) const;
  // The two buffers that show a GiB; one and the same at the ends.
  uint32_t LowerBuffer(uint64_t gibibyte) const;
  uint32_t UpperBuffer(uint64_t gibibyte) const;
  bool CreateBuffer(uint32_t index);
  bool CreateHeap(uint32_t index);
  std::optional<uint32_t> ChooseBuffer(uint64_t first_gibibyte, uint64_t last_gibibyte) const;
  std::optional<uint32_t> CurrentBuffer() const;

  D3D12CommandProcessor& command_processor_;
  const ResolutionScale scale_;
  std::vector<platform::ComPtr<ID3D12Heap>> heaps_;
  std::vector<TrackedResource> buffers_;

  std::vector<std::optional<uint32_t>> buffers_in_use_;  // by GiB, in this submission
  Range current_;
};

}  // namespace zub::graphics::d3d12
