// Resources: buffers, committed or reserved, and textures in two and three dimensions.
#pragma once

#include <memory>

#include "com_object.h"
#include "formats.h"
#include "gpu_memory.h"

namespace platform::graphics {

class Device;

// What a description comes to, with all defaults filled in.
struct ResourceShape {
  D3D12_RESOURCE_DESC desc;
  const Format* format;  // null for buffers

  bool is_buffer() const { return desc.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER; }
  uint32_t layers() const {
    return desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D ? 1 : desc.DepthOrArraySize;
  }
  // Of a mip level, in texels.
  VkExtent3D Extent(uint32_t level) const;
  // Depth and stencil are copied apart, the one as words, the other as bytes.
  uint32_t BlockBytes(uint32_t plane) const {
    return !format->has_stencil() ? format->block_bytes : plane ? 1 : 4;
  }
};

// What is wrong with a description; null when it is valid, and then the shape is filled in.
const char* FindFault(const D3D12_RESOURCE_DESC& desc, ResourceShape& shape);

// Textures are numbered by level, then layer, then plane.
struct Subresource {
  uint32_t level;
  uint32_t layer;
  uint32_t plane;  // 1: the stencil
};
Subresource SubresourceAt(const ResourceShape& shape, uint32_t index);

class Resource final : public NamedObject<ID3D12Resource> {
 public:
  static HRESULT Create(Device& device, const D3D12_HEAP_PROPERTIES& heap, D3D12_HEAP_FLAGS flags,
                        const D3D12_RESOURCE_DESC& desc, ComPtr<Resource>* resource);
  static HRESULT CreateReserved(Device& device, const D3D12_RESOURCE_DESC& desc,
                                ComPtr<Resource>* resource);

  Resource(Device& device, const ResourceShape& shape);

  HRESULT Map(UINT subresource, const D3D12_RANGE* read_range, void** data) override;
  void Unmap(UINT, const D3D12_RANGE*) override {}
  D3D12_RESOURCE_DESC GetDesc() override { return shape_.desc; }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() override {
    return buffer_ ? buffer_->address() : 0;
  }

  const ResourceShape& shape() const { return shape_; }
  const std::shared_ptr<Buffer>& buffer() const { return buffer_; }  // null for textures
  const std::shared_ptr<Image>& image() const { return image_; }     // null for buffers
  VkImageAspectFlags aspects() const { return aspects_; }
  VkImageAspectFlags AspectOf(uint32_t plane) const {
    if (aspects_ & VK_IMAGE_ASPECT_COLOR_BIT) return VK_IMAGE_ASPECT_COLOR_BIT;
    return plane ? VK_IMAGE_ASPECT_STENCIL_BIT : VK_IMAGE_ASPECT_DEPTH_BIT;
  }

 private:
  ~Resource() override;

  HRESULT CreateImage(bool zeroed);

  ComPtr<Device> device_;
  ResourceShape shape_;
  std::shared_ptr<Buffer> buffer_;
  std::shared_ptr<Image> image_;
  VkImageAspectFlags aspects_ = 0;
};

// `index`: of the first of `count` subresources. Results may be null.
void CopyableFootprints(const ResourceShape& shape, UINT index, UINT count, UINT64 base_offset,
                        D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                        UINT64* row_sizes, UINT64* total_size);

}  // namespace platform::graphics
