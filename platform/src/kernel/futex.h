// Sleeping on a word until another thread changes it, and locks in one word. Safe in signal
// handlers.
#pragma once

#include <emmintrin.h>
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

// The word may be gone already: then this wakes nobody, or somebody who looks again.
inline void FutexWake(const std::atomic<uint32_t>* word, int threads = INT_MAX) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, threads, nullptr, nullptr, 0);
}

// A lock's word holds 0 while it is free, 1 while it is held, 2 while it is held with waiters.

inline bool TryLockWord(std::atomic<uint32_t>& word) {
  uint32_t free = 0;
  return word.compare_exchange_strong(free, 1, std::memory_order_acquire,
                                      std::memory_order_relaxed);
}

// Sections are short, so it looks for a while before it sleeps, less and less often: looking slows
// the holder down. False when `give_up` said so, which is asked whenever the thread has been woken.
template <class GiveUp>
bool LockWord(std::atomic<uint32_t>& word, GiveUp&& give_up) {
  constexpr int kLongestPause = 64;
  for (int pause = 1; pause <= kLongestPause; pause *= 2) {
    if (word.load(std::memory_order_relaxed) == 0 && TryLockWord(word)) return true;
    for (int i = 0; i < pause; ++i) _mm_pause();
  }
  while (word.exchange(2, std::memory_order_acquire) != 0) {
    if (give_up()) return false;
    FutexWait(word, 2);
  }
  return true;
}

inline void UnlockWord(std::atomic<uint32_t>& word) {
  if (word.exchange(0, std::memory_order_release) == 2) FutexWake(&word, 1);
}

}  // namespace platform
