// A window's side of presenting: the images that its window server shows.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "gpu_memory.h"
#include "platform/dxgi.h"

namespace platform::graphics {

class CommandQueue;

// When a frame takes the place of the one before.
enum class FrameChange {
  kAtBlank,  // and every frame is shown
  kNewestAtBlank,
  kAtOnce,  // also in the middle of the picture, which may tear
};

class WindowImages {
 public:
  // Null when the window has no display.
  static std::unique_ptr<WindowImages> Create(CommandQueue& queue, PresentationSurface& window,
                                              DXGI_SCALING scaling);
  ~WindowImages();

  // Some windows leave their size to the frames.
  VkExtent2D SizeFor(VkExtent2D frame) const;

  // Copies the frame into the window, or drops it while the window cannot be drawn to.
  void Show(Image& frame, FrameChange change);

 private:
  struct Slot {
    VkImage image;
    VkSemaphore copied;
  };

  WindowImages(CommandQueue& queue, PresentationSurface& window, VkSurfaceKHR surface,
               DXGI_SCALING scaling);

  void FollowSize(VkExtent2D frame);
  void Follow(FrameChange change);
  std::optional<uint32_t> Acquire(VkExtent2D frame, VkSemaphore signal);
  bool Connect(VkExtent2D frame);
  void Disconnect();
  VkSemaphore CreateSemaphore() const;
  void Copy(VkCommandBuffer commands, const Image& frame, VkImage target) const;

  CommandQueue& queue_;
  const PresentationSurface& window_;
  const VkSurfaceKHR surface_;
  const DXGI_SCALING scaling_;
  VkSwapchainKHR swap_chain_ = VK_NULL_HANDLE;
  VkFormat format_ = VK_FORMAT_UNDEFINED;
  VkExtent2D extent_{};
  FrameChange change_ = FrameChange::kNewestAtBlank;
  std::vector<Slot> slots_;
  // When the window was last asked for its size.
  uint32_t seen_resizes_ = 0;
  VkExtent2D seen_frame_{};
};

}  // namespace platform::graphics
