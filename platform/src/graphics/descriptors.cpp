/*
 * Turns D3D12 view descriptions into plain records that hold Vulkan views, buffer ranges or the
 * data of a render target, and makes the heaps that store them. Textures go through MakeView,
 * which checks range, usage and format before it asks the image for a view; buffers are clipped to
 * their size instead. What cannot be described becomes an empty record, not an error. Records that
 * refer to an image or buffer copy the number of its life, by which is_alive later tells whether
 * they still hold. Samplers are counted by Replace, so records that may hold them have to be
 * changed through it.
 */
#include "descriptors.h"

#include <algorithm>

#include "device.h"
#include "diagnostics.h"
#include "resource.h"

namespace platform::graphics {
namespace {

using Kind = Descriptor::Kind;
using shader::ViewDimension;

// D3D12 writes "all levels from the first on" as -1. It has to become a real count before IsInside
// sees it.
constexpr uint32_t kAllLevels = 0xFFFFFFFF;

// A part of a texture, as all kinds of views name it.
struct Part {
  VkImageViewType type;
  uint32_t first_level;
  uint32_t levels;
  uint32_t first_layer = 0;
  uint32_t layers = 1;
};

// Each count is compared with what remains behind the first index, because a sum could wrap. With
// 10 levels, a first level of 8 and a count of 0xFFFFFFFF, the sum would be 7 and pass, while 10 -
// 8 = 2 turns it down.
bool IsInside(const Part& part, const VkImageCreateInfo& info) {
  return part.levels > 0 && part.first_level < info.mipLevels &&
         part.levels <= info.mipLevels - part.first_level && part.layers > 0 &&
         part.first_layer < info.arrayLayers && part.layers <= info.arrayLayers - part.first_layer;
}

constexpr VkComponentMapping kIdentity{VK_COMPONENT_SWIZZLE_R, VK_COMPONENT_SWIZZLE_G,
                                       VK_COMPONENT_SWIZZLE_B, VK_COMPONENT_SWIZZLE_A};

// Sources 0 to 3 are components, 4 reads zero and 5 reads one. D3D12 has no 6 or 7; they read zero
// here, so that any three bits stay inside the table.
VkComponentSwizzle SwizzleOf(uint32_t source, const Format& format) {
  constexpr VkComponentSwizzle kSources[] = {
      VK_COMPONENT_SWIZZLE_R,    VK_COMPONENT_SWIZZLE_G,    VK_COMPONENT_SWIZZLE_B,
      VK_COMPONENT_SWIZZLE_A,    VK_COMPONENT_SWIZZLE_ZERO, VK_COMPONENT_SWIZZLE_ONE,
      VK_COMPONENT_SWIZZLE_ZERO, VK_COMPONENT_SWIZZLE_ZERO,
  };
  // The stencil is documented to be the second component; the host has it in the first.
  constexpr uint32_t kStencilSource = 1;
  // For a stencil view, source 1 becomes the host's first component and 0, 2 and 3 read zero. The
  // forced values 4 and 5 still go through the table.
  if (format.aspects == VK_IMAGE_ASPECT_STENCIL_BIT && source < 4) {
    return source == kStencilSource ? VK_COMPONENT_SWIZZLE_R : VK_COMPONENT_SWIZZLE_ZERO;
  }
  return kSources[source];
}

// Each component has three bits, red in the lowest. The default mapping 0x1688 gives 0, 1, 2 and
// 3, which is the identity; its bit 12 only marks a mapping as valid and is not read.
VkComponentMapping MappingOf(uint32_t mapping, const Format& format) {
  return {SwizzleOf(mapping & 7, format), SwizzleOf(mapping >> 3 & 7, format),
          SwizzleOf(mapping >> 6 & 7, format), SwizzleOf(mapping >> 9 & 7, format)};
}

// The whole value is compared, so exactly one usage bit has to be passed. Whatever is not listed
// counts as depth-stencil.
constexpr VkFormatFeatureFlags FeatureFor(VkImageUsageFlags usage) {
  switch (usage) {
    case VK_IMAGE_USAGE_SAMPLED_BIT:
      return VK_FORMAT_FEATURE_SAMPLED_IMAGE_BIT;
    case VK_IMAGE_USAGE_STORAGE_BIT:
      return VK_FORMAT_FEATURE_STORAGE_IMAGE_BIT;
    case VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT:
      return VK_FORMAT_FEATURE_COLOR_ATTACHMENT_BIT;
    default:
      return VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT;
  }
}

// Null when the texture has no such view.
VkImageView MakeView(Device& device, Resource& resource, const Format& format, const Part& part,
                     VkImageUsageFlags usage, const VkComponentMapping& components) {
  if (!resource.image()) return VK_NULL_HANDLE;
  const VkImageCreateInfo& info = resource.image()->info();
  const bool is_cube = part.type == VK_IMAGE_VIEW_TYPE_CUBE;
  const bool is_volume = part.type == VK_IMAGE_VIEW_TYPE_3D;
  // Vulkan demands that the image was created for the usage and, for cubes, with the cube flag.
  // The comparison for volumes works both ways: a 3D view needs a 3D image, and a 2D view of a 3D
  // image is refused as well.
  if (!IsInside(part, info) || !(info.usage & usage) ||
      is_volume != (info.imageType == VK_IMAGE_TYPE_3D) ||
      (is_cube && !(info.flags & VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT))) {
    Explain("a view is outside its texture, or the texture is not made for it");
    return VK_NULL_HANDLE;
  }
  VkImageAspectFlags aspects = VK_IMAGE_ASPECT_COLOR_BIT;
  VkFormat vulkan_format = format.vulkan;
  if (resource.aspects() & VK_IMAGE_ASPECT_COLOR_BIT) {
    // An image with mutable format may be viewed in another format whose blocks have the same size
    // and width; any other needs its exact format. BC1 and R16G16B16A16 both have blocks of 8
    // bytes, but these are 4 texels and 1 texel wide, so neither can view the other.
    const bool is_mutable = info.flags & VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT;
    if (is_mutable ? format.block_bytes != resource.shape().format->block_bytes ||
                         format.block_width != resource.shape().format->block_width
                   : vulkan_format != info.format) {
      Explain("a view's format does not fit its texture's");
      return VK_NULL_HANDLE;
    }
  } else {
    // Vulkan does not let a depth format be viewed as another one, so the image's own format is
    // used and the wanted format only chooses aspects. On a texture with depth and stencil, a
    // sampled stencil format leaves stencil, a color format takes both and is then narrowed to
    // depth, and an attachment keeps both.
    vulkan_format = info.format;
    aspects = usage == VK_IMAGE_USAGE_SAMPLED_BIT && !(format.aspects & VK_IMAGE_ASPECT_COLOR_BIT)
                  ? format.aspects & resource.aspects()
                  : resource.aspects();
    // A shader reads either depth or stencil.
    if (usage == VK_IMAGE_USAGE_SAMPLED_BIT && aspects & VK_IMAGE_ASPECT_DEPTH_BIT) {
      aspects = VK_IMAGE_ASPECT_DEPTH_BIT;
    }
  }
  // Asked of the format that the view will really have, which for depth textures is not the wanted
  // one.
  if (!(device.vulkan().FeaturesOf(vulkan_format) & FeatureFor(usage))) {
    Explain("a view's format is not supported for its use");
    return VK_NULL_HANDLE;
  }
  return resource.image()->View({
      .type = part.type,
      .format = vulkan_format,
      .usage = usage,
      .range = {aspects, part.first_level, part.levels, part.first_layer, part.layers},
      .components = components,
  });
}

Descriptor DescribeImage(const Image& image, VkImageView view, ViewDimension dimension,
                         const Format& format, bool is_storage) {
  // The number is copied as it is now. Once the life's own number differs, is_alive is false for
  // this record.
  return {
      .life = image.life(),
      .life_number = image.life()->number,
      .kind = Kind::kImage,
      .dimension = dimension,
      .is_float = format.components == shader::ComponentType::kFloat,
      .is_storage = is_storage,
      .image = view,
  };
}

// Elements of a typed buffer, or words of a raw one.
Descriptor DescribeBuffer(Device& device, Resource& resource, DXGI_FORMAT format, bool is_raw,
                          bool is_storage, uint64_t first, uint32_t count) {
  const std::shared_ptr<Buffer>& buffer = resource.buffer();
  // A raw view counts in words of 4 bytes, whatever format its description names.
  const Format* found = FindFormat(is_raw ? DXGI_FORMAT_R32_UINT : format);
  if (!buffer || !found || found->is_typeless()) {
    Explain("a buffer view has no buffer or no format");
    return {};
  }
  const uint64_t element_size = found->block_bytes;
  // An incomplete element at the end is dropped, and the count is cut to what remains. For 100
  // bytes in elements of 16 there are 6; a view of 10 elements from the fourth on gets min(10, 6 -
  // 4) = 2, which is 32 bytes at offset 64.
  const uint64_t elements = buffer->size() / element_size;
  if (first >= elements) return {};
  const uint64_t size = std::min<uint64_t>(count, elements - first) * element_size;
  if (size == 0) return {};
  const uint64_t offset = first * element_size;

  VkBufferView texels = VK_NULL_HANDLE;
  // Vulkan limits the elements of a texel view and the alignment of its offset. Beyond these
  // limits texels stays null, while address and size still describe the range; that is an expected
  // outcome for raw buffers, so only typed ones are reported.
  const VkPhysicalDeviceLimits& limits = device.vulkan().limits();
  if (size / element_size <= limits.maxTexelBufferElements &&
      offset % limits.minTexelBufferOffsetAlignment == 0) {
    texels = buffer->TexelView(found->vulkan, offset, size);
  }
  if (!texels && !is_raw) Explain("the driver has no such view of a typed buffer");
  return {
      .life = buffer->life(),
      .life_number = buffer->life()->number,
      .kind = Kind::kBuffer,
      .dimension = ViewDimension::kBuffer,
      .is_float = found->components == shader::ComponentType::kFloat,
      .is_storage = is_storage,
      .buffer = {texels, buffer->address() + offset, static_cast<uint32_t>(size)},
  };
}

// One forced component is enough: red, green and blue with alpha forced to 1 gives true, the
// default mapping false.
constexpr bool Forces1(uint32_t mapping) {
  for (int i = 0; i < 4; ++i) {
    if ((mapping >> 3 * i & 7) == D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1) return true;
  }
  return false;
}

Descriptor DescribeTarget(Device& device, Resource* resource, DXGI_FORMAT wanted, const Part& part,
                          VkImageUsageFlags usage) {
  const Format* format = FindFormat(wanted);
  if (!format) return {};
  Descriptor descriptor{
      .kind = Kind::kTarget,
      .target = {.format = device.vulkan().Offered(format->vulkan),
                 .aspects = format->aspects,
                 .components = format->components},
  };
  // Without a resource this is still a target, with its format but a null view. Its life is null
  // as well, so it counts as alive at all times. A resource whose view cannot be made gives an
  // empty record instead.
  if (!resource) return descriptor;
  const VkImageView view = MakeView(device, *resource, *format, part, usage, kIdentity);
  if (!view) return {};
  // The size is asked for the level that is viewed, not for the whole texture.
  const VkExtent3D extent = resource->shape().Extent(part.first_level);
  descriptor.life = resource->image()->life();
  descriptor.life_number = descriptor.life->number;
  // Typeless formats do not name the depth format that their textures were made with.
  if (usage == VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT) {
    descriptor.target.format = resource->image()->info().format;
  }
  descriptor.target.view = view;
  // The aspects that the texture has replace those that the wanted format gave above.
  descriptor.target.aspects = resource->aspects();
  descriptor.target.samples = resource->image()->info().samples;
  descriptor.target.width = extent.width;
  descriptor.target.height = extent.height;
  return descriptor;
}

// A texture that is not there. The host's empty descriptors read 0 whatever their mapping says, so
// a 2D one that has to read 1 is a view of a blank texture.
Descriptor DescribeBlank(Device& device, const D3D12_SHADER_RESOURCE_VIEW_DESC& desc) {
  const bool is_2d = desc.ViewDimension == D3D12_SRV_DIMENSION_TEXTURE2D;
  if (!is_2d || !Forces1(desc.Shader4ComponentMapping)) return {};
  const std::shared_ptr<Image> image = device.BlankImage();
  if (!image) return {};
  const Format& format = *FindFormat(DXGI_FORMAT_R8G8B8A8_UNORM);
  // The forced values come from the view's mapping and not from the texels.
  const VkImageView view = image->View({
      .type = VK_IMAGE_VIEW_TYPE_2D,
      .format = format.vulkan,
      .usage = VK_IMAGE_USAGE_SAMPLED_BIT,
      .range = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1},
      .components = MappingOf(desc.Shader4ComponentMapping, format),
  });
  return view ? DescribeImage(*image, view, ViewDimension::k2D, format, false) : Descriptor{};
}

// Where a view has no format, it has its resource's.
template <class Desc>
DXGI_FORMAT FormatOf(const Desc* desc, const Resource* resource) {
  if (desc && desc->Format != DXGI_FORMAT_UNKNOWN) return desc->Format;
  return resource ? resource->shape().desc.Format : DXGI_FORMAT_UNKNOWN;
}

D3D12_SHADER_RESOURCE_VIEW_DESC ViewOfAll(const D3D12_RESOURCE_DESC& texture) {
  D3D12_SHADER_RESOURCE_VIEW_DESC view{
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2D = {.MipLevels = kAllLevels},
  };
  // Volumes have to be tested before arrays, because DepthOrArraySize is the depth of a 3D texture
  // and would otherwise be taken for a number of layers.
  if (texture.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
    view.Texture3D = {.MipLevels = kAllLevels};
  } else if (texture.SampleDesc.Count > 1) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DMS;
  } else if (texture.DepthOrArraySize > 1) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
    view.Texture2DArray = {.MipLevels = kAllLevels, .ArraySize = texture.DepthOrArraySize};
  }
  return view;
}

}  // namespace

