/*
 * Works out where the levels, layers and slices of a guest texture lie in memory and how far their
 * data reaches. ComputeGuestTextureLayout settles the layer count, the last level and the packed
 * level, and then has LevelMeasurer size the base and the stored mips with the help of the tail
 * offsets and tiled extents. Strides include the padding to tiles and to 4096 bytes, while extents
 * leave out what follows the last used row or tile. Other functions bring fetch constants into a
 * normal form, and one copies data while swapping its byte order.
 */
#include "zub/graphics/texture_layout.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "texture_sizes.h"
#include "zub/core/swap_copy.h"

namespace zub::graphics::texture_layout {
namespace {

using xenos::DataDimension;

constexpr uint32_t kLayerAlignment = 4096;

// The three largest levels of a tail lie at 16, 8 and 4 texels along its shorter side. The others
// follow along the longer one, of 2^`long_side_log2` texels, at a half of it, a quarter and so on.
uint32_t TailDistance(uint32_t tail_level, uint32_t long_side_log2) {
  // For a long side of 64 texels, a log2 of 6, the distances run 16, 8, 4 and then 32, 16, 8.
  return tail_level < 3 ? kLargestTailSide >> tail_level
                        : (1u << long_side_log2) >> (tail_level - 2);
}

// A square texture is not wide, so its first three levels step along x and the later ones along y.
// Distances are in texels: 16 makes 4 blocks in a format with blocks of 4 by 4.
PackedMipOffset PlaceInTail(uint32_t distance, uint32_t tail_level, bool is_wide,
                            const TextureFormatTraits& traits) {
  const bool along_x = (tail_level >= 3) == is_wide;
  return along_x ? PackedMipOffset{.x_blocks = distance / traits.block_width}
                 : PackedMipOffset{.y_blocks = distance / traits.block_height};
}

uint32_t FirstTailLevel(uint32_t width, uint32_t height) {
  // The shorter side is rounded up to a power of two first: 256 by 64 gives 6 - 4 = 2. The maximum
  // keeps sides below 16 from going under 0.
  return std::max(CeilLog2(std::min(width, height)), kLargestTailSideLog2) - kLargestTailSideLog2;
}

// The levels of one texture.
class LevelMeasurer {
 public:
  // Keeps references, so `shape` and `layout` must outlive it, and layer_count, max_level and
  // packed_level must be set before Measure is called. Height and depth come separately because
  // the caller sets them to 1 for dimensions that lack them.
  LevelMeasurer(const GuestTextureShape& shape, uint32_t height, uint32_t depth,
                const GuestTextureLayout& layout)
      : shape_(shape),
        traits_(GetTextureFormatTraits(shape.format)),
        height_(height),
        depth_(depth),
        layout_(layout) {}

  // The base has the pitch that the guest chose; mips are stored as if all sizes were powers of
  // two.
  GuestLevelLayout Measure(uint32_t level, bool is_base) const {
    const uint32_t width = is_base ? shape_.base_pitch_div_32 * kTileSize
                                   : MipSide(std::bit_ceil(shape_.width), level);
    const uint32_t height = is_base ? height_ : MipSide(std::bit_ceil(height_), level);
    const uint32_t pitch = DivideRoundingUp(width, traits_.block_width);

    GuestLevelLayout result{};
    result.row_pitch = AlignUp(pitch, kTileSize) * traits_.bytes_per_block();
    // Linear mips have a row alignment in bytes on top of the one in blocks.
    if (!is_base && !shape_.tiled) {
      result.row_pitch = AlignUp(result.row_pitch, kLinearRowAlignment);
    }
    result.rows_per_slice =
        shape_.dimension == DataDimension::k1D
            ? 1
            : AlignUp(DivideRoundingUp(height, traits_.block_height), kTileSize);
    // Only a 3D texture has slices within a layer. Array layers and cube faces get a whole stride
    // each.
    const uint32_t slices =
        shape_.dimension == DataDimension::k3D ? AlignUp(depth_, kTileDepth) : 1;
    result.layer_stride =
        AlignUp(result.rows_per_slice * result.row_pitch * slices, kLayerAlignment);

    if (level != layout_.packed_level) {
      Cover(result, level, {});
    } else {
      // The memory of the packed level holds the levels from there to the last, so all of them are
      // covered. The base holds only itself, but at its place in the tail: 16 by 16 texels start
      // at x = 16 and reach to 32. The offset has a value each time, since none of these levels
      // comes before the one that FirstTailLevel gave.
      for (uint32_t packed = level; packed <= (is_base ? level : layout_.max_level); ++packed) {
        Cover(result, packed,
              *ComputePackedMipOffset3D(shape_.width, height_, depth_, shape_.format, packed));
      }
    }
    result.layer_extent = LayerExtent(result, pitch);
    // The last layer counts without its padding: six faces with a stride of 8192 and an extent of
    // 5000 give 5 * 8192 + 5000 = 45960.
    result.level_extent = (layout_.layer_count - 1) * result.layer_stride + result.layer_extent;
    return result;
  }

