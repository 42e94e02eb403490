// Buffers through which the CPU gets what the GPU has written into guest memory.
//
// To save waiting, what is read again and again has one for each frame that the GPU may be working
// on, and one more: the guest is given the newest that is filled.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "platform/d3d12.h"
#include "zub/graphics/d3d12/submission_timeline.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/shared_memory.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;

// A buffer that the CPU can read, mapped for life.
struct ReadbackBuffer {
  // The result lacks its resource when that cannot be made, and its data when it cannot be mapped.
  static ReadbackBuffer Create(const ui::d3d12::D3D12Provider& provider, uint64_t size);

  platform::ComPtr<ID3D12Resource> resource;
  const uint8_t* data = nullptr;
  uint64_t size = 0;
};

// How much to allocate for a length: sizes go in steps that grow with it.
uint64_t ReadbackAllocationSize(uint32_t length);

inline bool Overlap(SharedMemory::ByteRange a, SharedMemory::ByteRange b) {
  return a.start < b.start + b.length && b.start < a.start + a.length;
}

class ReadbackCache {
 public:
  struct Slot {
    ReadbackBuffer buffer;
    uint64_t submission = 0;                        // that fills it; 0: none yet
    std::vector<draw_util::MemExportRange> ranges;  // where exported bytes belong
  };

  struct Entry {
    // The slot of the current frame.
    Slot& written() { return slots[current]; }

    std::array<Slot, SubmissionTimeline::kFramesInFlight + 1> slots;
    uint32_t current = 0;
    uint64_t last_frame = 0;
  };

  explicit ReadbackCache(D3D12CommandProcessor& processor) : processor_(processor) {}

  Entry& Use(uint32_t place, uint32_t length);
  // The newest slot that the GPU has filled with these ranges. Null when there is none by now.
  const Slot* FindNewestFilled(const Entry& entry,
                               std::span<const draw_util::MemExportRange> ranges = {});
  // Called when a frame begins.
  void PruneReadbackCache();

 private:
  using Entries = std::unordered_map<uint64_t, Entry>;

  Entries::iterator Erase(Entries::iterator entry);

  D3D12CommandProcessor& processor_;
  Entries entries_;
};

}  // namespace zub::graphics::d3d12
