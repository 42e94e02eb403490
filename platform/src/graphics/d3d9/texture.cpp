/*
 * Checks what a caller asks of a texture, lays out its mip levels and then backs it with either a
 * Vulkan image or zeroed plain memory. Create settles the shape, format and layouts first, since
 * the image, its views and the locks are all derived from them. Plain memory uses the layouts as
 * real offsets, while images use them for their extents, their byte count and the offsets of
 * uploads. Automatic mip levels are in the layouts and the image but not in the shape's level
 * count, and blits fill them.
 */
#include "d3d9/texture.h"

#include <algorithm>
#include <bit>

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

constexpr DWORD kTargetUsages = D3DUSAGE_RENDERTARGET | D3DUSAGE_DEPTHSTENCIL;
constexpr uint32_t kLargestVolume = 2048;

constexpr VkImageViewType ViewTypeOf(D3DRESOURCETYPE type) {
  if (type == D3DRTYPE_CUBETEXTURE) return VK_IMAGE_VIEW_TYPE_CUBE;
  return type == D3DRTYPE_VOLUMETEXTURE ? VK_IMAGE_VIEW_TYPE_3D : VK_IMAGE_VIEW_TYPE_2D;
}

// The usage is compared as a whole, so a value that joins one of these flags with another gives no
// attachment usage.
constexpr VkImageUsageFlags AttachmentUsageOf(DWORD usage) {
  if (usage == D3DUSAGE_RENDERTARGET) return VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
  return usage == D3DUSAGE_DEPTHSTENCIL ? VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT : 0;
}

// The driver answers for the exact combination of format, type, usage and flags, so all of these
// must be final before the call.
bool CanCreate(const graphics::VulkanDevice& vulkan, const VkImageCreateInfo& info) {
  VkImageFormatProperties most;
  return vkGetPhysicalDeviceImageFormatProperties(vulkan.physical(), info.format, info.imageType,
                                                  info.tiling, info.usage, info.flags,
                                                  &most) == VK_SUCCESS &&
         info.extent.width <= most.maxExtent.width && info.extent.height <= most.maxExtent.height &&
         info.extent.depth <= most.maxExtent.depth;
}

}  // namespace

// bytes_ is also set for plain memory and where no image could be made, and neither was added to
// the recorder's sum. Only an existing image was, even if its views failed later.
Texture::~Texture() {
  if (image_.object) recorder_->texture_bytes() -= bytes_;
}

HRESULT Texture::Create(const TextureShape& shape) {
  const auto [width, height, depth] = shape.extent;
  const uint32_t longest = std::max({width, height, depth});
  // The longest side halves down to 1: a 300x20 texture has bit_width(300) = 9 levels, with widths
  // 300, 150, 75, 37, 18, 9, 4, 2 and 1.
  const uint32_t all_levels = std::bit_width(longest);
  if (!width || !height || !depth || shape.levels > all_levels ||
      longest > (shape.type == D3DRTYPE_VOLUMETEXTURE ? kLargestVolume : kLargestTexture)) {
    return Refuse("a texture's size or number of levels cannot be");
  }
  // This can be a success other than D3D_OK, such as D3DOK_NOAUTOGEN, so it is kept and returned
  // once the image exists.
  const HRESULT offered = CheckFormat(recorder_->vulkan(), shape.format, shape.type, shape.usage);
  // The default pool goes with whatever usage CheckFormat accepted, system memory only with a
  // usage of 0.
  if (FAILED(offered) ||
      (shape.pool != D3DPOOL_DEFAULT && (shape.pool != D3DPOOL_SYSTEMMEM || shape.usage))) {
    return Refuse("a texture's format, usage and pool are not offered together");
  }

  shape_ = shape;
  format_ = FindFormat(shape.format);
  // Callers see one level whatever number they asked for. The layouts still get the whole chain,
  // unless the format cannot have its levels generated.
  if (shape.usage == D3DUSAGE_AUTOGENMIPMAP) {
    shape_.levels = 1;
    LayOut(offered == D3DOK_NOAUTOGEN ? 1 : all_levels);
  } else {
    if (!shape.levels) shape_.levels = all_levels;
    LayOut(shape_.levels);
  }
  if (!is_in_memory()) return CreateImage() ? offered : D3DERR_OUTOFVIDEOMEMORY;
  // Texels start as zero, and the memory must come from the malloc family because Free releases it
  // with std::free.
  memory_.reset(static_cast<uint8_t*>(std::calloc(bytes_, 1)));
  return memory_ ? D3D_OK : E_OUTOFMEMORY;
}

