/*
 * Cuts allocations out of larger blocks of device memory and takes them back. Allocate goes
 * through the memory types in order of preference; for each, AllocateOfType looks for a gap and
 * fetches a new block from the driver if none serves. Free joins the returned piece with its
 * neighbours and gives back blocks that became empty. Every gap is entered twice, by start in its
 * block and by size in gaps_, and AddGap and RemoveGap keep the two in step. Allocate and Free
 * hold the mutex for the private methods, which do not lock.
 */
#include "allocator.h"

#include <algorithm>

#include "platform/rounding.h"

namespace platform::graphics {
namespace {

constexpr VkDeviceSize kBlockSize = 32 << 20;
// Up to 8 MiB, a request shares a block of 32 MiB. Anything larger gets a block of just its own
// size.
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
      // The processor reads uncached memory slowly, so cached memory is tried first for what it
      // reads back.
      return {kMapped, kCached};
    default:
      return {0, kFast};
  }
}

// Types with other properties are for uses that have to be enabled.
constexpr bool Suits(VkMemoryPropertyFlags offered, VkMemoryPropertyFlags wanted) {
  // More of the known flags do no harm: upload memory may be device local, too. A lazily allocated
  // or protected type is refused.
  return (offered & wanted) == wanted && !(offered & ~(kFast | kMapped | kCached));
}

}  // namespace

// Blocks go whole, whatever is still allocated from them, so no allocation may be in use any more.
Allocator::~Allocator() {
  for (const Block& block : blocks_) vkFreeMemory(vulkan_, block.whole.memory, nullptr);
}

Allocation Allocator::Allocate(VkMemoryRequirements needs, MemoryKind kind) {
  const VkPhysicalDeviceMemoryProperties& memory = vulkan_.abilities().memory;
  const auto [needed, preferred] = PropertiesOf(kind);
  // Or slivers would stay between neighbours, which serve nobody and are looked at by everyone.
  needs.size = RoundUp(needs.size, needs.alignment);
  const std::lock_guard lock(mutex_);
  uint32_t untried = needs.memoryTypeBits;
  for (const VkMemoryPropertyFlags wanted : {needed | preferred, needed}) {
    for (uint32_t type = 0; type < memory.memoryTypeCount; ++type) {
      if (!(untried >> type & 1) || !Suits(memory.memoryTypes[type].propertyFlags, wanted)) {
        continue;
      }
      // A type that fails in the first pass is not tried again in the second, which is for types
      // without the preferred flags.
      untried &= ~(1u << type);
      const Allocation allocation = AllocateOfType(needs, kind, type);
      if (allocation.memory) return allocation;
    }
  }
  return {};
}

Allocation Allocator::AllocateOfType(const VkMemoryRequirements& needs, MemoryKind kind,
                                     uint32_t type) {
  if (needs.size <= kLargestShared) {
    const Allocation allocation = TakeFromGap(needs, kind, type);
    if (allocation.memory) return allocation;
    if (AddBlock(kBlockSize, kind, type)) return TakeFromGap(needs, kind, type);
  }
  // Also the last resort for small requests when 32 MiB cannot be had. Gaps of equal size are
  // sorted by start, so one that begins at 0, like the new block's, is met first and alignment
  // cannot spoil the fit.
  return AddBlock(needs.size, kind, type) ? TakeFromGap(needs, kind, type) : Allocation{};
}

Allocation Allocator::TakeFromGap(const VkMemoryRequirements& needs, MemoryKind kind,
                                  uint32_t type) {
  // The smallest gap may begin at the wrong place; one of the second size serves wherever it does.
  for (const VkDeviceSize size : {needs.size, needs.size + needs.alignment - 1}) {
    // The key's start and block are zero, so it sorts before all gaps of this size.
    const auto found = gaps_.lower_bound({kind, type, size});
    if (found == gaps_.end() || found->kind != kind || found->type != type) break;
    // A copy, because RemoveGap erases the entry that the iterator points to.
    const Gap gap = *found;
    const VkDeviceSize start = RoundUp(gap.start, needs.alignment);
    const VkDeviceSize end = start + needs.size;
    if (end > gap.start + gap.size) continue;
    RemoveGap(*gap.block, gap.start);
    AddGap(*gap.block, gap.start, start);
    AddGap(*gap.block, end, gap.start + gap.size);
    const Allocation& whole = gap.block->whole;
    return {whole.memory, start, needs.size, whole.data ? whole.data + start : nullptr};
  }
  return {};
}

