// Where the texels of a guest texture lie in memory.
//
// A texture has a base level at one address and its mips at another. Levels are padded to tiles of
// 32 x 32 blocks, which are shuffled inside when the texture is tiled; the levels of 16 texels and
// less can share one tile, the packed tail.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "zub/graphics/fetch_constants.h"
#include "zub/graphics/texture_formats.h"

namespace zub::graphics::texture_layout {

inline constexpr uint32_t kTileSize = 32;  // blocks, in both directions
inline constexpr uint32_t kTileDepth = 4;
inline constexpr uint32_t kLinearRowAlignment = 256;  // bytes, in mips
inline constexpr uint32_t kMaxLevels = 14;
inline constexpr uint32_t kNoPackedLevel = UINT32_MAX;

// Fetch constants.

struct TextureSize {
  uint32_t width_minus_1;
  uint32_t height_minus_1;
  uint32_t depth_minus_1;  // or layers
  uint32_t base_page;      // 0 when the base level is not used
  uint32_t mip_page;       // 0 when no other is
  uint32_t mip_min_level;
  uint32_t mip_max_level;
};
TextureSize GetTextureSizeFromFetchConstant(const xenos::TextureFetchConstant& fetch);

// X, Y and Z. Directions that the texture does not have, and cubes, clamp to the edge.
std::array<xenos::ClampMode, 3> GetNormalizedClampModes(const xenos::TextureFetchConstant& fetch);

// The xenos::TextureSign of each component of the result, two bits each, X first.
uint8_t ComputeSwizzledSigns(const xenos::TextureFetchConstant& fetch);

// Tiles. Coordinates, pitches and heights count blocks, results bytes.

constexpr int32_t TiledOffset2D(int32_t x, int32_t y, uint32_t pitch, uint32_t block_size_log2) {
  const uint32_t macro = ((pitch + 31) / 32 * (y >> 5) + (x >> 5)) << (block_size_log2 + 7);
  const uint32_t micro = ((x & 7) + ((y & 0xE) << 2)) << block_size_log2;
  const uint32_t t = macro + ((micro & ~0xF) << 1) + ((y & 1) << 4) + (micro & 0xF);
  return ((t & ~0x1FF) << 3) + ((t & 0x1C0) << 2) + (t & 0x3F) + ((y & 0x10) << 7) +
         ((((x >> 3) + (y >> 2 & 2)) & 3) << 6);
}

constexpr int32_t TiledOffset3D(int32_t x, int32_t y, int32_t z, uint32_t pitch, uint32_t height,
                                uint32_t block_size_log2) {
  const uint32_t tile =
      (x >> 5) + (pitch + 31) / 32 * ((y >> 4) + 2 * ((height + 31) / 32) * (z >> 2));
  const uint32_t macro = tile << (block_size_log2 + 6) & 0x0FFFFFFF;
  const uint32_t micro = ((x & 7) + ((y & 6) << 2)) << block_size_log2;
  const uint32_t t = (macro << 2) + ((micro & ~0xF) << 1) + ((z & 3) << (block_size_log2 + 6)) +
                     ((y & 1) << 4) + (micro & 0xF);
  const uint32_t bank = ((y >> 3) + (z >> 2)) & 1;
  const uint32_t pipe = ((x >> 2 & 6) + (bank << 2)) & 6;
  return (((t >> 3 & 0x38) | bank << 6 | pipe) << 5) + ((t & ~0x1FF) << 3) + (t & 0x3F);
}

// A bound on the offsets of all blocks below the ends.
uint32_t TiledExtent2D(uint32_t x_end, uint32_t y_end, uint32_t pitch, uint32_t block_size_log2);
uint32_t TiledExtent3D(uint32_t x_end, uint32_t y_end, uint32_t z_end, uint32_t pitch,
                       uint32_t height, uint32_t block_size_log2);

// The packed tail.

struct PackedMipOffset {
  uint32_t x_blocks = 0;
  uint32_t y_blocks = 0;
  uint32_t z = 0;

  bool operator==(const PackedMipOffset&) const = default;
};

// Where a level of a texture of this size lies in the tail. Nothing when it is too large for that.
std::optional<PackedMipOffset> ComputePackedMipOffset3D(uint32_t width, uint32_t height,
                                                        uint32_t depth, xenos::TextureFormat format,
                                                        uint32_t level);

// The size is that of the tail's first level, from which `tail_level` counts.
std::optional<PackedMipOffset> ComputePackedMipOffset2D(uint32_t width, uint32_t height,
                                                        const TextureFormatTraits& traits,
                                                        uint32_t tail_level);

// One level.

struct TextureExtent {
  uint32_t width;  // texels, with the padding
  uint32_t height;
  uint32_t blocks_x;
  uint32_t blocks_y;
  uint32_t pitch_blocks_x;  // with the padding
  uint32_t pitch_blocks_y;
  uint32_t depth;
};

// With `guest`, the extent is padded as in guest memory, not only to whole blocks.
TextureExtent CalculateTextureExtent(const TextureFormatTraits& traits, uint32_t width,
                                     uint32_t height, uint32_t depth, bool tiled, bool guest);

// The whole texture.

struct GuestLevelLayout {
  uint32_t row_pitch;       // bytes from one row of blocks to the next
  uint32_t rows_per_slice;  // rows of blocks
  uint32_t layer_stride;
  // How much of these sizes the texels take.
  uint32_t extent_x_blocks;
  uint32_t extent_y_blocks;
  uint32_t extent_z;
  uint32_t layer_extent;
  uint32_t level_extent;  // bytes, of all layers
};

struct GuestTextureLayout {
  GuestLevelLayout base;
  // The mips by level. The one at `packed_level` covers the whole tail, and none follows it.
  std::array<GuestLevelLayout, kMaxLevels> mips;
  std::array<uint32_t, kMaxLevels> mip_offsets;  // from the mip address
  uint32_t mips_extent;
  uint32_t max_level;
  uint32_t packed_level;  // or kNoPackedLevel
  uint32_t layer_count;
};

struct GuestTextureShape {
  xenos::DataDimension dimension;
  uint32_t base_pitch_div_32;
  uint32_t width;
  uint32_t height;
  uint32_t depth_or_layers;
  bool tiled;
  xenos::TextureFormat format;
  bool packed_mips;
  bool has_base;
  uint32_t max_level;
};

// All zero for a texture without texels.
GuestTextureLayout ComputeGuestTextureLayout(const GuestTextureShape& shape);

// Swaps whole elements of the mode's size; a rest is not copied.
void CopyWithEndianSwap(xenos::Endian endian, void* destination, const void* source, size_t size);

}  // namespace zub::graphics::texture_layout
