// The images that a graphics card's driver shares with the window server.
#pragma once

#include <optional>
#include <vector>

#include "window_images.h"

namespace platform::graphics {

class DriverImages final : public WindowImages {
 public:
  // Null when the window has no display.
  static std::unique_ptr<DriverImages> Create(CommandQueue& queue, PresentationSurface& window,
                                              DXGI_SCALING scaling);
  ~DriverImages() override;

  VkExtent2D SizeFor(VkExtent2D frame) const override;
  void Show(Image& frame, FrameChange change) override;

 private:
  // Both members are bare handles, so clearing slots_ destroys neither the image nor the
  // semaphore.
  struct Slot {
    VkImage image;
    VkSemaphore copied;
  };

  DriverImages(CommandQueue& queue, PresentationSurface& window, VkSurfaceKHR surface,
               DXGI_SCALING scaling)
      : WindowImages(queue, window, scaling), surface_(surface) {}

  void Follow(FrameChange change);
  std::optional<uint32_t> Acquire(VkExtent2D frame, VkSemaphore signal);
  bool Connect(VkExtent2D frame);
  void Disconnect();
  VkSemaphore CreateSemaphore() const;

  // Const, so one surface serves the object for its whole life, while the swap chain, its format,
  // its size and its slots can be replaced.
  const VkSurfaceKHR surface_;
  // The constructor stores the surface and sets up no swap chain, so this starts null, with an
  // undefined format and an extent of 0 by 0.
  VkSwapchainKHR swap_chain_ = VK_NULL_HANDLE;
  VkFormat format_ = VK_FORMAT_UNDEFINED;
  VkExtent2D extent_{};
  FrameChange change_ = FrameChange::kNewestAtBlank;
  std::vector<Slot> slots_;
};

}  // namespace platform::graphics
