// Waiting for what other threads or processes bring about.
#pragma once

#include <chrono>
#include <thread>

namespace zub::test {

// False when the condition has not come true in a time that suffices on a busy machine.
template <class Condition>
bool Eventually(Condition condition, std::chrono::seconds patience = std::chrono::seconds(20)) {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

}  // namespace zub::test
