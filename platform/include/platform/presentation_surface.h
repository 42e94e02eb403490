// Where a swap chain shows its frames: the window layer's side of a window.
#pragma once

#include <cstdint>

#include "platform/types.h"

namespace platform {

class PresentationSurface {
 public:
  virtual ~PresentationSurface() = default;

  // Makes a VkSurfaceKHR for a VkInstance; 0 when the window cannot be drawn to. Then, and for a
  // window without a display, the swap chain's frames stay in its buffers.
  virtual uint64_t CreateVulkanSurface(void* instance) = 0;
};

}  // namespace platform

// A window, as the graphics device knows it. It has to outlive the swap chains made for it.
using HWND = platform::PresentationSurface*;
