// Presses of the d-pad that nobody makes: each lasts three polls, and one poll parts it from the
// next.
#pragma once

#include <cstdint>
#include <utility>

namespace zub::input::mnk {

class MenuSteps {
 public:
  void Cancel() {
    queued_ = 0;
    if (std::exchange(pulse_polls_, 0)) gap_polls_ = kGapPolls;
  }
  bool IsPending() const { return queued_ || pulse_polls_ || gap_polls_; }

  // Replaces the presses that are queued. One that has begun is finished first: the title has seen
  // it.
  void Queue(uint16_t button, int count) {
    queued_button_ = button;
    queued_ = count;
  }
  // One press that begins at once.
  void Pulse(uint16_t button) {
    button_ = button;
    pulse_polls_ = kPulsePolls;
  }

  // Called once for each poll, before its buttons are taken. Answers the button of a press that
  // begins, or 0.
  uint16_t Advance() {
    if (gap_polls_) --gap_polls_;
    if (gap_polls_ || pulse_polls_ || !queued_) return 0;
    --queued_;
    Pulse(queued_button_);
    return button_;
  }

  uint16_t TakeButtons() {
    if (!pulse_polls_) return 0;
    if (!--pulse_polls_) gap_polls_ = kGapPolls;
    return button_;
  }

 private:
  static constexpr int kPulsePolls = 3;
  static constexpr int kGapPolls = 2;  // the last of them begins the next step

  uint16_t queued_button_ = 0;
  int queued_ = 0;
  uint16_t button_ = 0;
  int pulse_polls_ = 0;
  int gap_polls_ = 0;
};

}  // namespace zub::input::mnk
