// A guest's texture fetch constant, as its library stores it and in plain numbers.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "zub/core/endian.h"
#include "zub/graphics/fetch_constants.h"

namespace qx4::d3d9 {

namespace xenos = zub::graphics::xenos;

using TextureFetchWords = std::array<zub::be_u32, 6>;

// Turns the six words of a guest's texture fetch constant into plain fields for the host. The
// overload for stored words brings them into host byte order, views them as the bit-field record
// and hands that to the other overload, which does all the unpacking. Nothing is checked on the
// way: valid only tells whether the constant's type is that of a texture, and the other fields are
// filled in either way, so test it first.
struct TextureFetchDesc {
  bool valid = false;
  uint32_t base_address = 0;
  xenos::TextureFormat format{};
  xenos::Endian endian{};
  bool gamma = false;
  xenos::TextureSign sign_x{}, sign_y{}, sign_z{}, sign_w{};
  bool tiled = false;
  uint32_t pitch = 0;  // in texels
  uint32_t width = 0, height = 0, depth = 0;
  xenos::DataDimension dimension{};
  uint32_t swizzle = 0;
  xenos::ClampMode clamp_x{}, clamp_y{}, clamp_z{};
  xenos::TextureFilter mag_filter{}, min_filter{}, mip_filter{};
  xenos::AnisoFilter aniso_filter{};
  uint32_t mip_min_level = 0, mip_max_level = 0;
  uint32_t mip_address = 0;
  bool packed_mips = false;
  int32_t lod_bias = 0;
  int32_t grad_exp_adjust_h = 0, grad_exp_adjust_v = 0;
};

// Sizes are stored less one, so a width field of 1279 gives 1280 and no size comes out as 0. gamma
// follows the sign of x alone.
inline TextureFetchDesc DecodeTextureFetch(const xenos::TextureFetchConstant& fetch) {
  const bool is_volume = fetch.dimension == xenos::DataDimension::k3D;
  const bool is_cube = fetch.dimension == xenos::DataDimension::kCube;
  // A cube has 6 faces whatever its layer field holds. A volume ignores this count and takes its
  // depth from size_3d.
  const uint32_t layers = is_cube ? 6 : fetch.size_2d.layers_minus_1 + 1;
  return {
      .valid = fetch.type == xenos::FetchConstantType::kTexture,
      .base_address = fetch.base_address(),
      .format = fetch.format,
      .endian = fetch.endian,
      .gamma = fetch.sign_x == xenos::TextureSign::kGamma,
      .sign_x = fetch.sign_x,
      .sign_y = fetch.sign_y,
      .sign_z = fetch.sign_z,
      .sign_w = fetch.sign_w,
      .tiled = fetch.tiled != 0,
      .pitch = fetch.pitch_div_32 * xenos::TextureFetchConstant::kPitchUnit,
      .width = (is_volume ? fetch.size_3d.width_minus_1 : fetch.size_2d.width_minus_1) + 1u,
      .height = (is_volume ? fetch.size_3d.height_minus_1 : fetch.size_2d.height_minus_1) + 1u,
      .depth = is_volume ? fetch.size_3d.depth_minus_1 + 1u : layers,
      .dimension = fetch.dimension,
      .swizzle = fetch.swizzle,
      .clamp_x = fetch.clamp_x,
      .clamp_y = fetch.clamp_y,
      .clamp_z = fetch.clamp_z,
      .mag_filter = fetch.mag_filter,
      .min_filter = fetch.min_filter,
      .mip_filter = fetch.mip_filter,
      .aniso_filter = fetch.aniso_filter,
      .mip_min_level = fetch.mip_min_level,
      .mip_max_level = fetch.mip_max_level,
      .mip_address = fetch.mip_address(),
      .packed_mips = fetch.packed_mips != 0,
      .lod_bias = fetch.lod_bias,
      .grad_exp_adjust_h = fetch.grad_exp_adjust_h,
      .grad_exp_adjust_v = fetch.grad_exp_adjust_v,
  };
}

inline TextureFetchDesc DecodeTextureFetch(const TextureFetchWords& words) {
  // Each be_u32 converts to host order here. The cast then needs both sides to have the same size,
  // or it does not compile.
  const std::array<uint32_t, 6> swapped = {words[0], words[1], words[2],
                                           words[3], words[4], words[5]};
  return DecodeTextureFetch(std::bit_cast<xenos::TextureFetchConstant>(swapped));
}

}  // namespace qx4::d3d9
