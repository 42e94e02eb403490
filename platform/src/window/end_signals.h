// Ctrl+C, a closed terminal and a session that logs out ask a program to end by a signal.
#pragma once

#include <chrono>
#include <functional>
#include <semaphore>
#include <thread>

namespace platform {

// While it lives, such a signal has `ask_to_end` called, once and on a thread of its own. A program
// that is not listening must not outlast the request: when its patience is over, and at a second
// Ctrl+C, the signal takes its usual effect. Signals that the process ignores stay ignored.
class EndSignals {
 public:
  explicit EndSignals(std::function<void()> ask_to_end,
                      std::chrono::milliseconds patience = std::chrono::seconds(10));
  ~EndSignals();
  EndSignals(const EndSignals&) = delete;
  EndSignals& operator=(const EndSignals&) = delete;

 private:
  std::binary_semaphore is_over_{0};
  std::thread listener_;
};

}  // namespace platform