 private:
  void Cover(GuestLevelLayout& result, uint32_t level, PackedMipOffset offset) const {
    // Takes the real size, not the power of two behind the pitch: a width of 100 is 50 texels at
    // level 1, or 13 blocks of 4, in a row made for 64.
    const uint32_t blocks_x = DivideRoundingUp(MipSide(shape_.width, level), traits_.block_width);
    const uint32_t blocks_y = DivideRoundingUp(MipSide(height_, level), traits_.block_height);
    // The maximum lets the levels of a tail grow one common box.
    result.extent_x_blocks = std::max(result.extent_x_blocks, offset.x_blocks + blocks_x);
    result.extent_y_blocks = std::max(result.extent_y_blocks, offset.y_blocks + blocks_y);
    result.extent_z = std::max(result.extent_z, offset.z + MipSide(depth_, level));
  }

  uint32_t LayerExtent(const GuestLevelLayout& level, uint32_t pitch) const {
    const uint32_t block_size = traits_.bytes_per_block();
    if (!shape_.tiled) {
      // Slices before the last count with all their rows: 2 slices of 32 rows, with 20 used, end
      // at row 32 + 20 - 1 = 51. The extents are at least 1, as MipSide does not return 0.
      const uint32_t last_row =
          (level.extent_z - 1) * level.rows_per_slice + level.extent_y_blocks - 1;
      return last_row * level.row_pitch + level.extent_x_blocks * block_size;
    }
    if (shape_.dimension == DataDimension::k3D) {
      return TiledExtent3D(level.extent_x_blocks, level.extent_y_blocks, level.extent_z, pitch,
                           level.rows_per_slice, FloorLog2(block_size));
    }
    return TiledExtent2D(level.extent_x_blocks, level.extent_y_blocks, pitch,
                         FloorLog2(block_size));
  }

