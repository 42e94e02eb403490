#include "gpu_memory.h"

#include <algorithm>
#include <cstring>

namespace platform::graphics {

void BufferAddresses::Add(Buffer* buffer) {
  const std::lock_guard lock(lock_);
  const auto place = std::upper_bound(
      buffers_.begin(), buffers_.end(), buffer->address(),
      [](VkDeviceAddress address, const Buffer* each) { return address < each->address(); });
  buffers_.insert(place, buffer);
  ++version_;
}

void BufferAddresses::Remove(Buffer* buffer) {
  const std::lock_guard lock(lock_);
  std::erase(buffers_, buffer);
  ++version_;
}

const Buffer* BufferAddresses::Find(VkDeviceAddress address) const {
  const std::shared_lock lock(lock_);
  const auto next = std::upper_bound(
      buffers_.begin(), buffers_.end(), address,
      [](VkDeviceAddress wanted, const Buffer* each) { return wanted < each->address(); });
  if (next == buffers_.begin()) return nullptr;
  const Buffer* buffer = *(next - 1);
  return address - buffer->address() < buffer->size() ? buffer : nullptr;
}

const Buffer* RecentBuffers::Find(VkDeviceAddress address) {
  if (!address) return nullptr;
  const uint64_t version = addresses_.version();
  if (version != version_) {
    version_ = version;
    buffers_.fill(nullptr);
  }
  for (const Buffer* buffer : buffers_) {
    if (buffer && address - buffer->address() < buffer->size()) return buffer;
  }
  return buffers_[next_++ % buffers_.size()] = addresses_.Find(address);
}

std::shared_ptr<Buffer> Buffer::Create(MemoryContext& context, MemoryKind kind, VkDeviceSize size) {
  const VulkanDevice& vulkan = context.vulkan;
  std::shared_ptr<Buffer> buffer(new Buffer(context));
  const VkBufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
      .size = size,
      .usage = VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT |
               VK_BUFFER_USAGE_UNIFORM_TEXEL_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_TEXEL_BUFFER_BIT |
               VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT | VK_BUFFER_USAGE_STORAGE_BUFFER_BIT |
               VK_BUFFER_USAGE_INDEX_BUFFER_BIT | VK_BUFFER_USAGE_VERTEX_BUFFER_BIT |
               VK_BUFFER_USAGE_SHADER_DEVICE_ADDRESS_BIT,
  };
  if (vkCreateBuffer(vulkan, &info, nullptr, &buffer->handle_) != VK_SUCCESS) return nullptr;
  VkMemoryRequirements needs;
  vkGetBufferMemoryRequirements(vulkan, buffer->handle_, &needs);

  VkMemoryPropertyFlags wanted = 0;
  VkMemoryPropertyFlags preferred = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
  if (kind != MemoryKind::kDevice) {
    wanted = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    preferred = kind == MemoryKind::kReadback ? VK_MEMORY_PROPERTY_HOST_CACHED_BIT : 0;
  }
  buffer->memory_ = vulkan.Allocate(needs, wanted, preferred);
  if (!buffer->memory_ ||
      vkBindBufferMemory(vulkan, buffer->handle_, buffer->memory_, 0) != VK_SUCCESS) {
    return nullptr;
  }
  if (kind != MemoryKind::kDevice) {
    void* data = nullptr;
    if (vkMapMemory(vulkan, buffer->memory_, 0, VK_WHOLE_SIZE, 0, &data) != VK_SUCCESS) {
      return nullptr;
    }
    buffer->data_ = static_cast<uint8_t*>(data);
  }
  const VkBufferDeviceAddressInfo address{
      .sType = VK_STRUCTURE_TYPE_BUFFER_DEVICE_ADDRESS_INFO,
      .buffer = buffer->handle_,
  };
  buffer->address_ = vkGetBufferDeviceAddress(vulkan, &address);
  buffer->size_ = size;
  context.addresses.Add(buffer.get());
  return buffer;
}

Buffer::~Buffer() {
  if (address_) context_.addresses.Remove(this);
  context_.lives.End(life_);
  for (const auto& [key, view] : views_) vkDestroyBufferView(context_.vulkan, view, nullptr);
  vkDestroyBuffer(context_.vulkan, handle_, nullptr);
  vkFreeMemory(context_.vulkan, memory_, nullptr);
}

VkBufferView Buffer::TexelView(VkFormat format, VkDeviceSize offset, VkDeviceSize size) {
  const std::lock_guard lock(views_lock_);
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
bool operator==(const ImageViewKey& a, const ImageViewKey& b) {
  return !std::memcmp(&a, &b, sizeof a);
}

std::shared_ptr<Image> Image::Create(MemoryContext& context, const VkImageCreateInfo& info) {
  const VulkanDevice& vulkan = context.vulkan;
  std::shared_ptr<Image> image(new Image(context, info));
  if (vkCreateImage(vulkan, &info, nullptr, &image->handle_) != VK_SUCCESS) return nullptr;
  VkMemoryRequirements needs;
  vkGetImageMemoryRequirements(vulkan, image->handle_, &needs);
  image->memory_ = vulkan.Allocate(needs, 0, VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT);
  if (!image->memory_ ||
      vkBindImageMemory(vulkan, image->handle_, image->memory_, 0) != VK_SUCCESS) {
    return nullptr;
  }
  return image;
}

Image::~Image() {
  context_.lives.End(life_);
  for (const auto& [key, view] : views_) vkDestroyImageView(context_.vulkan, view, nullptr);
  vkDestroyImage(context_.vulkan, handle_, nullptr);
  vkFreeMemory(context_.vulkan, memory_, nullptr);
}

VkImageView Image::View(const ImageViewKey& key) {
  const std::lock_guard lock(views_lock_);
  const auto found = std::find_if(views_.begin(), views_.end(),
                                  [&](const auto& each) { return each.first == key; });
  if (found != views_.end()) return found->second;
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
