/*
 * Runs a repeating routine and a queue of single jobs on one thread, made by the first Wake or
 * Post. Run prefers a due routine to a job, and a job to stopping. The mutex guards the due time,
 * the queue and the stop flag, and is released while the routine or a job runs, so both may call
 * Wake and Post.
 */
#include "worker.h"

#include <algorithm>
#include <utility>

#include "platform/guest_code.h"

namespace zub::system {
namespace {

constexpr size_t kMostJobs = 256;

}  // namespace

// The caller holds mutex_. If the thread can't be made, thread_ stays null and the next call tries
// again.
bool Worker::StartLocked() {
  if (is_stopped_) return false;
  if (!thread_) thread_ = thread::Thread::Create({}, [this] { Run(); });
  return thread_ != nullptr;
}

void Worker::Wake() {
  const std::lock_guard lock(mutex_);
  if (!StartLocked()) return;
  routine_at_ = Clock::now();
  wake_->Set();
}

bool Worker::Post(std::function<void()> job) {
  const std::lock_guard lock(mutex_);
  if (jobs_.size() == kMostJobs || !StartLocked()) return false;
  jobs_.push_back(std::move(job));
  wake_->Set();
  return true;
}

void Worker::Stop(int64_t grace_millis) {
  {
    const std::lock_guard lock(mutex_);
    // From here on StartLocked refuses, so thread_ no longer changes and can be read without the
    // lock, which Run needs to finish.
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
  std::unique_lock lock(mutex_);
  while (!platform::IsEnding()) {
    const Clock::time_point now = Clock::now();
    if (routine_at_ <= now) {
      // Cleared before the routine runs, so that a Wake during the run is kept and leads to
      // another run.
      routine_at_ = Clock::time_point::max();
      lock.unlock();
      const std::optional<Clock::duration> pause = routine_();
      lock.lock();
      // Wake may have set an earlier time while the routine ran.
      if (pause) routine_at_ = std::min(routine_at_, Clock::now() + *pause);
    } else if (!jobs_.empty()) {
      std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
      job = nullptr;  // what the job holds may want the lock when it is destroyed
      lock.lock();
    } else if (is_stopped_) {
      return;
    } else {
      // Rounded up, or 0.4 ms would become a wait of zero and the loop would spin until the time
      // came. A wake_ set after the unlock is not lost, because the event stays set until a wait
      // takes it.
      const int64_t left = std::chrono::ceil<std::chrono::milliseconds>(routine_at_ - now).count();
      lock.unlock();
      thread::Wait(wake_.get(), false, std::min(left, thread::kInfinite));
      lock.lock();
    }
  }
}

}  // namespace zub::system
