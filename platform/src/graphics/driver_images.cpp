/*
 * Shows finished frames in a window through a Vulkan swap chain. Show acquires one of the chain's
 * images, copies the frame into it and presents it. The chain is made lazily: Disconnect drops it
 * when the size or the way of changing frames differs or the driver calls it out of date, and the
 * next Acquire connects again. Each image has a semaphore that makes presenting wait for its copy.
 * The surface outlives these chains and goes with the object.
 */
#include "driver_images.h"

#include <algorithm>
#include <utility>

#include "command_queue.h"
#include "device.h"
#include "diagnostics.h"

namespace platform::graphics {
namespace {

// A tenth of a second, after which Acquire gives up on this frame instead of blocking the caller
// for good.
constexpr uint64_t kAcquireTimeout = 100'000'000;  // nanoseconds

// Frames have the display's gamma already: a format that encodes would brighten them.
std::optional<VkSurfaceFormatKHR> FormatOf(VkPhysicalDevice device, VkSurfaceKHR surface) {
  uint32_t count = 0;
  vkGetPhysicalDeviceSurfaceFormatsKHR(device, surface, &count, nullptr);
  std::vector<VkSurfaceFormatKHR> formats(count);
  vkGetPhysicalDeviceSurfaceFormatsKHR(device, surface, &count, formats.data());
  // Tried in order of preference, neither of them an sRGB format. If neither is offered the first
  // format has to do, and without any format the chain cannot be made.
  for (const VkFormat wanted : {VK_FORMAT_B8G8R8A8_UNORM, VK_FORMAT_R8G8B8A8_UNORM}) {
    const auto found = std::ranges::find(formats, wanted, &VkSurfaceFormatKHR::format);
    if (found != formats.end()) return *found;
  }
  return formats.empty() ? std::nullopt : std::optional(formats[0]);
}

// The first that is offered of those that do. Waiting for the display always is.
VkPresentModeKHR ModeOf(VkPhysicalDevice device, VkSurfaceKHR surface, FrameChange change) {
  // Needs no query, as Vulkan requires every surface that can present to offer this mode.
  if (change == FrameChange::kAtBlank) return VK_PRESENT_MODE_FIFO_KHR;
  uint32_t count = 0;
  vkGetPhysicalDeviceSurfacePresentModesKHR(device, surface, &count, nullptr);
  std::vector<VkPresentModeKHR> modes(count);
  vkGetPhysicalDeviceSurfacePresentModesKHR(device, surface, &count, modes.data());
  const auto is_offered = [&](VkPresentModeKHR mode) {
    return std::ranges::count(modes, mode) > 0;
  };
  if (change == FrameChange::kAtOnce && is_offered(VK_PRESENT_MODE_IMMEDIATE_KHR)) {
    return VK_PRESENT_MODE_IMMEDIATE_KHR;
  }
  // Also reached when immediate presenting was wanted but is not offered: mailbox still does not
  // hold the caller to the display's rate, and FIFO is the last resort.
  return is_offered(VK_PRESENT_MODE_MAILBOX_KHR) ? VK_PRESENT_MODE_MAILBOX_KHR
                                                 : VK_PRESENT_MODE_FIFO_KHR;
}

// The first that is offered: opaque, where the window can be.
VkCompositeAlphaFlagBitsKHR AlphaOf(const VkSurfaceCapabilitiesKHR& capabilities) {
  const VkCompositeAlphaFlagsKHR offered = capabilities.supportedCompositeAlpha;
  // Keeps the lowest set bit: 1010 in binary gives 0010. Opaque is the lowest flag, so it wins
  // whenever it is offered.
  return static_cast<VkCompositeAlphaFlagBitsKHR>(offered & -offered);
}

}  // namespace

std::unique_ptr<DriverImages> DriverImages::Create(CommandQueue& queue, PresentationSurface& window,
                                                   DXGI_SCALING scaling) {
  if (!VulkanInstance::Get().can_present()) return nullptr;
  const uint64_t handle = window.CreateVulkanSurface(VulkanInstance::Get().handle());
  if (!handle) return nullptr;
  const auto surface = reinterpret_cast<VkSurfaceKHR>(handle);
  // Takes over the surface before the check below, so that returning null destroys it through the
  // destructor.
  std::unique_ptr<DriverImages> images(new DriverImages(queue, window, surface, scaling));
  VkBool32 can_present = false;
  const VulkanDevice& vulkan = queue.device().vulkan();
  vkGetPhysicalDeviceSurfaceSupportKHR(vulkan.physical(), vulkan.queue_family(), surface,
                                       &can_present);
  if (can_present) return images;
  Explain("the graphics card cannot draw to the window");
  return nullptr;
}

DriverImages::~DriverImages() {
  Disconnect();
  // The swap chain has to be gone before its surface is destroyed, hence Disconnect first.
  vkDestroySurfaceKHR(VulkanInstance::Get().handle(), surface_, nullptr);
}

VkExtent2D DriverImages::SizeFor(VkExtent2D frame) const {
  constexpr uint32_t kLeftToTheFrames = 0xFFFFFFFF;
  VkSurfaceCapabilitiesKHR capabilities{};
  vkGetPhysicalDeviceSurfaceCapabilitiesKHR(queue_.device().vulkan().physical(), surface_,
                                            &capabilities);
  // Windows normally dictate the size. The special width means that the swap chain decides, and
  // then the frame's own size is taken.
  return capabilities.currentExtent.width == kLeftToTheFrames ? frame : capabilities.currentExtent;
}

VkSemaphore DriverImages::CreateSemaphore() const {
  const VkSemaphoreCreateInfo info{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
  VkSemaphore semaphore = VK_NULL_HANDLE;
  vkCreateSemaphore(queue_.device().vulkan(), &info, nullptr, &semaphore);
  return semaphore;
}

void DriverImages::Disconnect() {
  if (!swap_chain_) return;
  VulkanDevice& vulkan = queue_.device().vulkan();
  // Submitted copies may still use the images and semaphores, which must not be destroyed before
  // they are done.
  vulkan.WaitIdle();
  for (const Slot& slot : slots_) vkDestroySemaphore(vulkan, slot.copied, nullptr);
  slots_.clear();
  vkDestroySwapchainKHR(vulkan, swap_chain_, nullptr);
  swap_chain_ = VK_NULL_HANDLE;
}

// Makes a new swap chain after dropping the old one. On false there is none, and swap_chain_ is
// null, so a later Acquire tries again.
bool DriverImages::Connect(VkExtent2D frame) {
  Disconnect();
  const VulkanDevice& vulkan = queue_.device().vulkan();
  VkSurfaceCapabilitiesKHR capabilities{};
  vkGetPhysicalDeviceSurfaceCapabilitiesKHR(vulkan.physical(), surface_, &capabilities);
  extent_ = SizeFor(frame);
  const std::optional<VkSurfaceFormatKHR> format = FormatOf(vulkan.physical(), surface_);
  // A minimized window can have no area, and a swap chain cannot be made with an empty extent.
  if (extent_.width == 0 || extent_.height == 0 || !format) return false;
  format_ = format->format;

  constexpr uint32_t kWantedImages = 3;
  // A maximum of zero means no limit. With a minimum of 2 and no limit 3 images are asked for,
  // with a maximum of 2 only 2, and with a minimum of 4 it is 4.
  const uint32_t most = capabilities.maxImageCount ? capabilities.maxImageCount : kWantedImages;
  const VkSwapchainCreateInfoKHR info{
      .sType = VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR,
      .surface = surface_,
      .minImageCount = std::max(capabilities.minImageCount, std::min(kWantedImages, most)),
      .imageFormat = format->format,
      .imageColorSpace = format->colorSpace,
      .imageExtent = extent_,
      .imageArrayLayers = 1,
      .imageUsage = VK_IMAGE_USAGE_TRANSFER_DST_BIT,
      .preTransform = capabilities.currentTransform,
      .compositeAlpha = AlphaOf(capabilities),
      .presentMode = ModeOf(vulkan.physical(), surface_, change_),
      .clipped = true,
  };
  if (vkCreateSwapchainKHR(vulkan, &info, nullptr, &swap_chain_) != VK_SUCCESS) {
    swap_chain_ = VK_NULL_HANDLE;
    return false;
  }
  uint32_t count = 0;
  // The driver may make more images than were asked for, so the real count decides how many slots
  // there are.
  vkGetSwapchainImagesKHR(vulkan, swap_chain_, &count, nullptr);
  std::vector<VkImage> images(count);
  vkGetSwapchainImagesKHR(vulkan, swap_chain_, &count, images.data());
  for (VkImage image : images) slots_.push_back({image, CreateSemaphore()});
  return true;
}

void DriverImages::Follow(FrameChange change) {
  // The present mode is fixed when a chain is made, so a change drops it and the next Acquire
  // connects with the new mode.
  if (std::exchange(change_, change) != change) Disconnect();
}

std::optional<uint32_t> DriverImages::Acquire(VkExtent2D frame, VkSemaphore signal) {
  uint32_t index = 0;
  const auto acquire = [&] {
    return vkAcquireNextImageKHR(queue_.device().vulkan(), swap_chain_, kAcquireTimeout, signal,
                                 VK_NULL_HANDLE, &index);
  };
  // Having no chain is treated like an outdated one, so both lead to Connect and one more attempt.
  // A failed acquire leaves the semaphore unsignalled, so it can be used again.
  VkResult result = swap_chain_ ? acquire() : VK_ERROR_OUT_OF_DATE_KHR;
  if (result == VK_ERROR_OUT_OF_DATE_KHR && Connect(frame)) result = acquire();
  // A suboptimal image has been acquired and can be shown; a timeout or any other result skips the
  // frame.
  if (result != VK_SUCCESS && result != VK_SUBOPTIMAL_KHR) return std::nullopt;
  return index;
}

void DriverImages::Show(Image& frame, FrameChange change) {
  const VkExtent2D frame_size = SizeOf(frame);
  // The surface is only asked for its size when a resize is possible.
  if (MayHaveResized(frame_size) && SizeFor(frame_size) != extent_) Disconnect();
  Follow(change);
  std::unique_ptr<Submission> submission = queue_.BeginSubmission();
  if (!submission) return;
  const VkSemaphore acquired = submission->start();
  const std::optional<uint32_t> index = Acquire(frame_size, acquired);
  if (!index) return queue_.Submit(std::move(submission));  // which gives it back

  const Slot& slot = slots_[*index];
  // The copy cannot be recorded inside a rendering pass, so any open one is ended first.
  submission->rendering().Leave();
  Copy(submission->commands(), frame,
       {slot.image, format_, extent_, VK_IMAGE_LAYOUT_PRESENT_SRC_KHR});
  // The copy waits until the image has been acquired and signals the slot's semaphore, on which
  // Present waits in turn.
  queue_.Submit(std::move(submission), acquired, slot.copied);
  // On a lost device the semaphore may never be signalled, so nothing is presented.
  if (FAILED(queue_.device().GetDeviceRemovedReason())) return;
  // Some drivers call every frame suboptimal, whatever the swap chain: it was shown all the same.
  const VkResult result = queue_.device().vulkan().Present(swap_chain_, *index, slot.copied);
  if (result == VK_ERROR_OUT_OF_DATE_KHR) Disconnect();
}

}  // namespace platform::graphics
