// A thread for what no guest may wait for. It starts when it is needed first.
//
// Most of what it does is to keep something as it should be, at a service or a router that others
// change too: that is its routine, which is woken after a change and says itself when it wants to
// look again. Between its runs come single jobs, in their order.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "zub/core/threading.h"

namespace zub::system {

class Worker {
 public:
  using Clock = std::chrono::steady_clock;
  // Answers after how long it wants to run again, if at all.
  using Routine = std::function<std::optional<Clock::duration>()>;

  Worker(const char* name, Routine routine) : name_(name), routine_(std::move(routine)) {}
  ~Worker() { Stop(0); }

  // The routine runs soon, and before all jobs that are posted from now on.
  void Wake();
  // False when the job will never run: the worker is stopped, or too many are waiting.
  bool Post(std::function<void()> job);

  // Stops the worker for good. What is due may still take `grace_millis`; then the thread is asked
  // to end.
  void Stop(int64_t grace_millis);

 private:
  bool StartLocked();
  void Run();

  const char* const name_;
  const Routine routine_;
  const std::unique_ptr<thread::Event> wake_ = thread::Event::CreateAutoResetEvent(false);
  std::mutex mutex_;
  Clock::time_point routine_at_ = Clock::time_point::max();
  std::deque<std::function<void()>> jobs_;
  bool is_stopped_ = false;
  std::unique_ptr<thread::Thread> thread_;
};

}  // namespace zub::system
