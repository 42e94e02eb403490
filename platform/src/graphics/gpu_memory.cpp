/*
 * Creates buffers and images, gives them memory from the context's allocator and caches their
 * views. A buffer goes through Begin and then Bind, which allocates and takes the address;
 * reserved buffers skip Bind and take an address without memory. TakeAddress enters the buffer in
 * BufferAddresses, where raw addresses are looked up, and RecentBuffers is a small cache in front
 * of that. Handles and allocations are stored in the object as soon as they exist, so dropping a
 * half-made one releases them.
 */
#include "gpu_memory.h"

#include <algorithm>
#include <cstring>

#include "platform/d3d12.h"
#include "platform/rounding.h"

namespace platform::graphics {
namespace {

constexpr VkDeviceSize kTileSize = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
constexpr VkBufferCreateFlags kReserved = VK_BUFFER_CREATE_SPARSE_BINDING_BIT |
                                          VK_BUFFER_CREATE_SPARSE_RESIDENCY_BIT |
                                          VK_BUFFER_CREATE_SPARSE_ALIASED_BIT;

}  // namespace

void BufferAddresses::Add(Buffer* buffer) {
  const std::lock_guard lock(mutex_);
  const auto place = std::upper_bound(
      buffers_.begin(), buffers_.end(), buffer->address(),
      [](VkDeviceAddress address, const Buffer* each) { return address < each->address(); });
  buffers_.insert(place, buffer);
  ++version_;
}

void BufferAddresses::Remove(Buffer* buffer) {
  const std::lock_guard lock(mutex_);
  std::erase(buffers_, buffer);
  ++version_;
}

const Buffer* BufferAddresses::Find(VkDeviceAddress address) const {
  const std::shared_lock lock(mutex_);
  // Finds the first buffer beyond the address and steps back one, which needs the order that Add
  // keeps. With 0x100 bytes at 0x1000 and another buffer at 0x2000, 0x10ff gives the first, while
  // 0x1100, just past its end, gives null.
  const auto next = std::upper_bound(
      buffers_.begin(), buffers_.end(), address,
      [](VkDeviceAddress wanted, const Buffer* each) { return wanted < each->address(); });
  if (next == buffers_.begin()) return nullptr;
  const Buffer* buffer = *(next - 1);
  return address - buffer->address() < buffer->size() ? buffer : nullptr;
}

const Buffer* RecentBuffers::Find(VkDeviceAddress address) {
  if (!address) return nullptr;
  // Read before the search: should a buffer come or go meanwhile, the stored version is already
  // old and the next call clears the cache. Clearing matters because the entries are bare
  // pointers, which do not keep their buffers alive.
  const uint64_t version = addresses_.version();
  if (version != version_) {
    version_ = version;
    buffers_.fill(nullptr);
  }
  for (const Buffer* buffer : buffers_) {
    // An address below the buffer wraps round to a huge difference, so one comparison tests both
    // ends.
    if (buffer && address - buffer->address() < buffer->size()) return buffer;
  }
  // Overwrites the eight entries in turn, the ninth search replacing the first. An address that is
  // not found stores null and is searched for again next time.
  return buffers_[next_++ % buffers_.size()] = addresses_.Find(address);
}

std::shared_ptr<Buffer> Buffer::Create(MemoryContext& context, MemoryKind kind, VkDeviceSize size) {
  std::shared_ptr<Buffer> buffer = Begin(context, size, 0);
  if (!buffer) return nullptr;
  // Callers count on addresses that are aligned like the offsets that they add.
  VkMemoryRequirements needs = buffer->Needs();
  // Vulkan's alignments are powers of two, so the larger of the two satisfies both: 256 becomes
  // 512, and 4096 stays.
  needs.alignment = std::max<VkDeviceSize>(needs.alignment, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
  return buffer->Bind(needs, kind) ? buffer : nullptr;
}

std::shared_ptr<Buffer> Buffer::CreateReserved(MemoryContext& context, VkDeviceSize size) {
  std::shared_ptr<Buffer> buffer = Begin(context, RoundUp(size, kTileSize), kReserved);
  // Tiles start at multiples of 64 KiB, and each such offset must suit the driver's alignment: 4
  // KiB divides a tile, while 128 KiB would not and gives null.
  if (!buffer || kTileSize % buffer->Needs().alignment) return nullptr;
  buffer->TakeAddress();
  return buffer;
}

std::shared_ptr<Buffer> Buffer::CreateTiles(MemoryContext& context, VkDeviceSize size) {
  // Made only to learn which memory types sparse buffers accept; masking with them below lets the
  // tiles be bound to reserved buffers. It takes no address and is destroyed when the function
  // returns.
  const std::shared_ptr<Buffer> any_reserved = Begin(context, kTileSize, kReserved);
  std::shared_ptr<Buffer> buffer = Begin(context, RoundUp(size, kTileSize), 0);
  if (!any_reserved || !buffer) return nullptr;
  VkMemoryRequirements needs = buffer->Needs();
  needs.alignment = std::max(needs.alignment, kTileSize);
  needs.memoryTypeBits &= any_reserved->Needs().memoryTypeBits;
  return buffer->Bind(needs, MemoryKind::kDevice) ? buffer : nullptr;
}

std::shared_ptr<Buffer> Buffer::Begin(MemoryContext& context, VkDeviceSize size,
                                      VkBufferCreateFlags flags) {
  std::shared_ptr<Buffer> buffer(new Buffer(context));
  buffer->size_ = size;
  const VkBufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
      .flags = flags,
      .size = size,
      .usage = VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT |
               VK_BUFFER_USAGE_UNIFORM_TEXEL_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_TEXEL_BUFFER_BIT |
               VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_BUFFER_BIT |
               VK_BUFFER_USAGE_INDEX_BUFFER_BIT | VK_BUFFER_USAGE_VERTEX_BUFFER_BIT |
               VK_BUFFER_USAGE_SHADER_DEVICE_ADDRESS_BIT,
  };
  return vkCreateBuffer(context.vulkan, &info, nullptr, &buffer->handle_) == VK_SUCCESS ? buffer
                                                                                        : nullptr;
}

VkMemoryRequirements Buffer::Needs() const {
  VkMemoryRequirements needs;
  vkGetBufferMemoryRequirements(context_.vulkan, handle_, &needs);
  return needs;
}

bool Buffer::Bind(const VkMemoryRequirements& needs, MemoryKind kind) {
  allocation_ = context_.allocator.Allocate(needs, kind);
  if (!allocation_.memory || vkBindBufferMemory(context_.vulkan, handle_, allocation_.memory,
                                                allocation_.offset) != VK_SUCCESS) {
    return false;
  }
  TakeAddress();
  return true;
}

// Needs size_ to be set and, except for sparse buffers, memory to be bound. The address must be
// stored before Add, which sorts by it.
void Buffer::TakeAddress() {
  const VkBufferDeviceAddressInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_DEVICE_ADDRESS_INFO,
      .buffer = handle_,
  };
  address_ = vkGetBufferDeviceAddress(context_.vulkan, &info);
  context_.addresses.Add(this);
}

