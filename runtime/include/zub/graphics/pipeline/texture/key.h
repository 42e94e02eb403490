// What makes two fetch constants name the same texture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "zub/graphics/texture_layout.h"

namespace zub::graphics {

struct TextureKey {
  struct Hash {
    size_t operator()(const TextureKey& key) const;
  };

  uint32_t base_page : 17;  // 0: the texture has only mips
  xenos::DataDimension dimension : 2;
  uint32_t width_minus_1 : 13;

  uint32_t height_minus_1 : 13;
  uint32_t tiled : 1;
  uint32_t packed_mips : 1;
  uint32_t mip_page : 17;  // 0: it has none

  uint32_t depth_or_layers_minus_1 : 10;
  uint32_t pitch_div_32 : 9;  // of the base level
  uint32_t mip_max_level : 4;
  xenos::TextureFormat format : 6;  // never one that only reads another's data differently
  xenos::Endian endian : 2;
  // Names the signed copy of a texture, for formats whose signed and unsigned values differ in more
  // than the view.
  uint32_t signed_separate : 1;

  // Names the texture that is made of what resolves have written at the drawing resolution, and
  // that is as large.
  uint32_t scaled_resolve : 1;
  uint32_t is_valid : 1;
  uint32_t unused : 30;

  uint32_t width() const { return width_minus_1 + 1; }
  uint32_t height() const { return height_minus_1 + 1; }
  uint32_t depth_or_layers() const { return depth_or_layers_minus_1 + 1; }
  bool is_3d() const { return dimension == xenos::DataDimension::k3D; }
  uint32_t depth() const { return is_3d() ? depth_or_layers() : 1; }
  uint32_t base_address() const { return base_page << xenos::TextureFetchConstant::kPageShift; }
  uint32_t mip_address() const { return mip_page << xenos::TextureFetchConstant::kPageShift; }

  texture_layout::GuestTextureLayout ComputeGuestLayout() const;
  // The second level as a texture of its own, to stand in for one that is too large.
  std::optional<TextureKey> SecondLevel() const;
  // Logs what is done with the texture; with a `layout`, its sizes too.
  void LogAction(std::string_view action,
                 const texture_layout::GuestTextureLayout* layout = nullptr) const;

  bool operator==(const TextureKey&) const = default;
};
static_assert(sizeof(TextureKey) == 16);

// Three bits for each component, red first: one of the host texel's, or the constant 0 or 1.
constexpr uint32_t MakeSwizzle(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
  return red | green << 3 | blue << 6 | alpha << 9;
}
inline constexpr uint32_t kSwizzleOfZeros = MakeSwizzle(4, 4, 4, 4);

// `format_swizzle`: where the host keeps the components that the guest's swizzle chooses from.
uint32_t ComposeHostSwizzle(uint32_t guest_swizzle, uint32_t format_swizzle);

// A xenos::TextureSign for each component that the shader gets, two bits each.
struct SwizzledSigns {
  static constexpr uint8_t kAllSigned = 0x55;

  uint8_t bits = 0;

  bool any_signed() const { return bits & ~(bits >> 1) & kAllSigned; }
  bool any_not_signed() const { return bits != kAllSigned; }
  bool operator==(const SwizzledSigns&) const = default;
};

}  // namespace zub::graphics