void Replace(Descriptor& record, const Descriptor& by) {
  // The new use is counted before the old one is dropped, so that replacing a sampler by itself
  // does not take its count through zero. The old record is read, so it has to be initialized;
  // zeros will do.
  if (by.kind == Kind::kSampler) ++by.sampler->uses;
  if (record.kind == Kind::kSampler) --record.sampler->uses;
  record = by;
}

DescriptorHeap::DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc)
    : device_(&device), desc_(desc) {}

DescriptorHeap::~DescriptorHeap() {
  // The descriptor arrays are keyed by this heap's address and refer to its records, so they have
  // to let go before the records are freed.
  device_->descriptor_arrays().Forget(*this);
  // The records are null when Create ran out of memory. Only heaps of samplers hold counted uses
  // that must be given back one by one.
  if (!records_ || desc_.Type != D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER) return;
  for (UINT i = 0; i < desc_.NumDescriptors; ++i) Replace(records_[i], {});
}

HRESULT DescriptorHeap::Create(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc,
                               ComPtr<DescriptorHeap>* result) {
  const bool holds_targets =
      desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_RTV || desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_DSV;
  // Render target and depth heaps are read by the CPU side alone in D3D12, so the flag for shaders
  // is an error on them.
  if (desc.Type >= D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES || desc.NumDescriptors == 0 ||
      (holds_targets && desc.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE)) {
    Explain("a descriptor heap is empty, or of a kind that shaders cannot see");
    return E_INVALIDARG;
  }
  ComPtr<DescriptorHeap> heap = Make<DescriptorHeap>(device, desc);
  // Zeroed memory is a heap full of empty records, since kNone is 0, and lets Replace read the old
  // kind from the first write on. It comes from calloc because the heap's deleter calls free.
  heap->records_.reset(
      static_cast<Descriptor*>(std::calloc(desc.NumDescriptors, sizeof(Descriptor))));
  if (!heap->records_) return E_OUTOFMEMORY;
  *result = std::move(heap);
  return S_OK;
}

