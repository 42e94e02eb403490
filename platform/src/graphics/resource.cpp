/*
 * Checks descriptions of buffers and textures, backs the valid ones with Vulkan buffers or images,
 * and works out how subresources are laid out in a buffer for copies. FindFault comes first on
 * both ways to create a resource: it turns a description into a ResourceShape with its format and
 * mip count, and later steps rely on that shape without checking it again. Create then allocates a
 * buffer to suit the heap type, or has CreateImage build a texture, and hands what the processor
 * cannot clear to the device. The caller's result is set only once everything has succeeded.
 */
#include "resource.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "device.h"
#include "diagnostics.h"
#include "platform/rounding.h"

namespace platform::graphics {
namespace {

constexpr uint32_t kMaximumTextureSize = D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
constexpr uint32_t kMaximumVolumeSize = D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION;
constexpr uint32_t kMaximumLayers = D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION;

// Counts the levels of a full mip chain, which halves the longest side until it is 1: 256 texels
// give 9 levels, and 5 give 3 (5, 2, 1). Depth shrinks from level to level but array layers do
// not, so the third dimension counts for volumes alone.
uint32_t LevelCount(const D3D12_RESOURCE_DESC& desc) {
  uint32_t size = std::max(static_cast<uint32_t>(desc.Width), desc.Height);
  if (desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D) {
    size = std::max<uint32_t>(size, desc.DepthOrArraySize);
  }
  return std::bit_width(size);
}

}  // namespace

// Each level halves the sides, rounding down but not below 1: an 8 by 2 texture measures 2 by 1 at
// level 2.
VkExtent3D ResourceShape::Extent(uint32_t level) const {
  const uint32_t depth =
      desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D ? desc.DepthOrArraySize : 1;
  return {std::max(static_cast<uint32_t>(desc.Width) >> level, 1u),
          std::max(desc.Height >> level, 1u), std::max(depth >> level, 1u)};
}

// The shape is filled in as the checks proceed, so it is complete only when the result is null.
// Their order matters: the format must be found before its properties are read, and the size
// limits must come before LevelCount, which cuts the 64-bit width to 32 bits.
const char* FindFault(const D3D12_RESOURCE_DESC& desc, ResourceShape& shape) {
  shape = {desc, nullptr};
  if (desc.Width == 0 || desc.Height == 0 || desc.DepthOrArraySize == 0) {
    return "a resource has no size";
  }
  if (desc.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
    const bool is_plain = desc.Height == 1 && desc.DepthOrArraySize == 1 && desc.MipLevels == 1 &&
                          desc.Format == DXGI_FORMAT_UNKNOWN && desc.SampleDesc.Count == 1 &&
                          desc.Layout == D3D12_TEXTURE_LAYOUT_ROW_MAJOR;
    return is_plain ? nullptr : "a buffer has a format, a layout or dimensions of a texture";
  }
  const bool is_volume = desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  if (!is_volume && desc.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D) {
    return "textures have two or three dimensions";
  }
  shape.format = FindFormat(desc.Format);
  // The rows of three-component texels cannot be as far apart as copies have them.
  if (!shape.format || shape.format->is_plane() ||
      !std::has_single_bit(shape.format->block_bytes)) {
    return "a texture's format is not supported";
  }
  if (desc.Layout != D3D12_TEXTURE_LAYOUT_UNKNOWN) return "a texture's layout is the device's own";
  const uint32_t size_limit = is_volume ? kMaximumVolumeSize : kMaximumTextureSize;
  if (desc.Width > size_limit || desc.Height > size_limit ||
      desc.DepthOrArraySize > (is_volume ? kMaximumVolumeSize : kMaximumLayers)) {
    return "a texture is too large";
  }
  if (shape.format->is_paired() && (desc.Width % 2 || desc.Flags)) {
    return "textures of texel pairs have an even width, and are only read";
  }
  const uint32_t levels = LevelCount(desc);
  if (desc.MipLevels > levels) return "a texture has more mip levels than its size allows";
  // Zero asks for the full chain. The count goes into the shape alone, so later code must read
  // shape.desc and not the caller's description.
  if (desc.MipLevels == 0) shape.desc.MipLevels = static_cast<UINT16>(levels);
  // A count of 0 has no bit set and fails here too. The filled-in mip count is tested: a 4 by 4
  // texture with 4 samples and MipLevels 0 comes to 3 levels and is refused.
  if (!std::has_single_bit(desc.SampleDesc.Count) ||
      (desc.SampleDesc.Count > 1 && (shape.desc.MipLevels > 1 || is_volume ||
                                     desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS))) {
    return "a texture's sample count is not valid";
  }
  return nullptr;
}

// Undoes index = level + levels * (layer + layers * plane). With 3 levels and 2 layers, index 7 is
// level 1 of layer 0 in plane 1.
Subresource SubresourceAt(const ResourceShape& shape, uint32_t index) {
  const uint32_t levels = shape.desc.MipLevels;
  const uint32_t layers = shape.layers();
  return {index % levels, index / levels % layers, index / (levels * layers)};
}

// Places the subresources one after another, aligned relative to base_offset. Take two layers of
// 100 by 50 texels, 4 bytes each: a row has 400 bytes and a pitch of 512, so the first layer ends
// at 512 * 49 + 400 = 25488 and the second starts at 25600. The total does not include
// base_offset.
void CopyableFootprints(const ResourceShape& shape, UINT index, UINT count, UINT64 base_offset,
                        D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                        UINT64* row_sizes, UINT64* total_size) {
  uint64_t offset = 0;
  uint64_t end = 0;
  for (UINT i = 0; i < count; ++i) {
    D3D12_SUBRESOURCE_FOOTPRINT footprint{.Format = shape.desc.Format};
    uint64_t row_size = shape.desc.Width;
    uint32_t rows = 1;
    if (shape.is_buffer()) {
      // A buffer is a single row, so its total comes to exactly its width, without padding.
      footprint = {DXGI_FORMAT_UNKNOWN, static_cast<UINT>(row_size), 1, 1, 0};
    } else {
      const Subresource place = SubresourceAt(shape, index + i);
      const VkExtent3D extent = shape.Extent(place.level);
      const Format& format = *shape.format;
      if (format.has_stencil()) {
        footprint.Format = place.plane ? DXGI_FORMAT_R8_TYPELESS : DXGI_FORMAT_R32_TYPELESS;
      }
      const uint32_t columns = format.ColumnsFor(extent.width);
      rows = format.RowsFor(extent.height);
      // Sizes are in texels but cover whole blocks, so a small level of a block-compressed format
      // can be larger here than its extent.
      footprint.Width = columns * format.block_width;
      footprint.Height = rows * format.block_height();
      footprint.Depth = extent.depth;
      row_size = uint64_t{columns} * shape.BlockBytes(place.plane);
    }
    footprint.RowPitch = static_cast<UINT>(RoundUp(row_size, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT));
    offset = RoundUp(end, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
    // The last row has no padding.
    end = offset + uint64_t{footprint.RowPitch} * (uint64_t{rows} * footprint.Depth - 1) + row_size;
    if (layouts) layouts[i] = {base_offset + offset, footprint};
    if (row_counts) row_counts[i] = rows;
    if (row_sizes) row_sizes[i] = row_size;
  }
  if (total_size) *total_size = end;
}

Resource::Resource(Device& device, const ResourceShape& shape) : device_(&device), shape_(shape) {}
// Defined here because the header only declares Device, and releasing device_ needs the whole
// type.
Resource::~Resource() = default;

HRESULT Resource::Create(Device& device, const D3D12_HEAP_PROPERTIES& heap, D3D12_HEAP_FLAGS flags,
                         const D3D12_RESOURCE_DESC& desc, ComPtr<Resource>* result) {
  ResourceShape shape;
  if (const char* reason = FindFault(desc, shape)) {
    Explain(reason);
    return E_INVALIDARG;
  }
  const bool is_zeroed = !(flags & D3D12_HEAP_FLAG_CREATE_NOT_ZEROED);
  ComPtr<Resource> resource = Make<Resource>(device, shape);
  if (!shape.is_buffer()) {
    if (heap.Type != D3D12_HEAP_TYPE_DEFAULT) {
      Explain("textures lie in default heaps");
      return E_INVALIDARG;
    }
    const HRESULT status = resource->CreateImage(is_zeroed);
    if (FAILED(status)) return status;
  } else {
    MemoryKind kind;
    switch (heap.Type) {
      case D3D12_HEAP_TYPE_DEFAULT:
        kind = MemoryKind::kDevice;
        break;
      case D3D12_HEAP_TYPE_UPLOAD:
        kind = MemoryKind::kUpload;
        break;
      case D3D12_HEAP_TYPE_READBACK:
        kind = MemoryKind::kReadback;
        break;
      default:
        return E_INVALIDARG;
    }
    resource->buffer_ = Buffer::Create(device.memory(), kind, desc.Width);
    if (!resource->buffer_) return E_OUTOFMEMORY;
    // Mapped memory is cleared on the spot; a buffer without a pointer is left to the device.
    if (is_zeroed && resource->buffer_->data()) {
      std::memset(resource->buffer_->data(), 0, desc.Width);
    } else if (is_zeroed) {
      device.Initialize({.buffer = resource->buffer_});
    }
  }
  *result = std::move(resource);
  return S_OK;
}

// One message stands for all refusals, so FindFault's own reason is dropped. Unlike Create, this
// requests no clearing.
HRESULT Resource::CreateReserved(Device& device, const D3D12_RESOURCE_DESC& desc,
                                 ComPtr<Resource>* result) {
  ResourceShape shape;
  if (FindFault(desc, shape) || !shape.is_buffer() ||
      !device.vulkan().abilities().reserved_buffers) {
    Explain("only buffers can be reserved, and they need tiled resources");
    return E_INVALIDARG;
  }
  ComPtr<Resource> resource = Make<Resource>(device, shape);
  resource->buffer_ = Buffer::CreateReserved(device.memory(), desc.Width);
  if (!resource->buffer_) return E_OUTOFMEMORY;
  *result = std::move(resource);
  return S_OK;
}

HRESULT Resource::CreateImage(bool zeroed) {
  const D3D12_RESOURCE_DESC& desc = shape_.desc;
  const Format& format = *shape_.format;
  const bool is_depth = desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL;
  const bool is_volume = desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  const VulkanDevice& vulkan = device_->vulkan();

  VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .imageType = is_volume ? VK_IMAGE_TYPE_3D : VK_IMAGE_TYPE_2D,
      .format = vulkan.Offered(is_depth ? DepthFormatOf(desc.Format) : format.vulkan),
      .extent = shape_.Extent(0),
      .mipLevels = desc.MipLevels,
      .arrayLayers = shape_.layers(),
      .samples = static_cast<VkSampleCountFlagBits>(desc.SampleDesc.Count),
      .usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT,
  };
  aspects_ = is_depth ? FindFormat(desc.Format)->aspects : format.aspects;
  // A depth texture may be described with a format that also serves for colour. Without a stencil
  // its image has the depth aspect alone, and AspectOf relies on the colour bit being absent.
  if (is_depth && !format.has_stencil()) aspects_ = VK_IMAGE_ASPECT_DEPTH_BIT;
  if (!(desc.Flags & D3D12_RESOURCE_FLAG_DENY_SHADER_RESOURCE)) {
    info.usage |= VK_IMAGE_USAGE_SAMPLED_BIT;
  }
  if (desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) {
    info.usage |= VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
  }
  if (is_depth) info.usage |= VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT;
  if (desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS) {
    info.usage |= VK_IMAGE_USAGE_STORAGE_BIT;
  }
  // Views may pick another format than the image's own. Extended usage lets the image have a usage
  // that only some of those view formats support.
  if (format.is_typeless() && !is_depth && aspects_ == VK_IMAGE_ASPECT_COLOR_BIT) {
    info.flags |= VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT | VK_IMAGE_CREATE_EXTENDED_USAGE_BIT;
  }
  // A description does not say whether cube views will be made, so each texture that Vulkan allows
  // to be one is marked: square, with at least 6 layers and one sample.
  if (!is_volume && info.arrayLayers >= 6 && desc.Width == desc.Height &&
      desc.SampleDesc.Count == 1) {
    info.flags |= VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT;
  }

  // Asked only now because the answer holds for this exact mix of format, usage and flags. An
  // undefined format is caught first, as the driver must not be asked about it.
  VkImageFormatProperties offered;
  if (info.format == VK_FORMAT_UNDEFINED ||
      vkGetPhysicalDeviceImageFormatProperties(vulkan.physical(), info.format, info.imageType,
                                               info.tiling, info.usage, info.flags,
                                               &offered) != VK_SUCCESS ||
      !(offered.sampleCounts & info.samples)) {
    Explain("a texture's format does not allow its use or its sample count");
    return E_INVALIDARG;
  }
  image_ = Image::Create(device_->memory(), info);
  if (!image_) return E_OUTOFMEMORY;
  // Done even when no zeros are wanted, unlike for buffers: a new image is in the undefined layout
  // and must leave it before it is used.
  device_->Initialize({.image = image_, .aspects = aspects_, .zeroed = zeroed});
  return S_OK;
}

// Works for buffers that have a processor pointer, and fails for textures and other buffers. Each
// call gives the same pointer, so maps need not be counted and Unmap has nothing to do.
HRESULT Resource::Map(UINT subresource, const D3D12_RANGE*, void** data) {
  if (!buffer_ || !buffer_->data() || subresource != 0) return E_INVALIDARG;
  if (data) *data = buffer_->data();
  return S_OK;
}

}  // namespace platform::graphics
