/*
 * Translates Direct3D's texel and vertex formats into Vulkan's and tells what a texel format may
 * be used for. Two constant tables hold the translations. The searches return a pointer into them,
 * which needs no release, or null for a format that is not listed. CheckFormat starts from such a
 * search and asks the driver about mipmap generation alone; its other answers come from the table
 * and fixed rules.
 */
#include "d3d9/formats.h"

#include <algorithm>

namespace platform::d3d9 {
namespace {

constexpr auto kR = VK_COMPONENT_SWIZZLE_R;
constexpr auto kG = VK_COMPONENT_SWIZZLE_G;
constexpr auto kB = VK_COMPONENT_SWIZZLE_B;
constexpr auto kA = VK_COMPONENT_SWIZZLE_A;
constexpr auto kOne = VK_COMPONENT_SWIZZLE_ONE;

// The one Vulkan format takes both the linear and the sRGB place, so asking for sRGB changes
// nothing.
constexpr Format Plain(D3DFORMAT format, VkFormat vulkan, uint8_t bytes,
                       VkComponentMapping components = {}) {
  return {format, vulkan, vulkan, bytes, 1, components};
}

// The numbers are the bytes in a block and its width in texels: DXT1 has 8 bytes for 4 by 4, so
// 256 by 256 texels take 64 * 64 * 8 = 32768 bytes. The swizzles put channels where Direct3D has
// them and make missing ones read 1. In A4R4G4B4 alpha has the top four bits, where Vulkan's
// format has blue, so alpha is read from kB.
constexpr Format kFormats[] = {
    {D3DFMT_A8R8G8B8, VK_FORMAT_B8G8R8A8_UNORM, VK_FORMAT_B8G8R8A8_SRGB, 4, 1},
    {D3DFMT_DXT1, VK_FORMAT_BC1_RGBA_UNORM_BLOCK, VK_FORMAT_BC1_RGBA_SRGB_BLOCK, 8, 4},
    {D3DFMT_DXT3, VK_FORMAT_BC2_UNORM_BLOCK, VK_FORMAT_BC2_SRGB_BLOCK, 16, 4},
    {D3DFMT_DXT5, VK_FORMAT_BC3_UNORM_BLOCK, VK_FORMAT_BC3_SRGB_BLOCK, 16, 4},
    {D3DFMT_L8, VK_FORMAT_R8_UNORM, VK_FORMAT_R8_SRGB, 1, 1, {kR, kR, kR, kOne}},
    Plain(D3DFMT_A8L8, VK_FORMAT_R8G8_UNORM, 2, {kR, kR, kR, kG}),
    Plain(D3DFMT_R5G6B5, VK_FORMAT_R5G6B5_UNORM_PACK16, 2),
    Plain(D3DFMT_A1R5G5B5, VK_FORMAT_A1R5G5B5_UNORM_PACK16, 2),
    Plain(D3DFMT_A4R4G4B4, VK_FORMAT_B4G4R4A4_UNORM_PACK16, 2, {kG, kR, kA, kB}),
    Plain(D3DFMT_R16F, VK_FORMAT_R16_SFLOAT, 2, {kR, kOne, kOne, kOne}),
    Plain(D3DFMT_G16R16F, VK_FORMAT_R16G16_SFLOAT, 4, {kR, kG, kOne, kOne}),
    Plain(D3DFMT_A16B16G16R16F, VK_FORMAT_R16G16B16A16_SFLOAT, 8),
    Plain(D3DFMT_R32F, VK_FORMAT_R32_SFLOAT, 4, {kR, kOne, kOne, kOne}),
    Plain(D3DFMT_D24S8, VK_FORMAT_D24_UNORM_S8_UINT, 4, {kR, kR, kR, kR}),
    Plain(D3DFMT_INTZ, VK_FORMAT_D24_UNORM_S8_UINT, 4, {kR, kR, kR, kR}),
};

// Types with a component type named here reach the shader as integers, the normalised ones as
// fractions: a byte of 255 is 255 in UBYTE4 and 1.0 in UBYTE4N.
constexpr VertexFormat kVertexFormats[] = {
    {D3DDECLTYPE_FLOAT1, VK_FORMAT_R32_SFLOAT},
    {D3DDECLTYPE_FLOAT2, VK_FORMAT_R32G32_SFLOAT},
    {D3DDECLTYPE_FLOAT3, VK_FORMAT_R32G32B32_SFLOAT},
    {D3DDECLTYPE_FLOAT4, VK_FORMAT_R32G32B32A32_SFLOAT},
    {D3DDECLTYPE_D3DCOLOR, VK_FORMAT_B8G8R8A8_UNORM},
    {D3DDECLTYPE_UBYTE4, VK_FORMAT_R8G8B8A8_UINT, shader::ComponentType::kUint},
    {D3DDECLTYPE_SHORT2, VK_FORMAT_R16G16_SINT, shader::ComponentType::kSint},
    {D3DDECLTYPE_SHORT4, VK_FORMAT_R16G16B16A16_SINT, shader::ComponentType::kSint},
    {D3DDECLTYPE_UBYTE4N, VK_FORMAT_R8G8B8A8_UNORM},
    {D3DDECLTYPE_SHORT2N, VK_FORMAT_R16G16_SNORM},
    {D3DDECLTYPE_SHORT4N, VK_FORMAT_R16G16B16A16_SNORM},
    {D3DDECLTYPE_USHORT2N, VK_FORMAT_R16G16_UNORM},
    {D3DDECLTYPE_USHORT4N, VK_FORMAT_R16G16B16A16_UNORM},
    {D3DDECLTYPE_FLOAT16_2, VK_FORMAT_R16G16_SFLOAT},
    {D3DDECLTYPE_FLOAT16_4, VK_FORMAT_R16G16B16A16_SFLOAT},
};

}  // namespace

const Format* FindFormat(D3DFORMAT format) {
  const Format* found = std::ranges::find(kFormats, format, &Format::format);
  return found == std::end(kFormats) ? nullptr : found;
}

HRESULT CheckFormat(const graphics::VulkanDevice& vulkan, D3DFORMAT name, D3DRESOURCETYPE type,
                    DWORD usage) {
  const Format* format = FindFormat(name);
  // Depth formats and the depth usage go together: either without the other is refused.
  if (!format || format->is_depth() != (usage == D3DUSAGE_DEPTHSTENCIL)) return D3DERR_NOTAVAILABLE;
  const auto can = [&](VkFormatFeatureFlags features) {
    // All the features asked for have to be there, not just some.
    return (vulkan.FeaturesOf(format->linear) & features) == features;
  };
  const bool is_flat = type == D3DRTYPE_TEXTURE || type == D3DRTYPE_SURFACE;
  // The usage is compared as a whole, so a combination of flags ends at the default and is
  // refused.
  switch (usage) {
    case 0:
      return D3D_OK;
    case D3DUSAGE_DEPTHSTENCIL:
      return is_flat ? D3D_OK : D3DERR_NOTAVAILABLE;
    case D3DUSAGE_RENDERTARGET:
      return is_flat && (name == D3DFMT_A8R8G8B8 || name == D3DFMT_R32F) ? D3D_OK
                                                                         : D3DERR_NOTAVAILABLE;
    case D3DUSAGE_AUTOGENMIPMAP:
      // Each level is made by a filtered blit from the one before, so the format has to be source,
      // target and linearly filtered. Compressed blocks are left out. D3DOK_NOAUTOGEN is a success
      // code: the format is usable, but its levels are not generated.
      return can(VK_FORMAT_FEATURE_BLIT_SRC_BIT | VK_FORMAT_FEATURE_BLIT_DST_BIT |
                 VK_FORMAT_FEATURE_SAMPLED_IMAGE_FILTER_LINEAR_BIT) &&
                     format->block_width == 1 && type != D3DRTYPE_VOLUMETEXTURE
                 ? D3D_OK
                 : D3DOK_NOAUTOGEN;
    default:
      return D3DERR_NOTAVAILABLE;
  }
}

// The type is the byte from a vertex element. A null result tells the caller that no such type is
// offered.
const VertexFormat* FindVertexFormat(BYTE type) {
  const VertexFormat* found = std::ranges::find(kVertexFormats, type, &VertexFormat::type);
  return found == std::end(kVertexFormats) ? nullptr : found;
}

}  // namespace platform::d3d9
