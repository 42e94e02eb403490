// One level of a guest texture: where its blocks lie, and how they are taken out. A texel of a
// plain format is a block, too.
#pragma once

#include <bit>
#include <cstdint>

#include "d3d9/resources/textures/image.h"
#include "d3d9/texture_fetch.h"
#include "zub/graphics/texture_layout.h"

namespace qx4::d3d9 {

namespace texture_layout = zub::graphics::texture_layout;

struct GuestLevel {
  uint32_t block_size_log2() const { return std::countr_zero(bytes_per_block); }
  uint32_t row_size() const { return blocks_x * bytes_per_block; }
  uint32_t row_pitch() const { return pitch * bytes_per_block; }
  uint32_t OffsetOf(uint32_t x, uint32_t y) const {
    return tiled ? texture_layout::TiledOffset2D(origin.x_blocks + x, origin.y_blocks + y, pitch,
                                                 block_size_log2())
                 : (origin.y_blocks + y) * row_pitch() + (origin.x_blocks + x) * bytes_per_block;
  }
  // The level's bytes with the padding, and up to the last block where that lies beyond the
  // padding.
  uint32_t size() const;

  uint32_t width, height;  // in texels
  uint32_t blocks_x, blocks_y;
  uint32_t pitch, rows;  // in blocks, with the padding
  uint32_t bytes_per_block;
  xenos::Endian endian;
  bool tiled;
  texture_layout::PackedMipOffset origin;  // the level's place in a packed tail
  uint32_t offset;                         // of a mip, from the mip address
};

// The texture's height: 1 for one dimension, whatever the fetch constant says.
inline uint32_t HeightOf(const TextureFetchDesc& fetch) {
  return fetch.dimension == xenos::DataDimension::k1D ? 1 : fetch.height;
}

// Describes a level of the fetch's format. All sizes are in texels.
GuestLevel MeasureLevel(const TextureFetchDesc& fetch, uint32_t width, uint32_t height,
                        uint32_t pitch);
GuestLevel MeasureBaseLevel(const TextureFetchDesc& fetch);

// Untiles the blocks and gives them the host's byte order.
void CopyTextureRows(Rows destination, const uint8_t* source, const GuestLevel& level);

// The size of a volume whose slices are each like `level`.
uint64_t VolumeSize(const GuestLevel& level, uint32_t depth);
void CopyVolumeSlice(Rows destination, const uint8_t* source, const GuestLevel& level, uint32_t z);

}  // namespace qx4::d3d9
