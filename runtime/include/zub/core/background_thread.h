// Threads that work for the host alone: they run no guest code, and nobody has to interrupt them.
//
// One that calls the guest is a system::XHostThread; one that may have to be ended in the middle of
// a wait is a thread::Thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <type_traits>
#include <utility>

#include "zub/core/threading.h"

namespace zub::thread {

// The result asks the thread to stop and waits for it when it goes, so it stands behind the members
// that `function` uses. The function may take the std::stop_token.
template <class Function>
std::jthread StartBackgroundThread(const char* name, Function function) {
  return std::jthread([name, function = std::move(function)](std::stop_token stop) mutable {
    NameCurrentHostThread(name);
    if constexpr (std::is_invocable_v<Function, std::stop_token>) {
      function(std::move(stop));
    } else {
      function();
    }
  });
}

// False, and at once, when the thread is asked to stop.
inline bool SleepUnlessStopped(std::stop_token stop, std::chrono::milliseconds duration) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  return !std::condition_variable_any().wait_for(lock, stop, duration,
                                                 [&] { return stop.stop_requested(); });
}

}  // namespace zub::thread
