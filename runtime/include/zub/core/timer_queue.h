// Callbacks at due times on a thread of their own, one at a time. The program itself uses only the
// clock.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

namespace zub::thread {

// Nanoseconds of the host's performance counter.
int64_t SteadyNanoseconds();

class TimerQueue;

class TimerQueueWaitItem {
 public:
  // When it returns, the callback is not running and will not run again. A callback may disarm
  // its own item.
  void Disarm();

 private:
  friend class TimerQueue;

  std::function<void(void*)> callback_;
  void* user_data_ = nullptr;
  int64_t due_time_ = 0;
  int64_t period_ = 0;
  std::atomic<uint8_t> state_{0};
};

std::weak_ptr<TimerQueueWaitItem> ScheduleOneShotTimer(std::function<void(void*)> callback,
                                                       void* user_data, int64_t due_time);
std::weak_ptr<TimerQueueWaitItem> ScheduleRepeatingTimer(std::function<void(void*)> callback,
                                                         void* user_data, int64_t due_time,
                                                         int64_t period);

// Calls a function again and again while it lives.
class HighResolutionTimer {
 public:
  HighResolutionTimer(uint32_t period_ms, std::function<void()> function);
  ~HighResolutionTimer();
  HighResolutionTimer(const HighResolutionTimer&) = delete;

 private:
  std::weak_ptr<TimerQueueWaitItem> item_;
};

}  // namespace zub::thread