Descriptor DescribeConstants(Device& device, const D3D12_CONSTANT_BUFFER_VIEW_DESC* desc) {
  const Buffer* buffer = desc ? device.memory().addresses.Find(desc->BufferLocation) : nullptr;
  if (!buffer) return {};
  const VkDeviceSize offset = desc->BufferLocation - buffer->address();
  // The size is cut at the buffer's end: 1024 bytes asked for at 256 bytes before the end become
  // 256.
  return {
      .life = buffer->life(),
      .life_number = buffer->life()->number,
      .kind = Kind::kConstants,
      .constants = {buffer->handle(), offset,
                    std::min<VkDeviceSize>(desc->SizeInBytes, buffer->size() - offset)},
  };
}

Descriptor DescribeShaderResource(Device& device, Resource* resource,
                                  const D3D12_SHADER_RESOURCE_VIEW_DESC* desc) {
  // Declared out here because desc may point to it until the function returns.
  D3D12_SHADER_RESOURCE_VIEW_DESC whole;
  if (!desc) {
    // A buffer has no default view, as nothing would say what its elements are.
    if (!resource || resource->buffer()) return {};
    whole = ViewOfAll(resource->shape().desc);
    desc = &whole;
  }
  if (desc->ViewDimension == D3D12_SRV_DIMENSION_BUFFER) {
    if (!resource) return {};
    return DescribeBuffer(device, *resource, desc->Format,
                          desc->Buffer.Flags & D3D12_BUFFER_SRV_FLAG_RAW, false,
                          desc->Buffer.FirstElement, desc->Buffer.NumElements);
  }

  // Buffer views without a resource have returned above, so only missing textures get here. They
  // may still have to read 1.
  if (!resource) return DescribeBlank(device, *desc);
  const Format* format = FindFormat(FormatOf(desc, resource));
  if (!format || format->is_typeless() || !resource->image()) {
    Explain("a texture view has no texture or no format");
    return {};
  }

  Part part{};
  ViewDimension dimension;
  // Has to run after part is assigned, since each assignment overwrites the levels. All levels
  // from 3 on, in a texture of 10, become 10 - 3 = 7. With a first level past the end the
  // difference wraps, but IsInside looks at the first level before the count.
  const auto set_levels = [&](uint32_t first, uint32_t count) {
    part.first_level = first;
    part.levels = count == kAllLevels ? resource->shape().desc.MipLevels - first : count;
  };
  switch (desc->ViewDimension) {
    case D3D12_SRV_DIMENSION_TEXTURE2D:
      part = {.type = VK_IMAGE_VIEW_TYPE_2D, .layers = 1};
      dimension = ViewDimension::k2D;
      set_levels(desc->Texture2D.MostDetailedMip, desc->Texture2D.MipLevels);
      break;
    case D3D12_SRV_DIMENSION_TEXTURE2DARRAY:
      part = {.type = VK_IMAGE_VIEW_TYPE_2D_ARRAY,
              .first_layer = desc->Texture2DArray.FirstArraySlice,
              .layers = desc->Texture2DArray.ArraySize};
      dimension = ViewDimension::k2DArray;
      set_levels(desc->Texture2DArray.MostDetailedMip, desc->Texture2DArray.MipLevels);
      break;
    case D3D12_SRV_DIMENSION_TEXTURE2DMS:
      part = {.type = VK_IMAGE_VIEW_TYPE_2D, .levels = 1, .layers = 1};
      dimension = ViewDimension::k2DMultisampled;
      break;
    case D3D12_SRV_DIMENSION_TEXTURE3D:
      part = {.type = VK_IMAGE_VIEW_TYPE_3D, .layers = 1};
      dimension = ViewDimension::k3D;
      set_levels(desc->Texture3D.MostDetailedMip, desc->Texture3D.MipLevels);
      break;
    // The description of a cube names no first layer, so its six faces start at layer 0.
    case D3D12_SRV_DIMENSION_TEXTURECUBE:
      part = {.type = VK_IMAGE_VIEW_TYPE_CUBE, .layers = 6};
      dimension = ViewDimension::kCube;
      set_levels(desc->TextureCube.MostDetailedMip, desc->TextureCube.MipLevels);
      break;
    // Other dimensions, such as 1D textures and arrays of cubes, are views of nothing.
    default:
      return {};
  }
  const bool is_multisampled = resource->shape().desc.SampleDesc.Count > 1;
  // This works both ways: a plain view of a multisampled texture is refused, and so is a
  // multisampled view of a plain one.
  if (is_multisampled != (dimension == ViewDimension::k2DMultisampled)) {
    Explain("a texture view and its texture differ in their samples");
    return {};
  }
  const VkImageView view = MakeView(device, *resource, *format, part, VK_IMAGE_USAGE_SAMPLED_BIT,
                                    MappingOf(desc->Shader4ComponentMapping, *format));
  return view ? DescribeImage(*resource->image(), view, dimension, *format, false) : Descriptor{};
}

