// Work for the "D3D12 Pipelines" threads, the most visible first.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <queue>
#include <thread>
#include <vector>

namespace zub::graphics::d3d12 {

class ShaderCompiler;
struct TranslationTools;

// The number that the host names, or a likely one.
uint32_t LogicalProcessorCount();

// How many threads a value of `d3d12_pipeline_creation_threads` means.
uint32_t CreationThreadCount(int32_t setting, uint32_t processor_count);

class CreationQueue {
 public:
  using Job = std::function<void(TranslationTools&)>;

  CreationQueue(ShaderCompiler& compiler, uint32_t thread_count);
  // Drops the jobs that no thread has taken yet.
  ~CreationQueue();

  bool has_threads() const { return !threads_.empty(); }

  void Add(uint32_t priority, Job job);

  // The command thread: does what no other has taken.
  void DrainCreationQueue();
  void AwaitJobsInFlight();

 private:
  struct Entry {
    bool operator<(const Entry& other) const { return priority < other.priority; }

    uint32_t priority;
    Job job;
  };

  void RunCreationThread();
  void RunNext(std::unique_lock<std::mutex>& lock, TranslationTools& tools);

  ShaderCompiler& compiler_;

  std::mutex mutex_;
  std::condition_variable job_added_;
  std::condition_variable job_done_;
  std::priority_queue<Entry> queue_;
  uint32_t jobs_in_flight_ = 0;
  bool is_closing_ = false;

  std::vector<std::jthread> threads_;
};

}  // namespace zub::graphics::d3d12