// Appends the levels and leaves their total size in bytes_, which must be 0 at the start. With
// single-texel blocks of 4 bytes, a flat 4x2 texture gets 32 bytes at offset 0, 8 at 32 and 4 at
// 40, so 44 in all.
void Texture::LayOut(uint32_t levels) {
  for (uint32_t level = 0; level < levels; ++level) {
    // The short sides reach 1 before the longest does and must stay there: level 2 of an 8x2
    // texture is 2x1, not 2x0.
    const auto halved = [&](uint32_t size) { return std::max(size >> level, 1u); };
    const VkExtent3D extent{halved(shape_.extent.width), halved(shape_.extent.height),
                            halved(shape_.extent.depth)};
    const size_t row_bytes = format_->BlocksFor(extent.width) * format_->block_bytes;
    layouts_.push_back({extent, bytes_, row_bytes, row_bytes * format_->BlocksFor(extent.height)});
    bytes_ += layouts_.back().face_bytes() * faces();
  }
}

VkImageAspectFlags Texture::aspects() const {
  return format_->is_depth() ? VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT
                             : VK_IMAGE_ASPECT_COLOR_BIT;
}

bool Texture::CreateImage() {
  const graphics::VulkanDevice& vulkan = recorder_->vulkan();
  const VkFormat linear = vulkan.Offered(format_->linear);
  // An sRGB view is worth having only if the format has a separate sRGB twin that the card can
  // sample.
  const bool has_srgb = format_->srgb != format_->linear &&
                        vulkan.FeaturesOf(format_->srgb) & VK_FORMAT_FEATURE_SAMPLED_IMAGE_BIT;
  // The order matters, as sampled_view and target index by a bool: 0 is linear, 1 is sRGB. Without
  // an sRGB twin both places hold the linear format, so either index still finds a view.
  const std::array formats{linear, has_srgb ? format_->srgb : linear};
  // Cards compress an image only if they know all the formats that it is viewed in.
  const VkImageFormatListCreateInfo viewed_as{
      .sType = VK_STRUCTURE_TYPE_IMAGE_FORMAT_LIST_CREATE_INFO,
      .viewFormatCount = has_srgb ? 2u : 1u,
      .pViewFormats = formats.data(),
  };
  VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .pNext = &viewed_as,
      .imageType = shape_.type == D3DRTYPE_VOLUMETEXTURE ? VK_IMAGE_TYPE_3D : VK_IMAGE_TYPE_2D,
      .format = linear,
      .extent = shape_.extent,
      .mipLevels = static_cast<uint32_t>(layouts_.size()),
      .arrayLayers = faces(),
      .samples = VK_SAMPLE_COUNT_1_BIT,
      .usage = VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_TRANSFER_SRC_BIT |
               VK_IMAGE_USAGE_TRANSFER_DST_BIT | AttachmentUsageOf(shape_.usage),
  };
  // Vulkan allows views in a format other than the image's own only with this flag, and cube views
  // only with the next one.
  if (has_srgb) info.flags |= VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT;
  if (shape_.type == D3DRTYPE_CUBETEXTURE) info.flags |= VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT;
  if (!CanCreate(vulkan, info)) return false;
  image_.object = graphics::Image::Create(recorder_->device().memory(), info);
  if (!image_.object) return false;
  // Counted as soon as the image exists, so that the destructor's subtraction matches even when a
  // later step here fails.
  recorder_->texture_bytes() += bytes_;
  if (!CreateViews(formats)) return false;

  const auto lock = recorder_->Lock();
  if (!recorder_->Open()) return false;
  recorder_->Transfer();
  const graphics::NewMemory memory{
      .image = image_.object, .aspects = aspects(), .zeroed = (shape_.usage & kTargetUsages) != 0};
  return graphics::InitializeNewMemory(recorder_->device(), recorder_->submission(), {&memory, 1});
}

