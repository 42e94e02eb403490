// The host's graphics driver.
#pragma once

#include <vulkan/vulkan.h>

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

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
  const VkPhysicalDeviceLimits& limits() const { return limits_; }
  uint32_t queue_family() const { return queue_family_; }
  bool has_stencil_export() const { return has_stencil_export_; }
  // Whether shaders can read unordered access views of more than the formats of one 32-bit value.
  bool reads_any_storage() const { return reads_any_storage_; }

  VkFormatFeatureFlags FeaturesOf(VkFormat format) const;
  // Some drivers have no 24-bit depth: more bits stand in for it.
  VkFormat Offered(VkFormat format) const {
    return format == VK_FORMAT_D24_UNORM_S8_UINT ? depth24_format_ : format;
  }

  // The first memory type with all wanted properties, with the preferred ones where possible.
  std::optional<uint32_t> FindMemoryType(uint32_t types, VkMemoryPropertyFlags wanted,
                                         VkMemoryPropertyFlags preferred) const;
  // Null when there is not enough. Freed by vkFreeMemory.
  VkDeviceMemory Allocate(const VkMemoryRequirements& needs, VkMemoryPropertyFlags wanted,
                          VkMemoryPropertyFlags preferred) const;

  VkResult Submit(VkCommandBuffer commands, VkSemaphore wait, VkSemaphore signal, VkFence fence);
  VkResult Present(VkSwapchainKHR swap_chain, uint32_t image, VkSemaphore wait);
  void WaitIdle();

 private:
  VulkanDevice() = default;

  VkPhysicalDevice physical_ = VK_NULL_HANDLE;
  VkDevice handle_ = VK_NULL_HANDLE;
  VkPhysicalDeviceLimits limits_{};
  VkPhysicalDeviceMemoryProperties memory_{};
  uint32_t queue_family_ = 0;
  bool has_stencil_export_ = false;
  bool reads_any_storage_ = false;
  VkFormat depth24_format_ = VK_FORMAT_D24_UNORM_S8_UINT;
  std::mutex queue_lock_;
  VkQueue queue_ = VK_NULL_HANDLE;
};

}  // namespace platform::graphics
