#include "worker.h"

#include <utility>

#include "platform/guest_code.h"

namespace zub::system {
namespace {

constexpr size_t kMostJobs = 256;

}  // namespace

bool Worker::Post(std::function<void()> job) {
  const std::lock_guard lock(mutex_);
  if (is_stopped_ || jobs_.size() == kMostJobs) return false;
  if (!thread_) thread_ = thread::Thread::Create({}, [this] { Run(); });
  if (!thread_) return false;
  jobs_.push_back(std::move(job));
  wake_->Set();
  return true;
}

void Worker::Stop(int64_t grace_millis) {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(is_stopped_, true) || !thread_) return;
  }
  wake_->Set();
  if (thread::Wait(thread_.get(), false, grace_millis) != thread::WaitOutcome::kSignaled) {
    thread_->Terminate(0);
    thread::Wait(thread_.get(), false);
  }
  jobs_.clear();
}

void Worker::Run() {
  thread::NameCurrentHostThread(name_);
  while (!platform::IsEnding()) {
    std::unique_lock lock(mutex_);
    if (jobs_.empty()) {
      if (is_stopped_) return;
      lock.unlock();
      thread::Wait(wake_.get(), false);
      continue;
    }
    const std::function<void()> job = std::move(jobs_.front());
    jobs_.pop_front();
    lock.unlock();
    job();
  }
}

}  // namespace zub::system
