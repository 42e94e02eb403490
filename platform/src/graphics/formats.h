// The formats of textures, buffers and views, as the driver has them.
#pragma once

#include <vulkan/vulkan.h>

#include <cstdint>

#include "platform/dxgi.h"
#include "shader/translator.h"

namespace platform::graphics {

struct Format {
  DXGI_FORMAT format;
  VkFormat vulkan;  // of a typeless format: what its textures are made with
  uint8_t block_bytes;
  uint8_t block_width = 1;  // in texels
  // What shaders read; none for typeless formats.
  shader::ComponentType components = shader::ComponentType::kNone;
  VkImageAspectFlags aspects = VK_IMAGE_ASPECT_COLOR_BIT;

  bool is_typeless() const { return components == shader::ComponentType::kNone; }
  bool has_stencil() const { return aspects & VK_IMAGE_ASPECT_STENCIL_BIT; }
  // Whether it names one half of a depth and stencil texture, as only views do.
  bool is_plane() const {
    constexpr VkImageAspectFlags kBoth = VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT;
    return (vulkan == VK_FORMAT_D24_UNORM_S8_UINT || vulkan == VK_FORMAT_D32_SFLOAT_S8_UINT) &&
           aspects != kBoth;
  }
  // Two texels side by side share their red and blue. Drivers sample those only as video, so their
  // textures hold whole texels, and copies into them expand the pairs.
  bool is_paired() const { return block_width == 2; }
  uint32_t block_height() const { return is_paired() ? 1 : block_width; }
  // The blocks that it takes to cover so many texels.
  uint32_t ColumnsFor(uint32_t width) const { return (width + block_width - 1) / block_width; }
  uint32_t RowsFor(uint32_t height) const { return (height + block_height() - 1) / block_height(); }
};

// Null for formats that textures and views cannot have here.
const Format* FindFormat(DXGI_FORMAT format);

// The format of a depth buffer that is made with `format`: typeless ones name none themselves.
VkFormat DepthFormatOf(DXGI_FORMAT format);

}  // namespace platform::graphics
