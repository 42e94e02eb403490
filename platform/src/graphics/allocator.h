// The driver's memory. It gives only some thousand allocations, fewer than a game has textures, so
// small resources share blocks.
#pragma once

#include <list>
#include <map>
#include <mutex>
#include <optional>

#include "vulkan_device.h"

namespace platform::graphics {

// Images are apart from buffers: the two must not be close neighbours.
enum class MemoryKind : uint8_t { kDevice, kUpload, kReadback, kImage };

struct Allocation {
  VkDeviceMemory memory = VK_NULL_HANDLE;  // null: none
  VkDeviceSize offset = 0;
  VkDeviceSize size = 0;
  uint8_t* data = nullptr;  // of upload and readback memory
};

class Allocator {
 public:
  explicit Allocator(const VulkanDevice& vulkan) : vulkan_(vulkan) {}
  ~Allocator();

  // From the memory that suits the kind best, or from slower memory when that is full.
  Allocation Allocate(const VkMemoryRequirements& needs, MemoryKind kind);
  void Free(const Allocation& allocation);

 private:
  struct Block {
    Allocation whole;
    uint32_t type;
    MemoryKind kind;
    std::map<VkDeviceSize, VkDeviceSize> gaps;  // from their starts to their ends

    Allocation Take(const VkMemoryRequirements& needs);
    void Give(const Allocation& allocation);
    bool is_unused() const;
  };

  Allocation AllocateOfType(const VkMemoryRequirements& needs, MemoryKind kind, uint32_t type);
  Block* AddBlock(VkDeviceSize size, MemoryKind kind, uint32_t type);

  const VulkanDevice& vulkan_;
  std::mutex mutex_;
  std::list<Block> blocks_;
};

}  // namespace platform::graphics
