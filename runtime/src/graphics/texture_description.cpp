/*
 * Turns a guest's fetch constant or copy target into a description with its format, sizes and
 * addresses, and the bytes that the base and the mips take up in guest memory. The extent is
 * computed before SetupMemory runs, since the base size is derived from it. A level is found later
 * by walking the stored levels and adding up the same padded sizes. Levels after the base are laid
 * out as if the texture's sides were powers of two, and the small ones may share one packed tail.
 */
#include "zub/graphics/texture_description.h"

#include <xxhash.h>

#include "texture_sizes.h"

namespace zub::graphics::texture_layout {
namespace {

// Counts in 32 bits. The rows are a parameter because the last mip can be counted without its
// padding.
uint32_t SizeOf(const TextureExtent& extent, xenos::TextureFormat format, uint32_t rows) {
  return extent.pitch_blocks_x * GetTextureFormatTraits(format).bytes_per_block() * rows *
         extent.depth;
}

uint32_t PaddedSizeOf(const TextureExtent& extent, xenos::TextureFormat format) {
  return SizeOf(extent, format, extent.pitch_blocks_y);
}

bool IsInTail(const GuestTextureDescription& description, uint32_t level) {
  // Mips are judged by their power-of-two size: 100 by 100 texels become 128 >> 3 = 16 at level 3,
  // which is the first level in the tail.
  const auto [width, height] = description.GetMipSize(level);
  return description.packed_mips && std::min(width, height) <= kLargestTailSide;
}

}  // namespace

GuestTextureDescription GuestTextureDescription::FromFetchConstant(
    const xenos::TextureFetchConstant& fetch) {
  using enum xenos::DataDimension;
  const TextureSize size = GetTextureSizeFromFetchConstant(fetch);
  // A 1D texture becomes a 2D one of height 1, since its size leaves height_minus_1 at 0. A cube
  // takes its layer count from the fetch constant and not from the fixed six faces in `size`.
  GuestTextureDescription description{
      .format = fetch.format,
      .endianness = fetch.endian,
      .dimension = fetch.dimension == k1D ? k2D : fetch.dimension,
      .width_minus_1 = size.width_minus_1,
      .height_minus_1 = size.height_minus_1,
      .depth_minus_1 = fetch.dimension == kCube ? fetch.size_2d.layers_minus_1 : size.depth_minus_1,
      .pitch = fetch.pitch_div_32 * fetch.kPitchUnit,
      .mip_min_level = fetch.mip_min_level,
      .mip_max_level = std::max<uint32_t>(fetch.mip_min_level, fetch.mip_max_level),
      .stacked = fetch.dimension == k2D && fetch.stacked,
      .tiled = fetch.tiled != 0,
      .packed_mips = fetch.packed_mips != 0};
  description.extent = CalculateTextureExtentForDescription(description, true);
  description.SetupMemory(fetch.base_address(), fetch.mip_address());
  // The address is 0 when there are no mips or when they share the base's address, and then no
  // level after the base can be located.
  if (!description.mip_address) description.mip_max_level = 0;
  return description;
}

// Width, height and depth must be at least 1, because 0 would wrap when 1 is subtracted.
GuestTextureDescription GuestTextureDescription::ForCopy(uint32_t address,
                                                         xenos::TextureFormat format,
                                                         xenos::Endian endianness, uint32_t pitch,
                                                         uint32_t width, uint32_t height,
                                                         uint32_t depth) {
  GuestTextureDescription description{.format = format,
                                      .endianness = endianness,
                                      .dimension = xenos::DataDimension::k2D,
                                      .width_minus_1 = width - 1,
                                      .height_minus_1 = height - 1,
                                      .depth_minus_1 = depth - 1,
                                      .pitch = pitch,
                                      .tiled = true};
  description.extent = CalculateTextureExtentForDescription(description, true);
  description.SetupMemory(address, 0);
  return description;
}

void GuestTextureDescription::SetupMemory(uint32_t base, uint32_t mips) {
  base_address = base_size = mip_address = mip_size = 0;
  if (mip_min_level == 0) {
    base_address = base;
    if (base) base_size = PaddedSizeOf(extent, format);
    if (mip_max_level == 0 || base == mips) return;
  }
  // A texture that starts past level 0 has no base, so an address given only as the base is taken
  // for the mips.
  mip_address = mips || mip_min_level == 0 ? mips : base;

  for (uint32_t level = std::max(mip_min_level, 1u);
       level < mip_max_level && !IsInTail(*this, level); ++level) {
    mip_size += PaddedSizeOf(GetMipExtent(level, true), format);
  }
  if (!packed_mips) {
    // The last level counts just the rows that it fills, without the padding below them.
    const TextureExtent last = GetMipExtent(mip_max_level, true);
    mip_size += SizeOf(last, format, last.blocks_y);
  }
}

uint32_t GuestTextureDescription::GetMipLevelCount() const {
  // A texture of 640 by 480 has bit_width(640) = 10 levels.
  return std::bit_width(std::max({width_minus_1, height_minus_1, depth_minus_1}) + 1);
}

GuestTextureDescription::MipSize GuestTextureDescription::GetMipSize(uint32_t level) const {
  if (level == 0) return {width_minus_1 + 1, height_minus_1 + 1};
  return {MipSide(std::bit_ceil(width_minus_1 + 1), level),
          MipSide(std::bit_ceil(height_minus_1 + 1), level)};
}

TextureExtent GuestTextureDescription::GetMipExtent(uint32_t level, bool guest) const {
  if (level == 0) return extent;
  // Guest levels are halved from the power of two, host levels from the real size: a width of 640
  // gives 512 and 320 at level 1.
  const MipSize size =
      guest ? GetMipSize(level)
            : MipSize{MipSide(width_minus_1 + 1, level), MipSide(height_minus_1 + 1, level)};
  return CalculateTextureExtent(GetTextureFormatTraits(format), size.width, size.height,
                                depth_minus_1 + 1, tiled, guest);
}

GuestTextureDescription::MipLocation GuestTextureDescription::GetMipLocation(uint32_t level,
                                                                             bool guest) const {
  if (level == 0) return {base_address, GetPackedTailOffset(0).value_or(PackedMipOffset{})};
  if (!mip_address) return {};
  MipLocation location{mip_address};
  uint32_t stored = 1;
  // Stops at the tail, whose levels share one address. For a packed texture of 256 by 256 `stored`
  // ends at 4, so level 6 is tail level 2.
  for (; stored < level && !IsInTail(*this, stored); ++stored) {
    location.address += PaddedSizeOf(GetMipExtent(stored, guest), format);
  }
  if (IsInTail(*this, stored)) {
    const auto [width, height] = GetMipSize(stored);
    // The optional holds a value, because IsInTail found the shorter side to be 16 at most.
    location.offset =
        *ComputePackedMipOffset2D(width, height, GetTextureFormatTraits(format), level - stored);
  }
  return location;
}

std::optional<PackedMipOffset> GuestTextureDescription::GetPackedTailOffset(
    uint32_t tail_level) const {
  if (!packed_mips) return std::nullopt;
  return ComputePackedMipOffset2D(width_minus_1 + 1, height_minus_1 + 1,
                                  GetTextureFormatTraits(format), tail_level);
}

uint64_t GuestTextureDescriptionHash(const GuestTextureDescription& description) {
  // Hashes the raw bytes, so addresses and derived sizes count as well, and so would any padding
  // between the fields.
  return XXH3_64bits(&description, sizeof(description));
}

TextureExtent CalculateTextureExtentForDescription(const GuestTextureDescription& description,
                                                   bool guest) {
  // The pitch takes the place of the width, so the extent covers whole rows.
  return CalculateTextureExtent(GetTextureFormatTraits(description.format), description.pitch,
                                description.height_minus_1 + 1, description.depth_minus_1 + 1,
                                description.tiled, guest);
}

}  // namespace zub::graphics::texture_layout
