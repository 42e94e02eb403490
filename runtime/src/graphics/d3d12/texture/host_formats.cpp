/*
 * Maps guest texture formats to host ones through a table built at compile time. HostFormatOf
 * starts from the usual form in the format's row, swaps it for the uncompressed one if the size
 * does not suit the host's blocks, and then puts in the signed load shader if the key asks for it.
 * NeedsSignedCopy and HostSwizzleOf read the same row, so the answers about a format stay
 * consistent.
 */
#include "host_formats.h"

#include <array>

#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {
namespace {

using enum LoadShaderIndex;
using enum xenos::TextureFormat;

// The guest repeats a format's last component in those that it lacks.
constexpr uint32_t kRrrr = MakeSwizzle(0, 0, 0, 0);
// For formats of two components: the third and fourth read the second again.
constexpr uint32_t kRggg = MakeSwizzle(0, 1, 1, 1);
constexpr uint32_t kRgbb = MakeSwizzle(0, 1, 2, 2);
constexpr uint32_t kRgba = MakeSwizzle(0, 1, 2, 3);
// The host has six bits only in green, so the wide component is kept there.
constexpr uint32_t kRbgg = MakeSwizzle(0, 2, 1, 1);

// What the table knows of one guest format. A row whose usual form keeps blocks must also fill in
// the uncompressed form, because HostFormatOf may switch to it. A signed load shader is given
// where signed data has to be converted differently, as for 10_11_11 and 11_11_10.
struct Row {
  xenos::TextureFormat format;
  uint32_t swizzle = kRgba;
  HostFormat usual;
  HostFormat uncompressed;  // for sizes that are no whole number of blocks
  LoadShaderIndex signed_load_shader = kNone;
};

// Resource and view share one typed format, as there is no signed view. Rows that offer both UNORM
// and SNORM views spell out a typeless resource instead, which D3D12 needs for viewing the same
// data in both ways.
constexpr HostFormat Unsigned(DXGI_FORMAT format, LoadShaderIndex shader) {
  return {format, format, DXGI_FORMAT_UNKNOWN, shader};
}
// Float data carries its own sign, so one format serves as both views.
constexpr HostFormat Float(DXGI_FORMAT format, LoadShaderIndex shader) {
  return {format, format, format, shader};
}
// Sets keeps_blocks, which makes load plans count rows in blocks and lets HostFormatOf consider
// the uncompressed form.
constexpr HostFormat Blocks(DXGI_FORMAT format, LoadShaderIndex shader) {
  return {format, format, DXGI_FORMAT_UNKNOWN, shader, true};
}

// The formats that keys can have and the host can keep.
constexpr Row kRows[] = {
    {k_8, kRrrr, {DXGI_FORMAT_R8_TYPELESS, DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8_SNORM, k8}},
    {k_1_5_5_5, kRgba, Unsigned(DXGI_FORMAT_B5G5R5A1_UNORM, k1555)},
    {k_5_6_5, kRgbb, Unsigned(DXGI_FORMAT_B5G6R5_UNORM, k565)},
    {k_6_5_5, kRbgg, Unsigned(DXGI_FORMAT_B5G6R5_UNORM, k655)},
    {k_8_8_8_8,
     kRgba,
     {DXGI_FORMAT_R8G8B8A8_TYPELESS, DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_SNORM, k32}},
    {k_2_10_10_10,
     kRgba,
     {DXGI_FORMAT_R10G10B10A2_TYPELESS, DXGI_FORMAT_R10G10B10A2_UNORM, DXGI_FORMAT_UNKNOWN, k32}},
    {k_8_A, kRrrr, {DXGI_FORMAT_R8_TYPELESS, DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8_SNORM, k8}},
    {k_8_8,
     kRggg,
     {DXGI_FORMAT_R8G8_TYPELESS, DXGI_FORMAT_R8G8_UNORM, DXGI_FORMAT_R8G8_SNORM, k16}},
    {k_Cr_Y1_Cb_Y0_REP, kRgbb, Blocks(DXGI_FORMAT_G8R8_G8B8_UNORM, kCrYCbY),
     Unsigned(DXGI_FORMAT_R8G8B8A8_UNORM, kCrYCbYToRgba8)},
    {k_Y1_Cr_Y0_Cb_REP, kRgbb, Blocks(DXGI_FORMAT_R8G8_B8G8_UNORM, kYCrYCb),
     Unsigned(DXGI_FORMAT_R8G8B8A8_UNORM, kYCrYCbToRgba8)},
    {k_4_4_4_4, kRgba, Unsigned(DXGI_FORMAT_B4G4R4A4_UNORM, k4444)},
    {k_10_11_11,
     kRgbb,
     {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM,
      DXGI_FORMAT_R16G16B16A16_SNORM, k101111},
     {},
     k101111Signed},
    {k_11_11_10,
     kRgbb,
     {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM,
      DXGI_FORMAT_R16G16B16A16_SNORM, k111110},
     {},
     k111110Signed},
    {k_DXT1, kRgba, Blocks(DXGI_FORMAT_BC1_UNORM, k64),
     Unsigned(DXGI_FORMAT_R8G8B8A8_UNORM, kDxt1ToRgba8)},
    {k_DXT2_3, kRgba, Blocks(DXGI_FORMAT_BC2_UNORM, k128),
     Unsigned(DXGI_FORMAT_R8G8B8A8_UNORM, kDxt3ToRgba8)},
    {k_DXT4_5, kRgba, Blocks(DXGI_FORMAT_BC3_UNORM, k128),
     Unsigned(DXGI_FORMAT_R8G8B8A8_UNORM, kDxt5ToRgba8)},
    {k_24_8, kRrrr, Float(DXGI_FORMAT_R32_FLOAT, kDepthUnorm)},
    {k_24_8_FLOAT, kRrrr, Float(DXGI_FORMAT_R32_FLOAT, kDepthFloat)},
    {k_16, kRrrr, {DXGI_FORMAT_R16_TYPELESS, DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_R16_SNORM, k16}},
    {k_16_16,
     kRggg,
     {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_UNORM, DXGI_FORMAT_R16G16_SNORM, k32}},
    {k_16_16_16_16,
     kRgba,
     {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_UNORM,
      DXGI_FORMAT_R16G16B16A16_SNORM, k64}},
    {k_16_FLOAT, kRrrr, Float(DXGI_FORMAT_R16_FLOAT, k16)},
    {k_16_16_FLOAT, kRggg, Float(DXGI_FORMAT_R16G16_FLOAT, k32)},
    {k_16_16_16_16_FLOAT, kRgba, Float(DXGI_FORMAT_R16G16B16A16_FLOAT, k64)},
    {k_32_FLOAT, kRrrr, Float(DXGI_FORMAT_R32_FLOAT, k32)},
    {k_32_32_FLOAT, kRggg, Float(DXGI_FORMAT_R32G32_FLOAT, k64)},
    {k_32_32_32_32_FLOAT, kRgba, Float(DXGI_FORMAT_R32G32B32A32_FLOAT, k128)},
    {k_DXN, kRggg, Blocks(DXGI_FORMAT_BC5_UNORM, k128),
     Unsigned(DXGI_FORMAT_R8G8_UNORM, kDxnToRg8)},
    {k_DXT3A, kRrrr, Unsigned(DXGI_FORMAT_R8_UNORM, kDxt3A)},
    {k_DXT5A, kRrrr, Blocks(DXGI_FORMAT_BC4_UNORM, k64),
     Unsigned(DXGI_FORMAT_R8_UNORM, kDxt5AToR8)},
    {k_CTX1, kRggg, Unsigned(DXGI_FORMAT_R8G8_UNORM, kCtx1)},
    {k_DXT3A_AS_1_1_1_1, kRgba, Unsigned(DXGI_FORMAT_B4G4R4A4_UNORM, kDxt3AAs1111)},
};

// Indexed by the format's number, so that a lookup needs no search. Formats without a row keep the
// defaults: an unknown resource format, no load shader and the swizzle kRgba.
constexpr auto kRowsByFormat = [] {
  std::array<Row, xenos::kTextureFormatCount> rows{};
  for (const Row& row : kRows) rows[static_cast<uint32_t>(row.format)] = row;
  return rows;
}();

const Row& RowOf(xenos::TextureFormat format) {
  return kRowsByFormat[static_cast<uint32_t>(format)];
}

// Looks at the size of the top level alone. A BC texture 10 texels wide leaves 10 % 4 = 2, so it
// must be unpacked unless the device takes unaligned block textures. That device feature covers BC
// formats and not the 2x1 blocks of the YCbCr ones, which are therefore always measured.
bool NeedsDecompression(const TextureKey& key, const ui::d3d12::D3D12Provider& provider) {
  const TextureFormatTraits& traits = GetTextureFormatTraits(key.format);
  const bool is_bc = traits.block_width == 4 && traits.block_height == 4;
  if (is_bc && provider.AreUnalignedBlockTexturesSupported()) return false;
  return key.width() % traits.block_width || key.height() % traits.block_height;
}

}  // namespace

HostFormat HostFormatOf(const TextureKey& key, const ui::d3d12::D3D12Provider& provider) {
  const Row& row = RowOf(key.format);
  HostFormat format = row.usual;
  // Replaces the whole form, so the shader and keeps_blocks change together with the formats.
  // keeps_blocks is tested first because the other rows have no uncompressed form to switch to.
  if (format.keeps_blocks && NeedsDecompression(key, provider)) format = row.uncompressed;
  // Comes last to override the shader chosen above. For a format where NeedsSignedCopy is false
  // this yields kNone, so keys should ask for a separate signed texture just where it is true.
  if (key.signed_separate) format.load_shader = row.signed_load_shader;
  return format;
}

bool NeedsSignedCopy(xenos::TextureFormat format) {
  return RowOf(format).signed_load_shader != kNone;
}

uint32_t HostSwizzleOf(xenos::TextureFormat format) { return RowOf(format).swizzle; }

}  // namespace zub::graphics::d3d12
