// The driver's memory. It gives only some thousand allocations, fewer than a game has textures, so
// small resources share blocks.
#pragma once

#include <list>
#include <map>
#include <mutex>
#include <set>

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
  Allocation Allocate(VkMemoryRequirements needs, MemoryKind kind);
  void Free(const Allocation& allocation);

 private:
  struct Block {
    bool is_unused() const {
      return !gaps.empty() && gaps.begin()->second - gaps.begin()->first == whole.size;
    }

    Allocation whole;
    uint32_t type;
    MemoryKind kind;
    std::map<VkDeviceSize, VkDeviceSize> gaps;  // from their starts to their ends
  };

  struct Gap {
    auto operator<=>(const Gap&) const = default;

    MemoryKind kind;
    uint32_t type;
    VkDeviceSize size;
    VkDeviceSize start;
    Block* block;
  };

  Allocation AllocateOfType(const VkMemoryRequirements& needs, MemoryKind kind, uint32_t type);
  Allocation TakeFromGap(const VkMemoryRequirements& needs, MemoryKind kind, uint32_t type);
  bool AddBlock(VkDeviceSize size, MemoryKind kind, uint32_t type);

  void AddGap(Block& block, VkDeviceSize start, VkDeviceSize end);
  void RemoveGap(Block& block, VkDeviceSize start);

  const VulkanDevice& vulkan_;
  std::mutex mutex_;
  std::list<Block> blocks_;
  std::set<Gap> gaps_;  // of all blocks, so that the smallest that serves is found at once
};

}  // namespace platform::graphics
