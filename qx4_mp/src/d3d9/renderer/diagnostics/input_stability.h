// Whether what draws read of guest memory is still the same at the end of their frame, and of the
// next: that tells how late their execution may come.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "recording/draw_state.h"

namespace qx4::d3d9 {

enum class InputKind { kVertices, kIndices, kMicrocode };

class InputStability {
 public:
  static constexpr size_t kKindCount = 3;

  struct Tally {
    uint64_t checked, unchanged;
  };
  struct Tallies {
    Tally in_frame, across_frames;
  };

  // Called by the recording and the executing thread. Only some of the ranges are looked at.
  void SampleInputRange(InputKind kind, uint32_t address, uint64_t length);
  void SampleGeometry(const DrawStateSnapshot& draw, const VertexStreamDesc& vertices);

  // Called while nothing is drawn.
  void EndFrame();
  std::array<Tallies, kKindCount> TakeTallies();

 private:
  struct Sample {
    const uint8_t* bytes;
    uint64_t length;
    uint64_t hash;
  };
  struct Samples {
    uint64_t calls = 0;
    std::vector<Sample> of_this_frame, of_last_frame;
  };

  std::mutex mutex_;
  std::array<Samples, kKindCount> samples_;
  std::array<Tallies, kKindCount> tallies_{};
};

}  // namespace qx4::d3d9
