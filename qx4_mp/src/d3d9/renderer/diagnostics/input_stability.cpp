/*
 * Hashes ranges of guest memory when they are sampled, hashes the same bytes again at the next two
 * frame ends and counts how often the results agree. SampleInputRange fills this frame's list
 * under the lock. EndFrame checks both lists without it, adds to the tallies and passes this
 * frame's samples on, and TakeTallies hands the sums out and restarts them from zero.
 */
#include "diagnostics/input_stability.h"

#include <xxhash.h>

#include <utility>

#include "d3d9/guest_memory.h"

namespace qx4::d3d9 {
namespace {

constexpr uint64_t kCallsPerSample = 16;
constexpr size_t kMaxSamples = 512;
constexpr uint64_t kMaxLength = 16 << 20;

}  // namespace

void InputStability::SampleInputRange(InputKind kind, uint32_t address, uint64_t length) {
  const std::lock_guard lock(mutex_);
  Samples& samples = samples_[static_cast<size_t>(kind)];
  // The call is counted before the other tests, so a refused range still uses up its turn: calls
  // 0, 16 and 32 of a frame are the candidates.
  if (samples.calls++ % kCallsPerSample != 0 || samples.of_this_frame.size() >= kMaxSamples ||
      !length || length > kMaxLength) {
    return;
  }
  if (const uint8_t* const bytes = GuestPhysicalToHost(address, length)) {
    samples.of_this_frame.push_back({bytes, length, XXH3_64bits(bytes, length)});
  }
}

void InputStability::SampleGeometry(const DrawStateSnapshot& draw,
                                    const VertexStreamDesc& vertices) {
  if (vertices.size) SampleInputRange(InputKind::kVertices, vertices.address, vertices.size);
  const IndexBufferDesc& indices = draw.indices;
  SampleInputRange(InputKind::kIndices, indices.address + indices.index_size * draw.range.start,
                   uint64_t{indices.index_size} * draw.range.count);
}

void InputStability::EndFrame() {
  const auto check = [](const std::vector<Sample>& samples, Tally& tally) {
    tally.checked += samples.size();
    for (const auto& [bytes, length, hash] : samples) {
      tally.unchanged += XXH3_64bits(bytes, length) == hash;
    }
  };
  for (size_t kind = 0; kind < kKindCount; ++kind) {
    Samples& samples = samples_[kind];
    check(samples.of_this_frame, tallies_[kind].in_frame);
    check(samples.of_last_frame, tallies_[kind].across_frames);
    // This also drops the samples just checked for the second time and sets calls back to 0.
    samples = {.of_last_frame = std::move(samples.of_this_frame)};
  }
}

std::array<InputStability::Tallies, InputStability::kKindCount> InputStability::TakeTallies() {
  return std::exchange(tallies_, {});
}

}  // namespace qx4::d3d9
