// Finds the stages of a present that take too long, while `qx4_present_hitch_profiling` is set.
//
// Only the thread that paints calls it.
#pragma once

#include <chrono>
#include <cstdint>

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(qx4_present_hitch_profiling);

namespace zub::ui::d3d12 {

// The stage's label has to last as long as the process.
void Qx4RecordPresentStage(const char* stage, uint64_t elapsed_us, uint64_t present_index);

// Times its scope as one stage.
class PresentStageTimer {
 public:
  PresentStageTimer(const char* stage, uint64_t present_index)
      : stage_(stage), present_index_(present_index) {
    if (FLAGS(qx4_present_hitch_profiling)) start_ = Clock::now();
  }
  PresentStageTimer(const PresentStageTimer&) = delete;

  ~PresentStageTimer() {
    if (start_ == kNotTimed) return;
    Qx4RecordPresentStage(stage_, (Clock::now() - start_) / std::chrono::microseconds(1),
                          present_index_);
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr Clock::time_point kNotTimed{};

  const char* const stage_;
  const uint64_t present_index_;
  Clock::time_point start_ = kNotTimed;
};

}  // namespace zub::ui::d3d12
