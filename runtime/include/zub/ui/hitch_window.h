// The stages of work that took too long in a run of frames, for the summaries of the presenter and
// of the GPU.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace zub::ui {

constexpr double Milliseconds(double microseconds) { return microseconds / 1000; }

struct Hitch {
  std::string_view stage;  // lasts as long as the process
  uint64_t microseconds;
  uint64_t frame;
  uint64_t item = 0;  // a number that tells it from others of its stage in the frame
};

class HitchWindow {
 public:
  struct Stage {
    double average_milliseconds() const { return Milliseconds(total_microseconds) / count; }

    Hitch worst;
    uint64_t count = 0;
    uint64_t total_microseconds = 0;
  };

  struct Summary {
    uint64_t first_frame;
    uint64_t hitch_count;
    std::vector<Stage> worst_stages;  // a few, the worst first
  };

  // The first hitch that comes `frame_count` frames after the window's start ends it, and starts
  // the next. With a count of 0 there are no windows.
  std::optional<Summary> Add(const Hitch& hitch, uint32_t frame_count);

 private:
  void Start(uint64_t frame, uint32_t frame_count);
  void Count(const Hitch& hitch);
  Summary Summarize() const;

  std::vector<Stage> stages_;
  uint64_t first_frame_ = 0;  // 0: there has been no hitch yet
  uint64_t end_frame_ = 0;
};

}  // namespace zub::ui
