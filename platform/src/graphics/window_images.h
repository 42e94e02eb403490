// A window's side of presenting: the images that its window server shows.
#pragma once

#include <memory>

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
  virtual ~WindowImages() = default;

  // Some windows leave their size to the frames.
  virtual VkExtent2D SizeFor(VkExtent2D frame) const = 0;

  // Copies the frame into the window, or drops it while the window cannot be drawn to.
  virtual void Show(Image& frame, FrameChange change) = 0;

 protected:
  struct Target {
    VkImage image;
    VkFormat format;
    VkExtent2D extent;
    VkImageLayout shown_layout;
  };

  WindowImages(CommandQueue& queue, const PresentationSurface& window, DXGI_SCALING scaling)
      : queue_(queue), window_(window), scaling_(scaling) {}

  // Since the last call. Not every driver tells that the window has another size, and asking takes
  // a round trip to the window server.
  bool MayHaveResized(VkExtent2D frame);
  void Copy(VkCommandBuffer commands, const Image& frame, const Target& target) const;

  CommandQueue& queue_;

 private:
  const PresentationSurface& window_;
  const DXGI_SCALING scaling_;
  uint32_t seen_resizes_ = 0;
  VkExtent2D seen_frame_{};
};

inline bool operator==(VkExtent2D a, VkExtent2D b) {
  return a.width == b.width && a.height == b.height;
}

inline VkExtent2D SizeOf(const Image& frame) {
  return {frame.info().extent.width, frame.info().extent.height};
}

}  // namespace platform::graphics
