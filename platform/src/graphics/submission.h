// One piece of work for the driver, and what it needs until it is done. Submissions are used again.
#pragma once

#include <memory>
#include <vector>

#include "gpu_memory.h"
#include "layouts.h"

namespace platform::graphics {

class Device;

class Submission {
 public:
  static std::unique_ptr<Submission> Create(Device& device);
  ~Submission();

  VkCommandBuffer commands() const { return commands_; }

  VkResult Begin();
  VkResult Submit(VkSemaphore wait = VK_NULL_HANDLE, VkSemaphore signal = VK_NULL_HANDLE);
  // Waits until all is done, and gives back what was kept for it.
  VkResult Finish();

  // A first set for the layout, to be written whole. Null when the driver has no more memory.
  VkDescriptorSet TakeSet(const Layout& layout);

  // A place for constants, as large as a root signature's can be.
  struct Constants {
    VkBuffer buffer = VK_NULL_HANDLE;
    VkDeviceSize offset = 0;
    void* data = nullptr;
  };
  Constants AllocateConstants();

  void Keep(std::shared_ptr<void> object) { kept_.push_back(std::move(object)); }

 private:
  // Sets are kept: on some drivers a new one costs fifteen times as much as writing an old one.
  struct Sets {
    std::vector<VkDescriptorSet> all;
    size_t used = 0;
  };

  explicit Submission(Device& device) : device_(device) {}

  VkDescriptorSet AllocateSet(VkDescriptorSetLayout layout);

  Device& device_;
  VkCommandPool pool_ = VK_NULL_HANDLE;
  VkCommandBuffer commands_ = VK_NULL_HANDLE;
  VkFence fence_ = VK_NULL_HANDLE;

  std::vector<VkDescriptorPool> set_pools_;
  std::vector<Sets> sets_;  // by the layout's number
  std::vector<std::shared_ptr<Buffer>> constants_;
  size_t constants_used_ = 0;  // slices of all buffers together
  std::vector<std::shared_ptr<void>> kept_;
};

}  // namespace platform::graphics
