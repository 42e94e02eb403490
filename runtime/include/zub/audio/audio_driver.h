// Where one client's sound goes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/core/endian.h"

namespace zub::audio {

// What a client renders at a time: 5.33 ms, one channel after the other.
struct AudioFrame {
  enum Channel { kFrontLeft, kFrontRight, kCenter, kLowFrequency, kBackLeft, kBackRight };

  static constexpr size_t kChannels = 6;
  static constexpr size_t kSamples = 256;
  static constexpr int kSampleRate = 48000;

  be_f32 samples[kChannels][kSamples];
};
static_assert(sizeof(AudioFrame) == 6144);

// Releases its client's semaphore once for each frame that it has played.
class AudioDriver {
 public:
  virtual ~AudioDriver() = default;

  virtual void SubmitFrame(const AudioFrame& frame, uint32_t guest_address) = 0;
};

}  // namespace zub::audio
