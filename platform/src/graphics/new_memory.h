// The first state of memory that no command has touched yet.
#pragma once

#include <memory>
#include <span>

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

// Records the initialisation into the submission, outside of rendering. False without memory.
bool InitializeNewMemory(Device& device, Submission& submission, std::span<const NewMemory> made);

}  // namespace platform::graphics
