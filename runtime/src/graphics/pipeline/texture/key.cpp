/*
 * Works out what follows from a texture's key: its hash, the layout of its data in guest memory,
 * and a second key that presents mip level 1 as a texture of its own. SecondLevel takes the row
 * length from SecondLevelPitch and gives up when the result does not fit the key.
 * ComposeHostSwizzle does not use the key and merges two component mappings into one.
 */
#include "zub/graphics/pipeline/texture/key.h"

#define XXH_INLINE_ALL
#include <xxhash.h>

#include <algorithm>
#include <bit>

#include "zub/core/bits.h"
#include "zub/core/log.h"

namespace zub::graphics {
namespace {

constexpr uint32_t kPitchUnit = xenos::TextureFetchConstant::kPitchUnit;
constexpr uint32_t kLargestPitchDiv32 = 511;

constexpr const char* kDimensionNames[] = {"1D", "2D", "3D", "cube"};

// In texels.
uint32_t SecondLevelPitch(const TextureKey& key) {
  const TextureFormatTraits& traits = GetTextureFormatTraits(key.format);
  // Level 1 is half of the next power of two, not half of the width: 300 texels round up to 512
  // and give 256.
  const uint32_t width = std::max(std::bit_ceil(key.width()) / 2, 1u);
  const auto pitch = static_cast<uint32_t>(RoundUp(RoundUp(width, traits.block_width), kPitchUnit));
  if (key.tiled) return pitch;
  const uint32_t block_size = std::max(traits.bytes_per_block(), 1u);
  // Linear rows are padded in bytes, so the pitch goes to bytes and back to texels.
  const uint64_t row =
      RoundUp(pitch / traits.block_width * block_size, texture_layout::kLinearRowAlignment);
  return static_cast<uint32_t>(row / block_size * traits.block_width);
}

}  // namespace

size_t TextureKey::Hash::operator()(const TextureKey& key) const {
  // Hashes the raw bytes, so equal keys must agree in padding and unused bits too, or lookups
  // miss.
  return XXH3_64bits(&key, sizeof key);
}

texture_layout::GuestTextureLayout TextureKey::ComputeGuestLayout() const {
  return texture_layout::ComputeGuestTextureLayout({
      .dimension = dimension,
      .base_pitch_div_32 = pitch_div_32,
      .width = width(),
      .height = height(),
      .depth_or_layers = depth_or_layers(),
      .tiled = tiled != 0,
      .format = format,
      .packed_mips = packed_mips != 0,
      .has_base = base_page != 0,
      .max_level = mip_max_level,
  });
}

std::optional<TextureKey> TextureKey::SecondLevel() const {
  const uint32_t pitch = SecondLevelPitch(*this) / kPitchUnit;
  if (!mip_page || !mip_max_level || pitch > kLargestPitchDiv32) return std::nullopt;
  // The fields hold the size minus one: 5 halves to 2 and is stored as 1, while 1 stays 1 and is
  // stored as 0.
  const auto halve_minus_1 = [](uint32_t size) { return std::max(size / 2, 1u) - 1; };
  TextureKey level = *this;
  level.base_page = mip_page;
  level.width_minus_1 = halve_minus_1(width());
  level.height_minus_1 = halve_minus_1(height());
  // Depth halves with the level, the number of array layers does not.
  if (is_3d()) level.depth_or_layers_minus_1 = halve_minus_1(depth());
  level.pitch_div_32 = pitch;
  // Without mips of its own, the new key yields no further level.
  level.mip_page = 0;
  level.packed_mips = false;
  level.mip_max_level = 0;
  return level;
}

void TextureKey::LogAction(std::string_view action,
                           const texture_layout::GuestTextureLayout* layout) const {
  ZUB_TRACE(Gpu,
            "{} {} {}{}x{}x{} {} {} texture with {} {}packed mip level{}, base at 0x{:08X} "
            "(pitch {}{}), mips at 0x{:08X}{}",
            action, tiled ? "tiled" : "linear", scaled_resolve ? "scaled " : "", width(), height(),
            depth_or_layers(), kDimensionNames[static_cast<uint32_t>(dimension)],
            GetTextureFormatTraits(format).name, mip_max_level + 1, packed_mips ? "" : "un",
            mip_max_level ? "s" : "", base_address(), pitch_div_32 * kPitchUnit,
            layout ? fmt::format(", size 0x{:08X}", layout->base.level_extent) : "", mip_address(),
            layout ? fmt::format(" (size 0x{:08X})", layout->mips_extent) : "");
}

uint32_t ComposeHostSwizzle(uint32_t guest_swizzle, uint32_t format_swizzle) {
  const auto compose = [&](uint32_t component) {
    // 6 & 5 is 4 and 7 & 5 is 5. A source below 4 picks three bits of format_swizzle, so 2 reads
    // bits 6 to 8.
    const uint32_t source = guest_swizzle >> 3 * component & 7;
    // The hardware takes 6 and 7 for the two constants, too.
    return source >= 4 ? source & 5 : format_swizzle >> 3 * source & 7;
  };
  return MakeSwizzle(compose(0), compose(1), compose(2), compose(3));
}

}  // namespace zub::graphics