  const GuestTextureShape& shape_;
  const TextureFormatTraits& traits_;
  const uint32_t height_;
  const uint32_t depth_;
  const GuestTextureLayout& layout_;
};

}  // namespace

TextureSize GetTextureSizeFromFetchConstant(const xenos::TextureFetchConstant& fetch) {
  TextureSize size{};
  // Sides that a dimension lacks stay at 0. Cubes get 6 - 1 = 5 whatever the constant says.
  switch (fetch.dimension) {
    case DataDimension::k1D:
      size = {fetch.size_1d.width_minus_1};
      break;
    case DataDimension::k2D:
      size = {fetch.size_2d.width_minus_1, fetch.size_2d.height_minus_1,
              fetch.stacked ? fetch.size_2d.layers_minus_1 : 0u};
      break;
    case DataDimension::k3D:
      size = {fetch.size_3d.width_minus_1, fetch.size_3d.height_minus_1,
              fetch.size_3d.depth_minus_1};
      break;
    case DataDimension::kCube:
      size = {fetch.size_2d.width_minus_1, fetch.size_2d.height_minus_1, kCubeFaces - 1};
      break;
  }
  size.base_page = fetch.base_page;
  if (!fetch.mip_page) return size;

  // Array layers and cube faces do not shrink from level to level, so only a 3D depth can make the
  // chain longer.
  const uint32_t depth_minus_1 = fetch.dimension == DataDimension::k3D ? size.depth_minus_1 : 0;
  const uint32_t smallest_level =
      FloorLog2(std::max({size.width_minus_1, size.height_minus_1, depth_minus_1}) + 1);
  // The minimum is limited first because std::clamp needs its bounds in order. For 640 by 480 the
  // smallest level is FloorLog2(640) = 9.
  size.mip_min_level = std::min<uint32_t>(fetch.mip_min_level, smallest_level);
  size.mip_max_level =
      std::clamp<uint32_t>(fetch.mip_max_level, size.mip_min_level, smallest_level);
  if (size.mip_max_level == 0) return size;

  size.mip_page = fetch.mip_page;
  // Without a base the range starts at 1, which the maximum is known to reach here. A range that
  // starts past 0 drops the base, so a base page is returned only together with a minimum level of
  // 0.
  if (!size.base_page) size.mip_min_level = std::max(size.mip_min_level, 1u);
  if (size.mip_min_level) size.base_page = 0;
  return size;
}

// Axes that the dimension lacks are set to the edge mode, so constants that differ only there give
// the same result. Cubes get it on all three.
std::array<xenos::ClampMode, 3> GetNormalizedClampModes(const xenos::TextureFetchConstant& fetch) {
  constexpr auto kEdge = xenos::ClampMode::kClampToEdge;
  switch (fetch.dimension) {
    case DataDimension::k1D:
      return {fetch.clamp_x, kEdge, kEdge};
    case DataDimension::k2D:
      return {fetch.clamp_x, fetch.clamp_y, kEdge};
    case DataDimension::k3D:
      return {fetch.clamp_x, fetch.clamp_y, fetch.clamp_z};
    default:
      return {kEdge, kEdge, kEdge};
  }
}

// Constants count as signed when all else is, so that one view of the texture serves.
uint8_t ComputeSwizzledSigns(const xenos::TextureFetchConstant& fetch) {
  using xenos::TextureSign;
  const std::array<TextureSign, 4> signs = {fetch.sign_x, fetch.sign_y, fetch.sign_z, fetch.sign_w};
  uint32_t result = 0;
  uint32_t signed_constants = 0;
  bool reads_texels = false;
  bool all_signed = true;
  for (uint32_t i = 0; i < signs.size(); ++i) {
    // Each output has 3 bits of swizzle. Values 0 to 3 pick a component of the texel, and larger
    // ones count as constants.
    const uint32_t source = fetch.swizzle >> 3 * i & 7;
    if (source >= signs.size()) {
      signed_constants |= static_cast<uint32_t>(TextureSign::kSigned) << 2 * i;
      continue;
    }
    result |= static_cast<uint32_t>(signs[source]) << 2 * i;
    reads_texels = true;
    all_signed &= signs[source] == TextureSign::kSigned;
  }
  // When no component is read, the four signs of the constant decide instead.
  if (!reads_texels) all_signed = std::ranges::count(signs, TextureSign::kSigned) == 4;
  // With a swizzle of x, y, z and a constant, three signed components make the constant signed
  // too. If one of them were not, the constant's two bits would stay 0.
  return static_cast<uint8_t>(all_signed ? result | signed_constants : result);
}

// Tiles of small blocks are interleaved with their neighbours, and reach further than their size.
uint32_t TiledExtent2D(uint32_t x_end, uint32_t y_end, uint32_t pitch, uint32_t block_size_log2) {
  // The ends are exclusive, and an end of 0 would wrap in the subtractions below.
  if (!x_end || !y_end) return 0;
  // Rounds the last block down to the corner of its tile. What is added below is how far a tile
  // reaches from there.
  const uint32_t last_tile = TiledOffset2D((x_end - 1) & ~(kTileSize - 1),
                                           (y_end - 1) & ~(kTileSize - 1), pitch, block_size_log2);
  if (block_size_log2 == 0) return last_tile + 0xA00;
  if (block_size_log2 == 1) return last_tile + 0xC00;
  return last_tile + (kTileSize * kTileSize << block_size_log2);
}

uint32_t TiledExtent3D(uint32_t x_end, uint32_t y_end, uint32_t z_end, uint32_t pitch,
                       uint32_t height, uint32_t block_size_log2) {
  if (!x_end || !y_end || !z_end) return 0;
  // Groups of kTileDepth slices follow each other. With 3 tile rows in a group, the second row of
  // the second group is 3 * 1 + 1 = 4.
  const uint32_t tile_row =
      DivideRoundingUp(height, kTileSize) * ((z_end - 1) / kTileDepth) + (y_end - 1) / kTileSize;
  const uint32_t macro =
      ((x_end - 1) / kTileSize + DivideRoundingUp(pitch, kTileSize) * 2 * tile_row)
      << (block_size_log2 + 6);
  // Bits 4 to 6 of `macro` move up by 4 and those from 7 on by 5. This leaves bits 7 and 11 free,
  // the two that 0x880 sets, so the parts do not overlap.
  const uint32_t last_tile =
      (macro & 0x70) << 4 | (macro & ~0x7F) << 5 | ((z_end - 1) & 4 ? 0x880 : 0);
  const uint32_t padded = pitch + kTileSize - 1;
  if (block_size_log2 == 0) {
    return last_tile + (padded << 6 & ~0xFFF) + ((padded & 0x20) << 5) + 0xC00;
  }
  return last_tile + (((padded << 6 & ~0x7FF) + 0x800) << block_size_log2);
}

std::optional<PackedMipOffset> ComputePackedMipOffset3D(uint32_t width, uint32_t height,
                                                        uint32_t depth, xenos::TextureFormat format,
                                                        uint32_t level) {
  // The size is that of the whole texture and `level` counts from the base.
  // ComputePackedMipOffset2D instead takes the size of the tail's first level and counts from
  // there.
  const uint32_t first_level = FirstTailLevel(width, height);
  if (level < first_level) return std::nullopt;
  const uint32_t tail_level = level - first_level;
  // The long side is the one at the first tail level. For 256 by 64 that is 256 >> 2 = 64, so
  // level 5, which is tail level 3, lies 64 >> 1 = 32 texels along x.
  const uint32_t distance =
      TailDistance(tail_level, CeilLog2(std::max(width, height)) - first_level);
  PackedMipOffset offset = PlaceInTail(distance, tail_level, CeilLog2(height) < CeilLog2(width),
                                       GetTextureFormatTraits(format));
  // Levels that no longer have room beside each other lie behind each other.
  if (distance < 4) {
    // Among the levels that ComputeGuestTextureLayout asks for, this needs a depth greater than
    // both width and height, as the chain otherwise ends at a distance of 4 or more. For 16 by 16
    // by 256, level 5 has a distance of 2 and a z of (8 - 5) * kTileDepth.
    const uint32_t depth_log2 = CeilLog2(depth);
    offset.z = (depth_log2 > tail_level ? depth_log2 - tail_level : 1) * kTileDepth;
  }
  return offset;
}

std::optional<PackedMipOffset> ComputePackedMipOffset2D(uint32_t width, uint32_t height,
                                                        const TextureFormatTraits& traits,
                                                        uint32_t tail_level) {
  if (FirstTailLevel(width, height) != 0) return std::nullopt;
  return PlaceInTail(TailDistance(tail_level, kLargestTailSideLog2), tail_level,
                     CeilLog2(height) < CeilLog2(width), traits);
}

TextureExtent CalculateTextureExtent(const TextureFormatTraits& traits, uint32_t width,
                                     uint32_t height, uint32_t depth, bool tiled, bool guest) {
  TextureExtent extent{.depth = depth};
  extent.blocks_x = AlignUp(width, traits.block_width) / traits.block_width;
  extent.blocks_y = AlignUp(height, traits.block_height) / traits.block_height;
  extent.pitch_blocks_x = guest ? AlignUp(extent.blocks_x, kTileSize) : extent.blocks_x;
  extent.pitch_blocks_y = guest ? AlignUp(extent.blocks_y, kTileSize) : extent.blocks_y;
  // The formats of one bit have no whole byte in a block.
  if (const uint32_t block_size = traits.bytes_per_block(); guest && !tiled && block_size) {
    // The alignment is in bytes and the pitch in blocks, hence the way there and back.
    extent.pitch_blocks_x =
        AlignUp(extent.pitch_blocks_x * block_size, kLinearRowAlignment) / block_size;
  }
  // These are padded sizes in texels, not the ones passed in.
  extent.width = extent.pitch_blocks_x * traits.block_width;
  extent.height = extent.pitch_blocks_y * traits.block_height;
  return extent;
}

GuestTextureLayout ComputeGuestTextureLayout(const GuestTextureShape& shape) {
  const uint32_t height = shape.dimension == DataDimension::k1D ? 1 : shape.height;
  const uint32_t depth = shape.dimension == DataDimension::k3D ? shape.depth_or_layers : 1;
  const uint32_t layers = shape.dimension == DataDimension::k2D     ? shape.depth_or_layers
                          : shape.dimension == DataDimension::kCube ? kCubeFaces
                                                                    : 1;
  GuestTextureLayout layout{};
  // Leaves before Measure, which subtracts 1 from the layer count and would wrap at 0.
  if (!shape.width || !height || !depth || !layers) return layout;
  layout.layer_count = layers;
  layout.max_level = std::min(
      {FloorLog2(std::max({shape.width, height, depth})), shape.max_level, kMaxLevels - 1});
  layout.packed_level = shape.packed_mips ? FirstTailLevel(shape.width, height) : kNoPackedLevel;

  const LevelMeasurer measurer(shape, height, depth, layout);
  if (shape.has_base) layout.base = measurer.Measure(0, true);
  if (layout.max_level == 0) return layout;

  // A texture that is all tail has two: one for its base, and one with room for it among the mips.
  uint32_t offset = 0;
  // Ends at the packed level, whose entry stands for all that follow. A packed texture of 256 by
  // 256 has levels up to 8 but stores mips 1 to 4, the last of them holding 4 to 8.
  for (uint32_t level = std::min(layout.packed_level, 1u);
       level <= std::min(layout.packed_level, layout.max_level); ++level) {
    const GuestLevelLayout& mip = layout.mips[level] = measurer.Measure(level, false);
    layout.mip_offsets[level] = offset;
    layout.mips_extent = std::max(layout.mips_extent, offset + mip.level_extent);
    offset += layers * mip.layer_stride;
  }
  return layout;
}

// The swapping cases count whole units, so `size` should be a multiple of 2 or 4 there. Only the
// plain copy takes any size.
void CopyWithEndianSwap(xenos::Endian endian, void* destination, const void* source, size_t size) {
  switch (endian) {
    case xenos::Endian::k8in16:
      return SwapCopy16Unaligned(destination, source, size / 2);
    case xenos::Endian::k8in32:
      return SwapCopy32Unaligned(destination, source, size / 4);
    case xenos::Endian::k16in32:
      return SwapCopy16In32Unaligned(destination, source, size / 4);
    default:
      std::memcpy(destination, source, size);
  }
}

}  // namespace zub::graphics::texture_layout