Buffer::~Buffer() {
  // The buffer leaves the list first, so that Find can no longer return it. Views go before the
  // buffer they look at, and the memory goes last.
  if (address_) context_.addresses.Remove(this);
  context_.lives.End(life_);
  for (const auto& [key, view] : views_) vkDestroyBufferView(context_.vulkan, view, nullptr);
  vkDestroyBuffer(context_.vulkan, handle_, nullptr);
  context_.allocator.Free(allocation_);
}

VkBufferView Buffer::TexelView(VkFormat format, VkDeviceSize offset, VkDeviceSize size) {
  // Held through creation, so that two threads cannot make the same view twice. Views last as long
  // as the buffer, and a failed one is not stored, so the next call tries again.
  const std::lock_guard lock(views_mutex_);
  const ViewKey key{format, offset, size};
  const auto found = views_.find(key);
  if (found != views_.end()) return found->second;
  const VkBufferViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_VIEW_CREATE_INFO,
      .buffer = handle_,
      .format = format,
      .offset = offset,
      .range = size,
  };
  VkBufferView view = VK_NULL_HANDLE;
  if (vkCreateBufferView(context_.vulkan, &info, nullptr, &view) != VK_SUCCESS) {
    return VK_NULL_HANDLE;
  }
  views_.emplace(key, view);
  return view;
}

// All members are 32 bits wide, so that there is no padding.
static_assert(sizeof(ImageViewKey) == 12 * sizeof(uint32_t));
// Type, format and usage take one word each, the range five and the mapping four. That makes the
// twelve, so comparing the bytes compares all members.
bool operator==(const ImageViewKey& a, const ImageViewKey& b) {
  return !std::memcmp(&a, &b, sizeof a);
}

std::shared_ptr<Image> Image::Create(MemoryContext& context, const VkImageCreateInfo& info) {
  const VulkanDevice& vulkan = context.vulkan;
  std::shared_ptr<Image> image(new Image(context, info));
  if (vkCreateImage(vulkan, &info, nullptr, &image->handle_) != VK_SUCCESS) return nullptr;
  VkMemoryRequirements needs;
  vkGetImageMemoryRequirements(vulkan, image->handle_, &needs);
  // Linear images go into readback memory, so that their texels can be read through data().
  const bool is_linear = info.tiling == VK_IMAGE_TILING_LINEAR;
  const Allocation& place = image->allocation_ =
      context.allocator.Allocate(needs, is_linear ? MemoryKind::kReadback : MemoryKind::kImage);
  if (!place.memory ||
      vkBindImageMemory(vulkan, image->handle_, place.memory, place.offset) != VK_SUCCESS) {
    return nullptr;
  }
  return image;
}

Image::~Image() {
  context_.lives.End(life_);
  for (const auto& [key, view] : views_) vkDestroyImageView(context_.vulkan, view, nullptr);
  vkDestroyImage(context_.vulkan, handle_, nullptr);
  context_.allocator.Free(allocation_);
}

VkImageView Image::View(const ImageViewKey& key) {
  const std::lock_guard lock(views_mutex_);
  const auto found = std::find_if(views_.begin(), views_.end(),
                                  [&](const auto& each) { return each.first == key; });
  if (found != views_.end()) return found->second;
  // Without this a view takes on all the usages of its image, some of which the view's own format
  // may not support, as with an sRGB view of a storage image.
  const VkImageViewUsageCreateInfo usage{
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_USAGE_CREATE_INFO,
      .usage = key.usage,
  };
  const VkImageViewCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
      .pNext = &usage,
      .image = handle_,
      .viewType = key.type,
      .format = key.format,
      .components = key.components,
      .subresourceRange = key.range,
  };
  VkImageView view = VK_NULL_HANDLE;
  if (vkCreateImageView(context_.vulkan, &info, nullptr, &view) != VK_SUCCESS) {
    return VK_NULL_HANDLE;
  }
  views_.emplace_back(key, view);
  return view;
}

}  // namespace platform::graphics
