// The thread that executes a frame's records, in their order, while the guest records on.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>

#include "platform/ranked_mutex.h"

namespace qx4::d3d9 {

class DrawWorker {
 public:
  explicit DrawWorker(std::function<void(size_t record)> execute);
  // Waits until all published records are executed.
  ~DrawWorker();

  // Has the worker execute the records below `count`. It may read them and all that was written
  // before.
  void Publish(size_t count);
  void WaitUntilIdle();
  // Called while the worker is idle: the next record is number 0 again.
  void Rewind();
  // How long the worker has been without work since the last call.
  uint64_t TakeIdleNs();

 private:
  void WorkerMain();
  static void WaitForPublished();

  // There is one worker at a time, and packets may still wait for it when it ends.
  static inline platform::RankedMutex<std::mutex> mutex_{2, "its worker's"};
  static inline std::condition_variable work_done_;
  static inline size_t published_ = 0;
  static inline size_t executed_ = 0;

  const std::function<void(size_t)> execute_;
  std::condition_variable work_available_;
  bool running_ = true;
  uint64_t idle_ns_ = 0;
  std::jthread thread_;
};

}  // namespace qx4::d3d9
