// The host's graphics driver.
#pragma once

#include <vulkan/vulkan.h>

#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "abilities.h"

namespace platform::graphics {

// The process's one instance.
class VulkanInstance {
 public:
  static VulkanInstance& Get();

  VkInstance handle() const { return handle_; }
  // Those that can do what a device has to, the fastest kinds first.
  const std::vector<VkPhysicalDevice>& devices() const { return devices_; }
  bool can_present() const { return can_present_; }

 private:
  VulkanInstance();

  VkInstance handle_ = VK_NULL_HANDLE;
  std::vector<VkPhysicalDevice> devices_;
  bool can_present_ = false;
};

// A logical device with its one queue, which all command queues share.
class VulkanDevice {
 public:
  static std::unique_ptr<VulkanDevice> Create(VkPhysicalDevice physical);
  ~VulkanDevice();

  operator VkDevice() const { return handle_; }
  VkPhysicalDevice physical() const { return physical_; }
  const Abilities& abilities() const { return abilities_; }
  const VkPhysicalDeviceLimits& limits() const { return abilities_.limits; }
  uint32_t queue_family() const { return queue_family_; }

  VkFormatFeatureFlags FeaturesOf(VkFormat format) const;
  // Some drivers have no 24-bit depth: more bits stand in for it.
  VkFormat Offered(VkFormat format) const {
    const bool is_missing = format == VK_FORMAT_D24_UNORM_S8_UINT && !abilities_.depth24;
    return is_missing ? VK_FORMAT_D32_SFLOAT_S8_UINT : format;
  }

  VkResult Submit(VkCommandBuffer commands, VkSemaphore wait, VkSemaphore signal, VkFence fence);
  VkResult Present(VkSwapchainKHR swap_chain, uint32_t image, VkSemaphore wait);
  // After all that was submitted before; done when it returns.
  VkResult BindSparse(VkBuffer buffer, std::span<const VkSparseMemoryBind> binds);
  void WaitIdle();

 private:
  VulkanDevice() = default;

  VkPhysicalDevice physical_ = VK_NULL_HANDLE;
  VkDevice handle_ = VK_NULL_HANDLE;
  Abilities abilities_{};
  uint32_t queue_family_ = 0;
  std::mutex queue_mutex_;  // of both
  VkQueue queue_ = VK_NULL_HANDLE;
  VkQueue binding_queue_ = VK_NULL_HANDLE;  // mostly the same
};

}  // namespace platform::graphics