Descriptor DescribeUnorderedAccess(Device& device, Resource* resource,
                                   const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc) {
  // Without a description only a texture gets a default view, which is of its level 0.
  if (!resource || (!desc && resource->buffer())) return {};
  if (desc && desc->ViewDimension == D3D12_UAV_DIMENSION_BUFFER) {
    return DescribeBuffer(device, *resource, desc->Format,
                          desc->Buffer.Flags & D3D12_BUFFER_UAV_FLAG_RAW, true,
                          desc->Buffer.FirstElement, desc->Buffer.NumElements);
  }
  const Format* format = FindFormat(FormatOf(desc, resource));
  if (!format || format->is_typeless() || !resource->image()) return {};

  // Only plain 2D textures are written by shaders.
  if (resource->shape().desc.Dimension != D3D12_RESOURCE_DIMENSION_TEXTURE2D) return {};
  // One level and, by the defaults of Part, layer 0 alone.
  const Part part{VK_IMAGE_VIEW_TYPE_2D, desc ? desc->Texture2D.MipSlice : 0, 1};
  const VkImageView view =
      MakeView(device, *resource, *format, part, VK_IMAGE_USAGE_STORAGE_BIT, kIdentity);
  return view ? DescribeImage(*resource->image(), view, ViewDimension::k2D, *format, true)
              : Descriptor{};
}

