// Tells whether what a descriptor was made for is still there.
//
// Descriptors are plain records that callers copy and forget. One that is left in a table after its
// resource has gone must read as nothing, so each notes the number of the resource's life.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "platform/ranked_mutex.h"

namespace platform::graphics {

struct Life {
  std::atomic<uint64_t> number = 0;
};

// The records themselves are used again and never freed while the device lives.
class Lives {
 public:
  Life* Begin() {
    const std::lock_guard lock(mutex_);
    if (free_.empty()) return &lives_.emplace_back();
    Life* life = free_.back();
    free_.pop_back();
    return life;
  }

  void End(Life* life) {
    const std::lock_guard lock(mutex_);
    ++life->number;
    free_.push_back(life);
  }

  // No life ends while it is held.
  [[nodiscard]] auto Hold() { return std::unique_lock(mutex_); }

 private:
  RankedMutex<std::mutex> mutex_{86, "that of the lives"};
  std::deque<Life> lives_;
  std::vector<Life*> free_;
};

}  // namespace platform::graphics
