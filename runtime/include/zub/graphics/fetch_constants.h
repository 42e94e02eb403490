// The constants that tell a shader where its data is, as the register file holds them: in host
// order, the first field in the lowest bits.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "zub/graphics/xenos.h"

namespace zub::graphics::xenos {

struct VertexFetchConstant {
  FetchConstantType type : 2;
  uint32_t address_words : 30;

  Endian endian : 2;
  uint32_t size_words : 24;
  uint32_t unused_1_26 : 6;

  constexpr uint32_t address() const { return uint32_t{address_words} * 4; }
  constexpr uint32_t size() const { return uint32_t{size_words} * 4; }
};
static_assert(sizeof(VertexFetchConstant) == 8);

// The three readings of a texture's size word. Each size is one less than it is.
struct TextureSize1D {
  uint32_t width_minus_1 : 24;
  uint32_t unused_24 : 8;
};
struct TextureSize2D {  // and cube
  uint32_t width_minus_1 : 13;
  uint32_t height_minus_1 : 13;
  uint32_t layers_minus_1 : 6;  // when stacked
};
struct TextureSize3D {
  uint32_t width_minus_1 : 11;
  uint32_t height_minus_1 : 11;
  uint32_t depth_minus_1 : 10;
};

struct TextureFetchConstant {
  static constexpr uint32_t kPageShift = 12;
  static constexpr uint32_t kPitchUnit = 32;  // texels

  FetchConstantType type : 2;
  TextureSign sign_x : 2;
  TextureSign sign_y : 2;
  TextureSign sign_z : 2;
  TextureSign sign_w : 2;
  ClampMode clamp_x : 3;
  ClampMode clamp_y : 3;
  ClampMode clamp_z : 3;
  uint32_t unused_0_19 : 3;
  uint32_t pitch_div_32 : 9;
  uint32_t tiled : 1;

  TextureFormat format : 6;
  Endian endian : 2;
  uint32_t unused_1_8 : 2;
  uint32_t stacked : 1;
  uint32_t unused_1_11 : 1;
  uint32_t base_page : 17;
  uint32_t base_view : 3;  // the top of a guest address, which the GPU ignores

  union {
    TextureSize1D size_1d;
    TextureSize2D size_2d;
    TextureSize3D size_3d;
  };

  uint32_t unused_3_0 : 1;
  // Three bits for each component of the result, X first: 0 to 3 take one of the texel, 4 is the
  // constant 0 and 5 the constant 1.
  uint32_t swizzle : 12;
  int32_t exp_adjust : 6;
  TextureFilter mag_filter : 2;
  TextureFilter min_filter : 2;
  TextureFilter mip_filter : 2;
  AnisoFilter aniso_filter : 3;
  uint32_t unused_3_28 : 4;

  uint32_t volume_mag_linear : 1;
  uint32_t volume_min_linear : 1;
  uint32_t mip_min_level : 4;
  uint32_t mip_max_level : 4;
  uint32_t unused_4_10 : 2;
  int32_t lod_bias : 10;  // in 1/32 of a level
  int32_t grad_exp_adjust_h : 5;
  int32_t grad_exp_adjust_v : 5;

  BorderColor border_color : 2;
  uint32_t unused_5_2 : 7;
  DataDimension dimension : 2;
  uint32_t packed_mips : 1;
  uint32_t mip_page : 17;
  uint32_t mip_view : 3;

  using Words = std::array<uint32_t, kTextureFetchConstantWords>;
  Words words() const { return std::bit_cast<Words>(*this); }

  // The addresses as the guest wrote them.
  constexpr uint32_t base_address() const {
    return uint32_t{base_view} << 29 | uint32_t{base_page} << kPageShift;
  }
  constexpr uint32_t mip_address() const {
    return uint32_t{mip_view} << 29 | uint32_t{mip_page} << kPageShift;
  }
};
static_assert(sizeof(TextureFetchConstant) == 24);

// The float constant from which a shader makes the address of a memory export. Its integers are
// dressed as floats, so that they come through the shader's arithmetic unchanged.
struct MemExportStreamConstant {
  static constexpr uint32_t kAddressMark = 1;
  static constexpr uint32_t kIntegerMark = 0x96;  // sign and exponent of 2^23
  static constexpr uint32_t kFormatMark = kIntegerMark << 3;

  uint32_t base_words : 30;
  uint32_t address_mark : 2;

  uint32_t index : 23;
  uint32_t index_mark : 9;

  Endian128 endian : 3;
  uint32_t unused_2_3 : 5;
  TextureFormat format : 6;
  uint32_t unused_2_14 : 2;
  uint32_t is_signed : 1;
  uint32_t is_integer : 1;
  uint32_t unused_2_18 : 1;
  uint32_t swap_red_blue : 1;
  uint32_t format_mark : 12;

  uint32_t element_count : 23;
  uint32_t count_mark : 9;

  constexpr bool IsValid() const {
    return address_mark == kAddressMark && format_mark == kFormatMark &&
           count_mark == kIntegerMark && element_count != 0;
  }
};
static_assert(sizeof(MemExportStreamConstant) == 16);

struct LoopConstant {
  uint32_t count : 8;
  uint32_t start : 8;
  int32_t step : 8;
  uint32_t unused_24 : 8;
};
static_assert(sizeof(LoopConstant) == 4);

}  // namespace zub::graphics::xenos
