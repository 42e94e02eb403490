// For messages that would come with every frame, draw or packet. Any thread may ask.
//
//   if (static Once once; once.Take()) ZUB_INFO(...);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <unordered_set>

namespace zub {

class Once {
 public:
  bool Take() { return !taken_.load(std::memory_order_relaxed) && !taken_.exchange(true); }

 private:
  std::atomic<bool> taken_{false};
};

// The same for each of the first `limit` keys.
class OncePerKey {
 public:
  explicit OncePerKey(size_t limit) : limit_(limit) {}

  bool Take(uint64_t key) {
    const std::lock_guard lock(mutex_);
    return keys_.size() < limit_ && keys_.insert(key).second;
  }
  void Reset() {
    const std::lock_guard lock(mutex_);
    keys_.clear();
  }

 private:
  const size_t limit_;
  std::mutex mutex_;
  std::unordered_set<uint64_t> keys_;
};

// Counts how often a message is due, and lets through the first ones and, unless `kThenEvery` is 0,
// a few of the rest. Two threads at the same moment may count as one: that spares the hot paths a
// locked instruction.
template <uint64_t kFirst, uint64_t kThenEvery = 0>
class LogCounter {
 public:
  // Whether this one is to be written.
  bool Next() {
    const uint64_t number = count() + 1;
    count_.store(number, std::memory_order_relaxed);
    if constexpr (kThenEvery != 0) {
      if (number % kThenEvery == 0) return true;
    }
    return number <= kFirst;
  }

  void Reset() { count_.store(0, std::memory_order_relaxed); }

  uint64_t count() const { return count_.load(std::memory_order_relaxed); }

 private:
  std::atomic<uint64_t> count_{0};
};

}  // namespace zub
