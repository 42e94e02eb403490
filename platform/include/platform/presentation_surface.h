// Where a swap chain shows its frames: the window layer's side of a window.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

#include "platform/types.h"

namespace platform {

// A way into a window for pictures that lie in memory. It belongs to no thread.
class WindowCanvas {
 public:
  virtual ~WindowCanvas() = default;

  virtual SIZE Size() = 0;
  // Pixels are blue, green, red and a byte that counts for nothing. Returns when they are no longer
  // needed. One call at a time.
  virtual void Put(const uint8_t* pixels, size_t row_size, SIZE size) = 0;
};

class PresentationSurface {
 public:
  virtual ~PresentationSurface() = default;

  // Makes a VkSurfaceKHR for a VkInstance; 0 when the window cannot be drawn to. Then, and for a
  // window without a display, the swap chain's frames stay in its buffers.
  virtual uint64_t CreateVulkanSurface(void* instance) = 0;
  // Null where drivers without a graphics card show frames just as fast.
  virtual std::unique_ptr<WindowCanvas> OpenCanvas() { return nullptr; }

  // Those who present count on a frame to stay, but some window servers forget what was covered.
  // So the swap chain says how to show it again. Both belong to the window's thread.
  void SetFrameRepeater(std::function<void()> repeater) { frame_repeater_ = std::move(repeater); }
  void ShowLastFrameAgain() const {
    if (frame_repeater_) frame_repeater_();
  }

  // The swap chain asks for the window's size only after it has changed.
  void CountResize() { ++resize_count_; }
  uint32_t resize_count() const { return resize_count_; }

 private:
  std::atomic<uint32_t> resize_count_ = 0;
  std::function<void()> frame_repeater_;
};

}  // namespace platform

// A window, as the graphics device knows it. It has to outlive the swap chains made for it.
using HWND = platform::PresentationSurface*;