bool Texture::CreateViews(const std::array<VkFormat, 2>& formats) {
  // A view that shaders sample may show depth or stencil but not both, so stencil is left out.
  // Attachment views below keep both.
  const VkImageAspectFlags sampled = aspects() & ~VK_IMAGE_ASPECT_STENCIL_BIT;
  const graphics::Life* life = image_->life();
  // For other usages targets_ stays empty, which also skips the inner loop below.
  if (shape_.usage & kTargetUsages) targets_.resize(levels());
  for (size_t i = 0; i < formats.size(); ++i) {
    // All remaining levels are included, so shaders also reach the automatic ones that callers
    // cannot see.
    sampled_views_[i] = image_->View({ViewTypeOf(shape_.type),
                                      formats[i],
                                      VK_IMAGE_USAGE_SAMPLED_BIT,
                                      {sampled, 0, VK_REMAINING_MIP_LEVELS, 0, faces()},
                                      format_->components});
    if (!sampled_views_[i]) return false;
    for (uint32_t level = 0; level < targets_.size(); ++level) {
      // One view for each level, of the first layer only. The format's component mapping is left
      // out because Vulkan demands the identity mapping for attachments.
      const VkImageView view = image_->View({VK_IMAGE_VIEW_TYPE_2D,
                                             formats[i],
                                             AttachmentUsageOf(shape_.usage),
                                             {aspects(), level, 1, 0, 1}});
      if (!view) return false;
      const VkExtent3D extent = layouts_[level].extent;
      targets_[level][i] = {
          .life = life,
          .life_number = life->number,
          .kind = graphics::Descriptor::Kind::kTarget,
          .target = {view, formats[i], aspects(), shader::ComponentType::kFloat,
                     VK_SAMPLE_COUNT_1_BIT, extent.width, extent.height},
      };
    }
  }
  return true;
}

HRESULT Texture::Lock(uint32_t face, uint32_t level, const void* part,
                      D3DLOCKED_BOX& locked) const {
  // Cleared before the checks, so a refused lock leaves a null pointer and zero pitches.
  locked = {};
  if (!is_in_memory() || face >= faces() || level >= levels() || part) {
    return Refuse("only whole levels in system memory can be locked");
  }
  const LevelLayout& layout = layouts_[level];
  locked = {static_cast<INT>(layout.row_bytes), static_cast<INT>(layout.slice_bytes),
            data(level) + face * layout.face_bytes()};
  return D3D_OK;
}

// Each level is made from the one before.
void Texture::MakeAutomaticLevels() {
  are_levels_stale_ = false;
  const auto corner = [&](uint32_t level) {
    const VkExtent3D extent = layouts_[level].extent;
    return VkOffset3D{static_cast<int32_t>(extent.width), static_cast<int32_t>(extent.height), 1};
  };
  // Without automatic levels the layouts end at levels(), so nothing is recorded.
  for (uint32_t level = levels(); level < layouts_.size(); ++level) {
    const VkImage image = Use().handle();
    const VkImageBlit region{{VK_IMAGE_ASPECT_COLOR_BIT, level - 1, 0, faces()},
                             {{}, corner(level - 1)},
                             {VK_IMAGE_ASPECT_COLOR_BIT, level, 0, faces()},
                             {{}, corner(level)}};
    // The image is both source and destination, and the general layout serves for both.
    vkCmdBlitImage(recorder_->Transfer(), image, VK_IMAGE_LAYOUT_GENERAL, image,
                   VK_IMAGE_LAYOUT_GENERAL, 1, &region, automatic_filter_);
  }
}

HRESULT Texture::SetAutomaticFilter(D3DTEXTUREFILTERTYPE filter) {
  if (filter != D3DTEXF_POINT && filter != D3DTEXF_LINEAR) {
    return Refuse("mip levels are made with the point or the linear filter");
  }
  const auto lock = recorder_->Lock();
  const VkFilter wanted = filter == D3DTEXF_LINEAR ? VK_FILTER_LINEAR : VK_FILTER_NEAREST;
  // The flag is joined, not assigned: going from linear to point and back to linear leaves the
  // levels stale, even though the last call may repeat the filter they were made with.
  are_levels_stale_ |= std::exchange(automatic_filter_, wanted) != wanted;
  return D3D_OK;
}

// An update makes the levels at once, so only a change of their filter leaves something to do.
void Texture::RenewAutomaticLevels() {
  const auto lock = recorder_->Lock();
  // If the recorder cannot open, the flag stays set and a later call tries again.
  if (are_levels_stale_ && recorder_->Open()) MakeAutomaticLevels();
}

}  // namespace platform::d3d9
