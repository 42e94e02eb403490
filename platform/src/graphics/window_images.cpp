/*
 * Chooses how frames reach a window and holds what the implementations share. Create picks between
 * a canvas and the driver's images, MayHaveResized tells when a size has to be asked for anew, and
 * Copy brings a frame into a target image. Copy only records commands, so the frame and the target
 * must last until those have run.
 */
#include "window_images.h"

#include <algorithm>

#include "canvas_images.h"
#include "command_queue.h"
#include "device.h"
#include "driver_images.h"

namespace platform::graphics {
namespace {

constexpr VkImageSubresourceRange kWhole{VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
constexpr VkImageSubresourceLayers kLayers{VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};

// Waits for all earlier writes and holds back all later work, so the same barrier serves before,
// between and after the transfers in Copy. Coming from the undefined layout lets the driver drop
// the old contents.
void ChangeLayout(VkCommandBuffer commands, VkImage image, VkImageLayout from, VkImageLayout to) {
  const VkImageMemoryBarrier2 barrier{
      .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
      .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
      .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .dstAccessMask = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT,
      .oldLayout = from,
      .newLayout = to,
      .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
      .image = image,
      .subresourceRange = kWhole,
  };
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .imageMemoryBarrierCount = 1,
      .pImageMemoryBarriers = &barrier,
  };
  vkCmdPipelineBarrier2(commands, &dependency);
}

}  // namespace

// A driver without a card may send every frame through the display's socket.
std::unique_ptr<WindowImages> WindowImages::Create(CommandQueue& queue, PresentationSurface& window,
                                                   DXGI_SCALING scaling) {
  if (queue.device().vulkan().abilities().draws_on_processor) {
    if (std::unique_ptr<WindowCanvas> canvas = window.OpenCanvas()) {
      return std::make_unique<CanvasImages>(queue, window, scaling, std::move(canvas));
    }
  }
  // Also taken when the window gives no canvas.
  return DriverImages::Create(queue, window, scaling);
}

bool WindowImages::MayHaveResized(VkExtent2D frame) {
  const uint32_t resizes = window_.resize_count();
  // The remembered size starts at 0 x 0, so a first frame of 800 x 600 returns true even with no
  // resize counted; the same frame again returns false. A change is told once, so the caller must
  // act on it.
  if (resizes == seen_resizes_ && frame == seen_frame_) return false;
  seen_resizes_ = resizes;
  seen_frame_ = frame;
  return true;
}

void WindowImages::Copy(VkCommandBuffer commands, const Image& frame, const Target& target) const {
  ChangeLayout(commands, target.image, VK_IMAGE_LAYOUT_UNDEFINED,
               VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
  const VkExtent3D size = frame.info().extent;
  // A plain copy neither scales nor converts formats, so both must match; a blit does either.
  if (SizeOf(frame) == target.extent && frame.info().format == target.format) {
    const VkImageCopy region{kLayers, {}, kLayers, {}, size};
    vkCmdCopyImage(commands, frame.handle(), VK_IMAGE_LAYOUT_GENERAL, target.image,
                   VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, 1, &region);
  } else {
    VkOffset3D from{static_cast<int32_t>(size.width), static_cast<int32_t>(size.height), 1};
    VkOffset3D to{static_cast<int32_t>(target.extent.width),
                  static_cast<int32_t>(target.extent.height), 1};
    // Both rectangles become the common part: a frame of 800 x 600 in a window of 1000 x 500 gives
    // 800 x 500 on both sides, so nothing is scaled.
    if (scaling_ == DXGI_SCALING_NONE) {
      // A window that has just grown is black where the frame does not reach.
      from = to = {std::min(from.x, to.x), std::min(from.y, to.y), 1};
      const VkClearColorValue black{.float32 = {0, 0, 0, 1}};
      vkCmdClearColorImage(commands, target.image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, &black, 1,
                           &kWhole);
      // The clear and the blit write the same image: without a barrier between them the black
      // could land over the frame.
      ChangeLayout(commands, target.image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL,
                   VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    }
    const VkImageBlit region{kLayers, {{}, from}, kLayers, {{}, to}};
    vkCmdBlitImage(commands, frame.handle(), VK_IMAGE_LAYOUT_GENERAL, target.image,
                   VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, 1, &region,
                   scaling_ == DXGI_SCALING_NONE ? VK_FILTER_NEAREST : VK_FILTER_LINEAR);
  }
  ChangeLayout(commands, target.image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, target.shown_layout);
}

}  // namespace platform::graphics
