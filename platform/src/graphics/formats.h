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
  uint8_t block_size = 1;  // texels along an edge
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
  // That it takes to cover so many texels along an edge.
  uint32_t BlocksFor(uint32_t texels) const { return (texels + block_size - 1) / block_size; }
};

// Null for formats that textures and views cannot have here.
const Format* FindFormat(DXGI_FORMAT format);

// The format of a depth buffer that is made with `format`: typeless ones name none themselves.
VkFormat DepthFormatOf(DXGI_FORMAT format);

}  // namespace platform::graphics
