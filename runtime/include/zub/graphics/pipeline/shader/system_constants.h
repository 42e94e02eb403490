// What translated shaders know of a draw besides the guest's own constants, and where they expect
// everything to be bound. The command processor fills these; the translator reads them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "zub/graphics/xenos.h"

namespace zub::graphics {

// The registers of the constant buffers.
enum class CbufferRegister : uint32_t {
  kSystemConstants,
  kFloatConstants,     // packed, see ConstantRegisterMap
  kBoolLoopConstants,  // 8 words of bits, then 32 loop constants
  kFetchConstants,
  kDescriptorIndices,  // bindless: a word for each texture and sampler binding
};

// In space 0. Without bindless resources, texture binding b follows at kFirstTextureSrvRegister + b
// and sampler binding b lies at register b.
constexpr uint32_t kSharedMemorySrvRegister = 0;
constexpr uint32_t kFirstTextureSrvRegister = 1;
constexpr uint32_t kSharedMemoryUavRegister = 0;
constexpr uint32_t kEdramUavRegister = 1;

// With bindless resources, each of these spaces shows the whole heap as one kind of texture.
enum class SrvSpace : uint32_t { kMain, kBindless2DArrays, kBindless3D, kBindlessCubes };

// The bits of `yv_flags`.
constexpr uint32_t kSysFlagSharedMemoryIsUav = 1u << 0;
constexpr uint32_t kSysFlagXyDividedByW = 1u << 1;
constexpr uint32_t kSysFlagZDividedByW = 1u << 2;
constexpr uint32_t kSysFlagWNotReciprocal = 1u << 3;
constexpr uint32_t kSysFlagPrimitivePolygonal = 1u << 4;
constexpr uint32_t kSysFlagPrimitiveLine = 1u << 5;
constexpr uint32_t kSysFlagDepthFloat24 = 1u << 6;
constexpr uint32_t kSysFlagAlphaTestFunctionShift = 7;  // three bits
constexpr uint32_t kSysFlagColor0Gamma = 1u << 10;      // and the three above it
constexpr uint32_t kSysFlagRovDepthStencil = 1u << 14;
constexpr uint32_t kSysFlagRovDepthFunctionShift = 15;  // three bits
constexpr uint32_t kSysFlagRovDepthWrite = 1u << 18;
constexpr uint32_t kSysFlagRovStencilTest = 1u << 19;
constexpr uint32_t kSysFlagRovDepthStencilEarlyWrite = 1u << 20;

// Above the colour format in `yv_edram_rt_format_flags`.
constexpr uint32_t kEdramFormatFlag64bpp = 1u << 4;
constexpr uint32_t kEdramFormatFlagFixedPointColor = 1u << 5;
constexpr uint32_t kEdramFormatFlagFixedPointAlpha = 1u << 6;

// The whole word for a colour format. Shaders compare it as it is.
constexpr uint32_t GetEdramFormatFlags(xenos::ColorTargetFormat format) {
  using enum xenos::ColorTargetFormat;
  const uint32_t word =
      static_cast<uint32_t>(format) | (Is64Bpp(format) ? kEdramFormatFlag64bpp : 0);
  switch (format) {
    case k_8_8_8_8:
    case k_8_8_8_8_GAMMA:
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
    case k_16_16:
    case k_16_16_16_16:
      return word | kEdramFormatFlagFixedPointColor | kEdramFormatFlagFixedPointAlpha;
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return word | kEdramFormatFlagFixedPointAlpha;
    default:
      return word;
  }
}

// The members have the names that the shaders' reflection data give them.
struct SystemConstants {
  struct PolygonOffset {
    float scale;
    float offset;
    bool operator==(const PolygonOffset&) const = default;
  };

  struct Stencil {
    uint32_t reference;
    uint32_t read_mask;
    uint32_t write_mask;
    uint32_t function_and_operations;  // 3 bits each: function, fail, pass, depth fail
    bool operator==(const Stencil&) const = default;
  };

  uint32_t yv_flags;
  std::array<float, 2> yv_tessellation_factor_range;
  uint32_t yv_line_loop_closing_index;

  uint32_t yv_vertex_index_endian;
  uint32_t yv_vertex_index_offset;
  std::array<uint32_t, 2> yv_vertex_index_min_max;

  std::array<std::array<float, 4>, 6> yv_user_clip_planes;

  std::array<float, 3> yv_ndc_scale;
  float yv_point_vertex_diameter_min;
  std::array<float, 3> yv_ndc_offset;
  float yv_point_vertex_diameter_max;

  std::array<float, 2> yv_point_constant_diameter;
  std::array<float, 2> yv_point_screen_diameter_to_ndc_radius;

  // For each fetch constant a byte, with a xenos::TextureSign for each component.
  std::array<uint8_t, 32> yv_texture_swizzled_signs;

  uint32_t yv_textures_resolution_scaled;
  std::array<uint32_t, 2> yv_sample_count_log2;
  float yv_alpha_test_reference;

  // 0 when it is off; else its low byte has a dither offset for each pixel of a quad.
  uint32_t yv_alpha_to_mask;
  uint32_t yv_edram_32bpp_tile_pitch_dwords_scaled;
  uint32_t yv_edram_depth_base_dwords_scaled;
  uint32_t padding;

  std::array<float, 4> yv_color_exp_bias;

  // The rest is for shaders that do the output merger's work themselves.
  PolygonOffset yv_edram_poly_offset_front;
  PolygonOffset yv_edram_poly_offset_back;
  std::array<Stencil, 2> yv_edram_stencil;  // front, back
  std::array<uint32_t, 4> yv_edram_rt_base_dwords_scaled;
  std::array<uint32_t, 4> yv_edram_rt_format_flags;
  // The least colour, the least alpha, the greatest colour, the greatest alpha.
  std::array<std::array<float, 4>, 4> yv_edram_rt_clamp;
  // The stored bits that a write leaves alone.
  std::array<std::array<uint32_t, 2>, 4> yv_edram_rt_keep_mask;
  std::array<uint32_t, 4> yv_edram_rt_blend_factors_ops;
  std::array<float, 4> yv_edram_blend_constant;

  bool operator==(const SystemConstants&) const = default;
};
static_assert(offsetof(SystemConstants, yv_ndc_scale) == 128);
static_assert(offsetof(SystemConstants, yv_texture_swizzled_signs) == 176);
static_assert(offsetof(SystemConstants, yv_color_exp_bias) == 240);
static_assert(sizeof(SystemConstants) == 464);

}  // namespace zub::graphics
