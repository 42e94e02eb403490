/*
 * Runs jobs from one priority queue on background threads and on the thread that calls
 * DrainCreationQueue. A single mutex guards the queue, the count of jobs in flight and the closing
 * flag, and is released while a job runs. To have everything finished, a caller first drains the
 * queue and then awaits the jobs that other threads have taken.
 */
#include "pipeline_cache/creation_queue.h"

#include <algorithm>

#include "pipeline_cache/shader_compiler.h"
#include "zub/core/background_thread.h"
#include "zub/core/threading.h"

namespace zub::graphics::d3d12 {

uint32_t LogicalProcessorCount() {
  const uint32_t count = thread::HostProcessorCount();
  return count ? count : 6;
}

uint32_t CreationThreadCount(int32_t setting, uint32_t processor_count) {
  // Three quarters of the processors, but at least one: 8 give 6, and 1 gives 0, which is raised
  // to 1.
  if (setting < 0) return std::max(3 * processor_count / 4, 1u);
  return std::min<uint32_t>(setting, processor_count);
}

CreationQueue::CreationQueue(ShaderCompiler& compiler, uint32_t thread_count)
    : compiler_(compiler) {
  while (threads_.size() < thread_count) {
    threads_.push_back(
        thread::StartBackgroundThread("D3D12 Pipelines", [this] { RunCreationThread(); }));
  }
}

CreationQueue::~CreationQueue() {
  const std::lock_guard lock(mutex_);
  is_closing_ = true;
  job_added_.notify_all();
}

void CreationQueue::Add(uint32_t priority, Job job) {
  const std::lock_guard lock(mutex_);
  queue_.push({priority, std::move(job)});
  job_added_.notify_one();
}

void CreationQueue::DrainCreationQueue() {
  std::unique_lock lock(mutex_);
  while (!queue_.empty()) RunNext(lock, compiler_.own_tools());
}

void CreationQueue::AwaitJobsInFlight() {
  std::unique_lock lock(mutex_);
  job_done_.wait(lock, [this] { return jobs_in_flight_ == 0; });
}

void CreationQueue::RunCreationThread() {
  const auto tools = compiler_.MakeTools();
  std::unique_lock lock(mutex_);
  for (;;) {
    job_added_.wait(lock, [this] { return is_closing_ || !queue_.empty(); });
    if (is_closing_) return;
    RunNext(lock, *tools);
  }
}

void CreationQueue::RunNext(std::unique_lock<std::mutex>& lock, TranslationTools& tools) {
  const Job job = queue_.top().job;
  queue_.pop();
  // Counted under the same lock as the pop, so AwaitJobsInFlight cannot miss a job between the
  // two.
  ++jobs_in_flight_;
  lock.unlock();
  job(tools);
  lock.lock();
  if (--jobs_in_flight_ == 0) job_done_.notify_all();
}

}  // namespace zub::graphics::d3d12
