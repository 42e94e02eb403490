// Blocks of 4 x 4 texels, little-endian, on the CPU: for the formats and swizzles that the device
// cannot sample, and for the mips that it cannot make.
//
// A `format` is D3DFMT_DXT1, D3DFMT_DXT3 or D3DFMT_DXT5. Sizes are in texels, and nothing is
// written beyond them.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/resources/textures/image.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

inline constexpr uint32_t kBlockSide = 4;
template <class Texel>
using BlockOf = std::array<Texel, kBlockSide * kBlockSide>;  // row by row

constexpr bool IsBlockCompressed(D3DFORMAT format) {
  return format == D3DFMT_DXT1 || format == D3DFMT_DXT3 || format == D3DFMT_DXT5;
}
constexpr uint32_t BcBlockSize(D3DFORMAT format) { return format == D3DFMT_DXT1 ? 8 : 16; }

struct BlockImage {
  ConstRows blocks;
  uint32_t width;
  uint32_t height;
};

// Only DXT1 has the mode of three colours and transparency.
std::array<Rgba, 4> DecodeBc1Colors(const uint8_t* block, bool is_dxt1);
BlockOf<uint8_t> DecodeBc4Block(const uint8_t* block);
BlockOf<Rgba> DecodeBcBlock(D3DFORMAT format, const uint8_t* block);
RgbaImage DecodeBcImage(D3DFORMAT format, const BlockImage& source);

// These write A8R8G8B8.
void DecodeBcSwizzled(Rows level, const BlockImage& source, D3DFORMAT format, uint32_t swizzle);
void DecodeDxnBlocks(Rows level, const BlockImage& source);
void DecodeSingleChannelBlocks(Rows level, const BlockImage& source, bool has_8_bits);

// Makes an image of half the size, but at least one texel.
RgbaImage DownsampleRgba(const RgbaImage& source);

void EncodeBc4Block(const BlockOf<Rgba>& texels, uint32_t channel, uint8_t* block);
void EncodeBcImage(D3DFORMAT format, const RgbaImage& image, Rows blocks);

}  // namespace qx4::d3d9
