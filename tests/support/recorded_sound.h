// What the program has played, through SDL's driver that writes into a file: stereo, 48,000 Hz.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <span>
#include <string>
#include <vector>

#include "text_files.h"

namespace zub::test {

class RecordedSound {
 public:
  // Records the sound of this process and of those that it starts.
  static void Begin(const char* file) {
    setenv("SDL_AUDIO_DRIVER", "disk", 1);
    setenv("SDL_AUDIO_FORMAT", "F32", 1);
    setenv("SDL_AUDIO_DISK_OUTPUT_FILE", file, 1);
  }

  // What was played, without the silence before and after it.
  explicit RecordedSound(const char* file) {
    const std::string bytes = ReadText(file);
    samples_.resize(bytes.size() / sizeof(Sample));
    std::memcpy(samples_.data(), bytes.data(), samples_.size() * sizeof(Sample));
    while (!samples_.empty() && samples_.back().is_silent()) samples_.pop_back();
    samples_.erase(samples_.begin(), std::ranges::find_if_not(samples_, &Sample::is_silent));
  }

  double seconds() const { return static_cast<double>(samples_.size()) / kRate; }

  // Not in the first quarter of a second, when the device already plays while the queue fills.
  int CountGaps() const {
    const auto is_sound = [](const Sample& sample) { return !sample.is_silent(); };
    return CountRuns(std::span(samples_).subspan(std::min(samples_.size(), kRate / 4)), is_sound,
                     100) -
           1;
  }

  // Of sound above `level`, a tenth of a second apart.
  int CountBursts(float level) const {
    return CountRuns(
        samples_, [&](const Sample& sample) { return std::abs(sample.sides[0]) > level; },
        kRate / 10);
  }

  double ToneLevel(int side, double hertz) const {
    std::complex<double> sum;
    for (size_t i = 0; i < samples_.size(); ++i) {
      sum += std::polar(2.0, 2 * std::numbers::pi * hertz * i / kRate) *
             double{samples_[i].sides[side]};
    }
    return std::abs(sum) / samples_.size();
  }

 private:
  static constexpr size_t kRate = 48000;

  struct Sample {
    float sides[2];

    bool is_silent() const { return sides[0] == 0 && sides[1] == 0; }
  };

  template <class Predicate>
  static int CountRuns(std::span<const Sample> samples, Predicate belongs, size_t pause) {
    int runs = 0;
    size_t since_last = pause;
    for (const Sample& sample : samples) {
      runs += belongs(sample) && since_last >= pause;
      since_last = belongs(sample) ? 0 : since_last + 1;
    }
    return runs;
  }

  std::vector<Sample> samples_;
};

}  // namespace zub::test