void Allocator::AddGap(Block& block, VkDeviceSize start, VkDeviceSize end) {
  if (start == end) return;
  block.gaps.emplace(start, end);
  gaps_.insert({block.kind, block.type, end - start, start, &block});
}

void Allocator::RemoveGap(Block& block, VkDeviceSize start) {
  const auto gap = block.gaps.find(start);
  // The key has to be rebuilt with all five members as AddGap made it, or the entry would stay
  // behind.
  gaps_.erase({block.kind, block.type, gap->second - start, start, &block});
  block.gaps.erase(gap);
}

bool Allocator::AddBlock(VkDeviceSize size, MemoryKind kind, uint32_t type) {
  const VkPhysicalDeviceMemoryProperties& memory = vulkan_.abilities().memory;
  if (size > memory.memoryHeaps[memory.memoryTypes[type].heapIndex].size ||
      blocks_.size() >= vulkan_.limits().maxMemoryAllocationCount) {
    return false;
  }
  // Memory behind buffers whose address shaders use must be allocated with this flag. Images have
  // no such address.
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
  if (vkAllocateMemory(vulkan_, &info, nullptr, &handle) != VK_SUCCESS) return false;
  void* data = nullptr;
  // Mapped once for the block's whole life; allocations get pointers into this mapping.
  if (PropertiesOf(kind).needed == kMapped &&
      vkMapMemory(vulkan_, handle, 0, VK_WHOLE_SIZE, 0, &data) != VK_SUCCESS) {
    vkFreeMemory(vulkan_, handle, nullptr);
    return false;
  }
  // Gaps point to their blocks, which a list never moves.
  blocks_.push_back({{handle, 0, size, static_cast<uint8_t*>(data)}, type, kind, {}});
  AddGap(blocks_.back(), 0, size);
  return true;
}

// The allocation must come from this allocator, since its block is looked up by the memory handle.
void Allocator::Free(const Allocation& allocation) {
  if (!allocation.memory) return;
  const std::lock_guard lock(mutex_);
  const auto block = std::ranges::find(blocks_, allocation.memory,
                                       [](const Block& each) { return each.whole.memory; });
  VkDeviceSize start = allocation.offset;
  VkDeviceSize end = start + allocation.size;
  // With gaps 0–256 and 512–1024, freeing 256–512 takes both out and enters 0–1024. Erasing the
  // gap before leaves this iterator valid.
  const auto next = block->gaps.lower_bound(start);
  if (next != block->gaps.begin() && std::prev(next)->second == start) {
    start = std::prev(next)->first;
    RemoveGap(*block, start);
  }
  if (next != block->gaps.end() && next->first == end) {
    end = next->second;
    RemoveGap(*block, next->first);
  }
  AddGap(*block, start, end);
  if (!block->is_unused()) return;

  // One spare block of a kind stays, so that a short-lived resource does not cost one each time.
  const auto is_spare = [&](const Block& each) {
    return each.kind == block->kind && each.is_unused();
  };
  // The count includes this block, so 1 means that no other is spare.
  if (block->whole.size == kBlockSize && std::ranges::count_if(blocks_, is_spare) == 1) return;
  // The gap has to leave gaps_ before the block goes, as it points there.
  RemoveGap(*block, 0);
  vkFreeMemory(vulkan_, block->whole.memory, nullptr);
  blocks_.erase(block);
}

}  // namespace platform::graphics
