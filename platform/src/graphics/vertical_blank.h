// The display's vertical blanks. The host tells nobody when they are, so this is a clock of the
// usual rate: callers only need them to come evenly.
#pragma once

#include <chrono>
#include <thread>

namespace platform::graphics {

inline constexpr std::chrono::nanoseconds kBlankInterval{1'000'000'000 / 60};

inline int64_t LastBlank() {
  return std::chrono::steady_clock::now().time_since_epoch() / kBlankInterval;
}

inline void WaitForBlank(int64_t blank) {
  std::this_thread::sleep_until(std::chrono::steady_clock::time_point(blank * kBlankInterval));
}

}  // namespace platform::graphics
