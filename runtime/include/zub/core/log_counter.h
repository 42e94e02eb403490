// Counts how often a message is due, and lets through the first ones and a few of the rest.
#pragma once

#include <cstdint>

namespace zub {

template <uint64_t kFirst, uint64_t kThenEvery>
class LogCounter {
 public:
  // Whether this one is to be written.
  bool Next() { return ++count_ <= kFirst || count_ % kThenEvery == 0; }
  uint64_t count() const { return count_; }

 private:
  uint64_t count_ = 0;
};

}  // namespace zub
