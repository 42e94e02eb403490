// A guest texture in one record that can serve as a key: two are the same when their bytes are.
// Nothing in the program describes textures so at present.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <type_traits>

#include "zub/graphics/texture_layout.h"

namespace zub::graphics::texture_layout {

struct GuestTextureDescription {
  struct MipSize {
    uint32_t width;
    uint32_t height;
  };
  struct MipLocation {
    uint32_t address;  // 0 when the texture lacks the level
    PackedMipOffset offset;
  };

  static GuestTextureDescription FromFetchConstant(const xenos::TextureFetchConstant& fetch);
  // What a resolve writes: tiled, and of one level.
  static GuestTextureDescription ForCopy(uint32_t address, xenos::TextureFormat format,
                                         xenos::Endian endianness, uint32_t pitch, uint32_t width,
                                         uint32_t height, uint32_t depth);

  // Fills in the addresses and sizes, which follow from the texture's format and extent.
  void SetupMemory(uint32_t base, uint32_t mips);

  // How many levels the texture's whole chain has.
  uint32_t GetMipLevelCount() const;
  MipSize GetMipSize(uint32_t level) const;
  TextureExtent GetMipExtent(uint32_t level, bool guest) const;
  MipLocation GetMipLocation(uint32_t level, bool guest) const;
  // The place of a level, for a texture that lies in a packed tail as a whole.
  std::optional<PackedMipOffset> GetPackedTailOffset(uint32_t tail_level) const;

  xenos::TextureFormat format;
  xenos::Endian endianness;
  xenos::DataDimension dimension;  // 1D counts as 2D
  uint32_t width_minus_1;
  uint32_t height_minus_1;
  uint32_t depth_minus_1;
  uint32_t pitch;  // texels
  uint32_t mip_min_level;
  uint32_t mip_max_level;
  bool stacked;
  bool tiled;
  bool packed_mips;
  uint8_t padding;
  uint32_t base_address;
  uint32_t base_size;
  uint32_t mip_address;
  uint32_t mip_size;
  TextureExtent extent;  // of the base
};
static_assert(std::has_unique_object_representations_v<GuestTextureDescription>);

uint64_t GuestTextureDescriptionHash(const GuestTextureDescription& description);

// The extent of the base level, with its pitch for a width.
TextureExtent CalculateTextureExtentForDescription(const GuestTextureDescription& description,
                                                   bool guest);

}  // namespace zub::graphics::texture_layout
