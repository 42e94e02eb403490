// One piece of work for the driver, and what it needs until it is done. Submissions are used again.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "descriptor_sets.h"
#include "gpu_memory.h"
#include "rendering.h"

namespace platform::graphics {

class Device;

class Submission {
 public:
  static std::unique_ptr<Submission> Create(Device& device);
  ~Submission();

  VkCommandBuffer commands() const { return commands_; }
  Rendering& rendering() { return *rendering_; }
  DescriptorSets& sets() { return sets_; }
  // For it to wait for. That wait is over before the submission is used again.
  VkSemaphore start() const { return start_; }

  VkResult Begin();
  VkResult Submit(VkSemaphore wait = VK_NULL_HANDLE, VkSemaphore signal = VK_NULL_HANDLE);
  // Waits until all is done, and gives back what was kept for it.
  VkResult Finish();

  // A place for constants, as large as a root signature's can be.
  struct Constants {
    VkBuffer buffer = VK_NULL_HANDLE;
    VkDeviceSize offset = 0;
    void* data = nullptr;
  };
  Constants AllocateConstants();

  void Keep(std::shared_ptr<void> object) { kept_.push_back(std::move(object)); }
  // Called when all is done or the device is lost, by whoever waits for that.
  void Then(std::function<void()> next) { next_ = std::move(next); }

 private:
  explicit Submission(Device& device);

  Device& device_;
  VkCommandPool pool_ = VK_NULL_HANDLE;
  VkCommandBuffer commands_ = VK_NULL_HANDLE;
  VkFence fence_ = VK_NULL_HANDLE;
  VkSemaphore start_ = VK_NULL_HANDLE;

  std::optional<Rendering> rendering_;
  DescriptorSets sets_;
  std::vector<std::shared_ptr<Buffer>> constants_;
  size_t constants_used_ = 0;  // slices of all buffers together
  std::vector<std::shared_ptr<void>> kept_;
  std::function<void()> next_;
};

}  // namespace platform::graphics
