// Direct3D 9's formats of textures and vertices, as the driver has them.
#pragma once

#include <vulkan/vulkan.h>

#include "graphics/vulkan_device.h"
#include "platform/d3d9.h"
#include "shader/translator.h"

namespace platform::d3d9 {

struct Format {
  D3DFORMAT format;
  VkFormat linear;
  VkFormat srgb;  // the same for those that have no such form
  uint8_t block_bytes;
  uint8_t block_width;  // and height, in texels
  VkComponentMapping components{};

  bool is_depth() const { return linear == VK_FORMAT_D24_UNORM_S8_UINT; }
  uint32_t BlocksFor(uint32_t texels) const { return (texels + block_width - 1) / block_width; }
};

const Format* FindFormat(D3DFORMAT format);  // null when it is not offered

// Whether textures can be made for the usage: D3D_OK, D3DERR_NOTAVAILABLE, or D3DOK_NOAUTOGEN when
// all but the making of mip levels can be done.
HRESULT CheckFormat(const graphics::VulkanDevice& vulkan, D3DFORMAT format, D3DRESOURCETYPE type,
                    DWORD usage);

// In bytes; 0 for what is no format of indices.
constexpr uint32_t IndexSize(D3DFORMAT format) {
  return format == D3DFMT_INDEX16 ? 2 : format == D3DFMT_INDEX32 ? 4 : 0;
}

struct VertexFormat {
  D3DDECLTYPE type;
  VkFormat vulkan;
  // Drivers need not turn integers into floats: shaders do.
  shader::ComponentType components = shader::ComponentType::kFloat;
};

const VertexFormat* FindVertexFormat(BYTE type);  // null when it is not offered

}  // namespace platform::d3d9
