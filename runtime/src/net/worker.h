// A thread for what no guest may wait for. It starts with its first job and runs them in order.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "zub/core/threading.h"

namespace zub::system {

class Worker {
 public:
  explicit Worker(const char* name) : name_(name) {}
  ~Worker() { Stop(0); }

  // False when the job will never run: the worker is stopped, or too many are waiting.
  bool Post(std::function<void()> job);

  // For good. After the time the running job is asked to end, and those behind it are dropped.
  void Stop(int64_t grace_millis);

 private:
  void Run();

  const char* const name_;
  const std::unique_ptr<thread::Event> wake_ = thread::Event::CreateAutoResetEvent(false);
  std::mutex mutex_;
  std::deque<std::function<void()>> jobs_;
  bool is_stopped_ = false;
  std::unique_ptr<thread::Thread> thread_;
};

}  // namespace zub::system
