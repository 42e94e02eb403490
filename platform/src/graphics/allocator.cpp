#include "allocator.h"

#include <algorithm>

#include "platform/rounding.h"

namespace platform::graphics {
namespace {

constexpr VkDeviceSize kBlockSize = 32 << 20;
constexpr VkDeviceSize kLargestShared = kBlockSize / 4;

constexpr VkMemoryPropertyFlags kFast = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
constexpr VkMemoryPropertyFlags kMapped =
    VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
constexpr VkMemoryPropertyFlags kCached = VK_MEMORY_PROPERTY_HOST_CACHED_BIT;

struct Properties {
  VkMemoryPropertyFlags needed;
  VkMemoryPropertyFlags preferred;
};

constexpr Properties PropertiesOf(MemoryKind kind) {
  switch (kind) {
    case MemoryKind::kUpload:
      return {kMapped, 0};
    case MemoryKind::kReadback:
      return {kMapped, kCached};
    default:
      return {0, kFast};
  }
}

// Types with other properties are for uses that have to be enabled.
constexpr bool Suits(VkMemoryPropertyFlags offered, VkMemoryPropertyFlags wanted) {
  return (offered & wanted) == wanted && !(offered & ~(kFast | kMapped | kCached));
}

}  // namespace

Allocation Allocator::Block::Take(const VkMemoryRequirements& needs) {
  for (auto gap = gaps.begin(); gap != gaps.end(); ++gap) {
    const auto [start, end] = *gap;
    const VkDeviceSize offset = RoundUp(start, needs.alignment);
    if (offset + needs.size > end) continue;
    gaps.erase(gap);
    if (start < offset) gaps.emplace(start, offset);
    if (offset + needs.size < end) gaps.emplace(offset + needs.size, end);
    return {whole.memory, offset, needs.size, whole.data ? whole.data + offset : nullptr};
  }
  return {};
}

void Allocator::Block::Give(const Allocation& allocation) {
  const auto gap = gaps.emplace(allocation.offset, allocation.offset + allocation.size).first;
  const auto join_next = [&](auto left) {
    const auto right = std::next(left);
    if (right == gaps.end() || left->second != right->first) return;
    left->second = right->second;
    gaps.erase(right);
  };
  join_next(gap);
  if (gap != gaps.begin()) join_next(std::prev(gap));
}

bool Allocator::Block::is_unused() const {
  return !gaps.empty() && gaps.begin()->second - gaps.begin()->first == whole.size;
}

Allocator::~Allocator() {
  for (const Block& block : blocks_) vkFreeMemory(vulkan_, block.whole.memory, nullptr);
}

Allocation Allocator::Allocate(const VkMemoryRequirements& needs, MemoryKind kind) {
  const VkPhysicalDeviceMemoryProperties& memory = vulkan_.abilities().memory;
  const auto [needed, preferred] = PropertiesOf(kind);
  const std::lock_guard lock(mutex_);
  uint32_t untried = needs.memoryTypeBits;
  for (const VkMemoryPropertyFlags wanted : {needed | preferred, needed}) {
    for (uint32_t type = 0; type < memory.memoryTypeCount; ++type) {
      if (!(untried >> type & 1) || !Suits(memory.memoryTypes[type].propertyFlags, wanted)) {
        continue;
      }
      untried &= ~(1u << type);
      const Allocation allocation = AllocateOfType(needs, kind, type);
      if (allocation.memory) return allocation;
    }
  }
  return {};
}

Allocation Allocator::AllocateOfType(const VkMemoryRequirements& needs, MemoryKind kind,
                                     uint32_t type) {
  Block* added = nullptr;
  if (needs.size <= kLargestShared) {
    for (Block& block : blocks_) {
      if (block.type != type || block.kind != kind) continue;
      const Allocation allocation = block.Take(needs);
      if (allocation.memory) return allocation;
    }
    added = AddBlock(kBlockSize, kind, type);
  }
  if (!added) added = AddBlock(needs.size, kind, type);
  return added ? added->Take(needs) : Allocation{};
}

Allocator::Block* Allocator::AddBlock(VkDeviceSize size, MemoryKind kind, uint32_t type) {
  const VkPhysicalDeviceMemoryProperties& memory = vulkan_.abilities().memory;
  if (size > memory.memoryHeaps[memory.memoryTypes[type].heapIndex].size ||
      blocks_.size() >= vulkan_.limits().maxMemoryAllocationCount) {
    return nullptr;
  }
  const VkMemoryAllocateFlagsInfo flags{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_FLAGS_INFO,
      .flags = VK_MEMORY_ALLOCATE_DEVICE_ADDRESS_BIT,
  };
  const VkMemoryAllocateInfo info{
      .sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO,
      .pNext = kind == MemoryKind::kImage ? nullptr : &flags,
      .allocationSize = size,
      .memoryTypeIndex = type,
  };
  VkDeviceMemory handle = VK_NULL_HANDLE;
  if (vkAllocateMemory(vulkan_, &info, nullptr, &handle) != VK_SUCCESS) return nullptr;
  void* data = nullptr;
  if (PropertiesOf(kind).needed == kMapped &&
      vkMapMemory(vulkan_, handle, 0, VK_WHOLE_SIZE, 0, &data) != VK_SUCCESS) {
    vkFreeMemory(vulkan_, handle, nullptr);
    return nullptr;
  }
  blocks_.push_back({{handle, 0, size, static_cast<uint8_t*>(data)}, type, kind, {{0, size}}});
  return &blocks_.back();
}

void Allocator::Free(const Allocation& allocation) {
  if (!allocation.memory) return;
  const std::lock_guard lock(mutex_);
  const auto block = std::find_if(blocks_.begin(), blocks_.end(), [&](const Block& each) {
    return each.whole.memory == allocation.memory;
  });
  block->Give(allocation);
  if (!block->is_unused()) return;
  // One spare block of a kind stays, so that a short-lived resource does not cost one each time.
  const auto is_spare = [&](const Block& each) {
    return each.kind == block->kind && each.is_unused();
  };
  if (block->whole.size == kBlockSize &&
      std::count_if(blocks_.begin(), blocks_.end(), is_spare) == 1) {
    return;
  }
  vkFreeMemory(vulkan_, block->whole.memory, nullptr);
  blocks_.erase(block);
}

}  // namespace platform::graphics