Descriptor DescribeRenderTarget(Device& device, Resource* resource,
                                const D3D12_RENDER_TARGET_VIEW_DESC* desc) {
  // Level 0 and layer 0 stay for a null description and for dimensions that are not handled below,
  // such as multisampled 2D.
  Part part{VK_IMAGE_VIEW_TYPE_2D, 0, 1};
  if (desc && desc->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2D) {
    part.first_level = desc->Texture2D.MipSlice;
  } else if (desc && desc->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2DARRAY) {
    part.first_level = desc->Texture2DArray.MipSlice;
    part.first_layer = desc->Texture2DArray.FirstArraySlice;
  }
  return DescribeTarget(device, resource, FormatOf(desc, resource), part,
                        VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
}

Descriptor DescribeDepthStencil(Device& device, Resource* resource,
                                const D3D12_DEPTH_STENCIL_VIEW_DESC* desc) {
  Part part{VK_IMAGE_VIEW_TYPE_2D, 0, 1};
  if (desc && desc->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2D) {
    part.first_level = desc->Texture2D.MipSlice;
  } else if (desc && desc->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2DARRAY) {
    part.first_level = desc->Texture2DArray.MipSlice;
    part.first_layer = desc->Texture2DArray.FirstArraySlice;
  }
  // The wanted format has to be a known one even though the texture's own replaces it in the
  // record: without it DescribeTarget returns nothing. It also still supplies the record's
  // component type.
  return DescribeTarget(device, resource, FormatOf(desc, resource), part,
                        VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT);
}

}  // namespace platform::graphics
