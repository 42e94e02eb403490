// Sleeping on a word until another thread changes it. Safe in signal handlers.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstdint>
#include <ctime>

namespace platform {

inline constexpr int64_t kForever = INT64_MAX;

// Nanoseconds of the monotonic clock.
inline int64_t MonotonicNow() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

// Returns when the word has been woken, when it does not hold `expected`, when the deadline has
// passed, and without a reason: callers look again.
inline void FutexWait(const std::atomic<uint32_t>& word, uint32_t expected,
                      int64_t deadline = kForever) {
  const timespec time{deadline / 1'000'000'000, deadline % 1'000'000'000};
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, expected,
          deadline == kForever ? nullptr : &time, nullptr, FUTEX_BITSET_MATCH_ANY);
}

inline void FutexWake(const std::atomic<uint32_t>& word, int threads = INT_MAX) {
  syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, threads, nullptr, nullptr, 0);
}

}  // namespace platform
