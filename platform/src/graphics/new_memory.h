// The first state of memory that no command has touched yet.
#pragma once

#include <memory>

#include "gpu_memory.h"

namespace platform::graphics {

class Device;
class Submission;

struct NewMemory {
  std::weak_ptr<Buffer> buffer;  // to be zeroed
  std::weak_ptr<Image> image;
  VkImageAspectFlags aspects = 0;
  bool zeroed = false;
};

// Brings all that the device has made since the last submission into it. False without memory.
bool InitializeNewMemory(Device& device, Submission& submission);

}  // namespace platform::graphics
