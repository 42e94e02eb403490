/*
 * Measures guest levels in blocks and copies their blocks into host rows, untiled and in the
 * host's byte order. MeasureLevel fills a GuestLevel, whose OffsetOf and size() then say where
 * blocks lie and how much memory they span. CopyTextureRows takes out a two-dimensional level, and
 * CopyVolumeSlice one slice of a volume. On the tiled paths a row is first gathered block by block
 * or in runs and then swapped in place. The destination needs row_size() bytes in each of blocks_y
 * rows.
 */
#include "d3d9/resources/textures/guest_level.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "d3d9/resources/flags.h"
#include "zub/core/bits.h"

namespace qx4::d3d9 {
namespace {

using texture_layout::kTileSize;
using texture_layout::TiledOffset2D;

// The swap of bytes that a block needs. A swap of units that are wider than a block does nothing.
xenos::Endian SwapInsideBlocks(xenos::Endian endian, uint32_t bytes_per_block) {
  // A one-byte block has nothing to swap in units of two, and a two-byte block nothing in units of
  // four, so both give kNone. Two-byte blocks with k8in16 keep their swap.
  const uint32_t unit = endian == xenos::Endian::k8in16 ? 2 : 4;
  return unit <= bytes_per_block ? endian : xenos::Endian::kNone;
}

// Source and destination are the same row. Only the blocks of the level are swapped, not the
// padding of the destination.
void SwapRow(uint8_t* row, const GuestLevel& level) {
  if (level.endian == xenos::Endian::kNone) return;
  texture_layout::CopyWithEndianSwap(level.endian, row, row, level.row_size());
}

// Where each block lies within a tile. All tiles have the same order.
template <uint32_t kSizeLog2>
constexpr auto kOffsetsInTile = [] {
  // The pitch passed below is a single tile, so the offsets start from zero in the tile and must
  // fit into 16 bits. The loops set every element.
  std::array<std::array<uint16_t, kTileSize>, kTileSize> offsets;
  for (uint32_t y = 0; y < kTileSize; ++y) {
    for (uint32_t x = 0; x < kTileSize; ++x) {
      offsets[y][x] = TiledOffset2D(x, y, kTileSize, kSizeLog2);
    }
  }
  return offsets;
}();

// Splits each address into the start of a tile, computed once per tile, and an offset from the
// table. kRun is 8 blocks for sizes of 1 and 2 bytes, then 4, 2 and 1 for 4, 8 and 16 bytes, so a
// run is never longer than 16 bytes.
template <uint32_t kSizeLog2>
void UntileRowByTable(uint8_t* row, const uint8_t* source, const GuestLevel& level, uint32_t y) {
  // How many blocks that are neighbours in a row are neighbours in a tile's memory, too.
  constexpr uint32_t kRun = std::min(8, 16 >> kSizeLog2);
  // Moves the row to the level's place in a packed tail; x starts at the origin for the same
  // reason.
  y += level.origin.y_blocks;
  const auto& offsets = kOffsetsInTile<kSizeLog2>[y % kTileSize];
  const uint32_t end = level.origin.x_blocks + level.blocks_x;
  for (uint32_t x = level.origin.x_blocks; x < end;) {
    const uint32_t tile_x = x / kTileSize * kTileSize;
    const uint8_t* const tile =
        source + TiledOffset2D(tile_x, y / kTileSize * kTileSize, level.pitch, kSizeLog2);
    const uint32_t tile_end = std::min(end, tile_x + kTileSize);
    // Runs are contiguous only from a multiple of kRun. With 4-byte blocks and x from 0 to 14,
    // runs start at 0, 4 and 8.
    for (; x % kRun == 0 && x + kRun <= tile_end; x += kRun, row += kRun << kSizeLog2) {
      std::memcpy(row, tile + offsets[x - tile_x], kRun << kSizeLog2);
    }
    // Takes what is left of the tile, here 12 and 13. If x started off a multiple of kRun, this
    // loop copies the whole rest of the first tile, and the next tile starts aligned.
    for (; x < tile_end; ++x, row += 1 << kSizeLog2) {
      std::memcpy(row, tile + offsets[x - tile_x], 1 << kSizeLog2);
    }
  }
}

// Computes each address in full. OffsetOf adds the origin, so `y` must not be moved here as it is
// in UntileRowByTable.
void UntileRowByBlocks(uint8_t* row, const uint8_t* source, const GuestLevel& level, uint32_t y) {
  for (uint32_t x = 0; x < level.blocks_x; ++x, row += level.bytes_per_block) {
    std::memcpy(row, source + level.OffsetOf(x, y), level.bytes_per_block);
  }
}

// Indexed by the log2 of the block's size: 8-byte blocks take entry 3. Sizes must be powers of two
// up to 16 bytes.
constexpr std::array kUntilersByTable = {UntileRowByTable<0>, UntileRowByTable<1>,
                                         UntileRowByTable<2>, UntileRowByTable<3>,
                                         UntileRowByTable<4>};

}  // namespace

uint32_t GuestLevel::size() const {
  // A level with an origin can end beyond its padding. Linear, with a pitch of 8 blocks of 4
  // bytes, 2 rows and 8 blocks from x = 4, the padding is 64 bytes, but the last row ends at 32 +
  // 12 * 4 = 80. There must be at least one row of blocks, as 1 is subtracted.
  const uint32_t reach =
      tiled ? texture_layout::TiledExtent2D(origin.x_blocks + blocks_x, origin.y_blocks + blocks_y,
                                            pitch, block_size_log2())
            : OffsetOf(blocks_x, blocks_y - 1);
  return std::max(rows * row_pitch(), reach);
}

GuestLevel MeasureLevel(const TextureFetchDesc& fetch, uint32_t width, uint32_t height,
                        uint32_t pitch) {
  const zub::graphics::TextureFormatTraits& traits =
      zub::graphics::GetTextureFormatTraits(fetch.format);
  const texture_layout::TextureExtent extent =
      texture_layout::CalculateTextureExtent(traits, pitch, height, 1, fetch.tiled, true);
  // blocks_x comes from the width and not from the pitch, so padding is never copied: 10 texels in
  // blocks of 4 make 3 blocks. Origin and offset start at zero, and the planning code sets them
  // where needed.
  return {.width = width,
          .height = height,
          .blocks_x = zub::DivideRoundingUp(width, traits.block_width),
          .blocks_y = extent.blocks_y,
          .pitch = extent.pitch_blocks_x,
          .rows = extent.pitch_blocks_y,
          .bytes_per_block = traits.bytes_per_block(),
          .endian = SwapInsideBlocks(fetch.endian, traits.bytes_per_block()),
          .tiled = fetch.tiled};
}

GuestLevel MeasureBaseLevel(const TextureFetchDesc& fetch) {
  // A fetch without a pitch is taken to be as wide as its texture.
  return MeasureLevel(fetch, fetch.width, HeightOf(fetch), fetch.pitch ? fetch.pitch : fetch.width);
}

void CopyTextureRows(Rows destination, const uint8_t* source, const GuestLevel& level) {
  // Linear rows are contiguous, so one call copies and swaps a whole row.
  if (!level.tiled) {
    for (uint32_t y = 0; y < level.blocks_y; ++y) {
      texture_layout::CopyWithEndianSwap(level.endian, destination[y],
                                         source + level.OffsetOf(0, y), level.row_size());
    }
    return;
  }
  const auto untile =
      FLAGS(qx4_d3d9_fast_detile) ? kUntilersByTable[level.block_size_log2()] : UntileRowByBlocks;
  for (uint32_t y = 0; y < level.blocks_y; ++y) {
    untile(destination[y], source, level, y);
    SwapRow(destination[y], level);
  }
}

// How many bytes a volume takes. Its tiles are four slices deep, and its size is a multiple of a
// tile of one-byte blocks. Rows that are longer than the pitch reach into what follows, by two
// tiles at a time.
uint64_t VolumeSize(const GuestLevel& level, uint32_t depth) {
  // Widened before multiplying, so that the product does not overflow 32 bits.
  const uint64_t slice_size = uint64_t{level.rows} * level.row_pitch();
  // The std::min keeps the unsigned difference at zero when the row fits into the pitch.
  const uint64_t overhang =
      zub::RoundUp(level.blocks_x - std::min(level.blocks_x, level.pitch), 2 * kTileSize);
  if (!level.tiled) return slice_size * depth + overhang * level.bytes_per_block;
  constexpr uint32_t kSmallestTile = kTileSize * kTileSize * texture_layout::kTileDepth;
  // The bytes of one column of blocks through all rows and slices of a tile.
  const uint64_t tile_column = kTileSize * texture_layout::kTileDepth * level.bytes_per_block;
  // Slices are counted in whole tiles: a depth of 5 takes the space of 8.
  return zub::RoundUp(
      slice_size * zub::RoundUp(depth, texture_layout::kTileDepth) + overhang * tile_column,
      kSmallestTile);
}

void CopyVolumeSlice(Rows destination, const uint8_t* source, const GuestLevel& level, uint32_t z) {
  if (!level.tiled) {
    // Linear slices follow each other at the padded size, so a slice is an ordinary level.
    return CopyTextureRows(destination, source + z * level.rows * level.row_pitch(), level);
  }
  for (uint32_t y = 0; y < level.blocks_y; ++y) {
    for (uint32_t x = 0; x < level.blocks_x; ++x) {
      // Slices are interleaved within a tile, so `z` goes into every block's offset and cannot be
      // added once to `source`.
      const uint32_t offset =
          texture_layout::TiledOffset3D(x, y, z, level.pitch, level.rows, level.block_size_log2());
      std::memcpy(destination[y] + x * level.bytes_per_block, source + offset,
                  level.bytes_per_block);
    }
    SwapRow(destination[y], level);
  }
}

}  // namespace qx4::d3d9
