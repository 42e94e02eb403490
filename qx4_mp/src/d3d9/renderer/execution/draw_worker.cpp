/*
 * Runs the recorded draws on a thread of their own. Publish raises the count of records that may
 * run, the worker executes from executed_ up to that count and then signals work_done_, on which
 * the waiting functions sleep. Both counts are static and guarded by mutex_, so WaitForPublished
 * needs no instance.
 */
#include "execution/draw_worker.h"

#include <utility>

#include "d3d9/timing.h"
#include "zub/core/background_thread.h"
#include "zub/title/renderer.h"

namespace qx4::d3d9 {

DrawWorker::DrawWorker(std::function<void(size_t)> execute)
    : execute_(std::move(execute)),
      thread_(zub::thread::StartBackgroundThread("D3D9 Draws", [this] { WorkerMain(); })) {
  zub::title::await_native_draws = WaitForPublished;
}

DrawWorker::~DrawWorker() {
  const std::lock_guard lock(mutex_);
  running_ = false;
  work_available_.notify_all();
}

void DrawWorker::Publish(size_t count) {
  {
    const std::lock_guard lock(mutex_);
    published_ = count;
  }
  work_available_.notify_one();
}

void DrawWorker::WaitUntilIdle() {
  std::unique_lock<std::mutex> lock(mutex_);
  work_done_.wait(lock, [&] { return executed_ == published_; });
}

void DrawWorker::WaitForPublished() {
  std::unique_lock<std::mutex> lock(mutex_);
  // The target is fixed on entry, so later publishes don't prolong the wait. The second test
  // covers Rewind, which sets both counts to 0, below the target.
  work_done_.wait(
      lock, [published = published_] { return executed_ >= published || executed_ == published_; });
}

void DrawWorker::Rewind() {
  const std::lock_guard lock(mutex_);
  published_ = executed_ = 0;
}

uint64_t DrawWorker::TakeIdleNs() {
  const std::lock_guard lock(mutex_);
  return std::exchange(idle_ns_, 0);
}

void DrawWorker::WorkerMain() {
  std::unique_lock<std::mutex> lock(mutex_);
  while (true) {
    if (executed_ == published_) {
      const ScopedNsTimer timer(true, idle_ns_);
      work_available_.wait(lock, [&] { return executed_ < published_ || !running_; });
      if (executed_ == published_) return;
    }
    const size_t first = executed_;
    // Publish(5) during records 0 to 2 leaves 3 and 4 for the next round.
    const size_t end = published_;
    lock.unlock();
    for (size_t record = first; record < end; ++record) execute_(record);
    lock.lock();
    executed_ = end;
    work_done_.notify_all();
  }
}

}  // namespace qx4::d3d9
