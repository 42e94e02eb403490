// Buffers and images with their memory and views. A submission that still works on one keeps it
// after its resource has been released.
#pragma once

#include <array>
#include <compare>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <vector>

#include "allocator.h"
#include "life.h"

namespace platform::graphics {

class Buffer;

// Finds buffers by the addresses that callers hand around, which may lie anywhere inside them.
class BufferAddresses {
 public:
  void Add(Buffer* buffer);
  void Remove(Buffer* buffer);
  const Buffer* Find(VkDeviceAddress address) const;

  // Changes whenever a buffer comes or goes, so that users can keep what they found.
  uint64_t version() const { return version_.load(std::memory_order_acquire); }

 private:
  mutable std::shared_mutex mutex_;
  std::vector<Buffer*> buffers_;  // by address
  std::atomic<uint64_t> version_ = 1;
};

// Finds the buffers that one user names again and again.
class RecentBuffers {
 public:
  explicit RecentBuffers(const BufferAddresses& addresses) : addresses_(addresses) {}

  const Buffer* Find(VkDeviceAddress address);

 private:
  const BufferAddresses& addresses_;
  uint64_t version_ = 0;
  std::array<const Buffer*, 8> buffers_{};
  size_t next_ = 0;
};

// What buffers and images are made on.
struct MemoryContext {
  const VulkanDevice& vulkan;
  Allocator allocator{vulkan};
  Lives lives;
  BufferAddresses addresses;
};

class Buffer {
 public:
  static std::shared_ptr<Buffer> Create(MemoryContext& context, MemoryKind kind, VkDeviceSize size);
  // Addresses without memory, and the memory that can be bound to them.
  static std::shared_ptr<Buffer> CreateReserved(MemoryContext& context, VkDeviceSize size);
  static std::shared_ptr<Buffer> CreateTiles(MemoryContext& context, VkDeviceSize size);
  ~Buffer();

  VkBuffer handle() const { return handle_; }
  VkDeviceSize size() const { return size_; }
  VkDeviceAddress address() const { return address_; }
  uint8_t* data() const { return allocation_.data; }  // null in device memory
  const Allocation& allocation() const { return allocation_; }
  bool is_reserved() const { return !allocation_.memory; }
  const Life* life() const { return life_; }

  // Null when the format or the range cannot be viewed.
  VkBufferView TexelView(VkFormat format, VkDeviceSize offset, VkDeviceSize size);

 private:
  struct ViewKey {
    VkFormat format;
    VkDeviceSize offset;
    VkDeviceSize size;
    friend auto operator<=>(const ViewKey&, const ViewKey&) = default;
  };

  explicit Buffer(MemoryContext& context) : context_(context), life_(context.lives.Begin()) {}

  // Null on failure. It has neither memory nor an address yet.
  static std::shared_ptr<Buffer> Begin(MemoryContext& context, VkDeviceSize size,
                                       VkBufferCreateFlags flags);
  VkMemoryRequirements Needs() const;
  bool Bind(const VkMemoryRequirements& needs, MemoryKind kind);
  void TakeAddress();

  MemoryContext& context_;
  Life* life_;
  VkBuffer handle_ = VK_NULL_HANDLE;
  Allocation allocation_;
  VkDeviceSize size_ = 0;
  VkDeviceAddress address_ = 0;
  std::mutex views_mutex_;
  std::map<ViewKey, VkBufferView> views_;
};

struct ImageViewKey {
  VkImageViewType type;
  VkFormat format;
  VkImageUsageFlags usage;
  VkImageSubresourceRange range;
  VkComponentMapping components;

  friend bool operator==(const ImageViewKey& a, const ImageViewKey& b);
};

class Image {
 public:
  static std::shared_ptr<Image> Create(MemoryContext& context, const VkImageCreateInfo& info);
  ~Image();

  VkImage handle() const { return handle_; }
  const VkImageCreateInfo& info() const { return info_; }
  uint8_t* data() const { return allocation_.data; }  // null when the layout is the driver's own
  const Life* life() const { return life_; }

  VkImageView View(const ImageViewKey& key);  // null on failure

 private:
  Image(MemoryContext& context, const VkImageCreateInfo& info)
      : context_(context), life_(context.lives.Begin()), info_(info) {}

  MemoryContext& context_;
  Life* life_;
  VkImageCreateInfo info_;
  VkImage handle_ = VK_NULL_HANDLE;
  Allocation allocation_;
  std::mutex views_mutex_;
  std::vector<std::pair<ImageViewKey, VkImageView>> views_;
};

}  // namespace platform::graphics
