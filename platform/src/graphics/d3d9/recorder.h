// What a device and its resources share: the commands that are being recorded, and the lock over
// them.
//
// Calls are recorded for the driver at once, into a numbered batch. A batch goes to the queue with
// each frame, when a result is asked for, or when it has grown large.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "graphics/command_queue.h"
#include "graphics/device.h"
#include "graphics/rendering.h"
#include "platform/ranked_mutex.h"
#include "platform/ring_queue.h"

namespace platform::d3d9 {

// Something that commands work on. A batch keeps it until it is done.
template <class Object>
struct Used {
  std::shared_ptr<Object> object;
  uint64_t batch = 0;  // the last one

  Object* operator->() const { return object.get(); }
};

struct Upload {
  VkBuffer buffer = VK_NULL_HANDLE;  // null without memory
  VkDeviceSize offset = 0;
  uint8_t* data = nullptr;
};

// The pixels of a query. The driver counts for one query at a time and within one batch, so they
// are the sum of several counts.
struct Tally {
  std::vector<std::shared_ptr<VkQueryPool_T>> counts;
};

class Recorder {
 public:
  explicit Recorder(graphics::Device& device);
  ~Recorder();

  graphics::Device& device() const { return *device_; }
  graphics::VulkanDevice& vulkan() const { return device_->vulkan(); }
  graphics::CommandQueue& queue() const { return *queue_; }
  std::atomic<uint64_t>& texture_bytes() { return texture_bytes_; }

  // Whoever calls any of those below holds it.
  [[nodiscard]] auto Lock() { return std::unique_lock(mutex_); }

  // At the start of each call that records. False when the driver has failed.
  bool Open();
  uint64_t batch() const { return batch_; }
  graphics::Submission& submission() const { return *submission_; }
  graphics::Rendering& rendering() { return submission_->rendering(); }
  // For a command outside of rendering, in order with those before and behind it.
  VkCommandBuffer Transfer();

  template <class Object>
  Object& Use(Used<Object>& used) {
    if (std::exchange(used.batch, batch_) != batch_) submission_->Keep(used.object);
    return *used.object;
  }
  // Memory for the commands of this batch to read.
  Upload Allocate(size_t size);
  // For later batches to read. At the end of this one it interrupts no rendering.
  void CopyAtEnd(Used<graphics::Buffer>& source, Used<graphics::Buffer>& target);

  void BeginTally(std::shared_ptr<Tally> tally);
  void EndTally(const std::shared_ptr<Tally>& tally);

  // Waits while the driver is too far behind.
  void Flush();
  bool IsDone(uint64_t batch);
  // False when the driver has failed, or the thread is to end.
  bool FlushAndWait();

 private:
  struct Copy {
    VkBuffer source;
    VkBuffer target;
    VkBufferCopy region;
  };

  bool TakeChunk();
  void BeginCount();
  void EndCount();

  const ComPtr<graphics::Device> device_;
  const ComPtr<graphics::CommandQueue> queue_;
  const ComPtr<graphics::Fence> fence_;
  const size_t upload_alignment_;
  std::atomic<uint64_t> texture_bytes_ = 0;
  RankedMutex<std::mutex> mutex_{81, "a Direct3D 9 device's"};

  uint64_t batch_ = 1;
  uint64_t done_batch_ = 0;
  std::unique_ptr<graphics::Submission> submission_;
  size_t weight_ = 0;  // the memory that the batch takes, roughly
  std::vector<Copy> copies_at_end_;

  RingQueue<Used<graphics::Buffer>> chunks_;  // the oldest first; uploads go into the last
  size_t chunk_used_ = 0;

  std::vector<std::shared_ptr<Tally>> tallies_;
  VkQueryPool count_ = VK_NULL_HANDLE;
};

}  // namespace platform::d3d9
