// A thread of the pipeline cache, which is waited for when its object goes.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zub/core/threading.h"

namespace zub::graphics::d3d12 {

class WorkerThread {
 public:
  WorkerThread(std::string name, std::function<void()> function)
      : thread_(thread::Thread::Create({.stack_size = 4 << 20}, std::move(function))) {
    if (thread_) thread_->SetName(std::move(name));
  }
  WorkerThread(WorkerThread&&) = default;

  // Also on a thread whose waits fail because it has been asked to end: the worker uses what is
  // freed next.
  ~WorkerThread() {
    while (thread_ && thread::Wait(thread_.get(), false) != thread::WaitOutcome::kSignaled) {
      thread::YieldThread();
    }
  }

  bool has_started() const { return thread_ != nullptr; }

 private:
  std::unique_ptr<thread::Thread> thread_;
};

// As the host says, or a likely number.
inline uint32_t LogicalProcessorCount() {
  const uint32_t count = thread::HostProcessorCount();
  return count ? count : 6;
}

}  // namespace zub::graphics::d3d12
