/*
 * Computes on the CPU what resolves and clears should do to the EDRAM and to guest memory, as a
 * reference for the device. The contents are one array of 32-bit words at host resolution, and
 * WordOf alone decides where a sample lies in it. Copy takes each pixel of a rectangle through
 * ResolvePixel, which reads samples, converts them and returns bytes, and then stores these in the
 * tiled, possibly scaled, layout. Clear overwrites the source, so Copy has to run first when a
 * resolve does both.
 */
#include "edram_model.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "zub/graphics/texture_layout.h"

namespace zub::graphics {
namespace {

using Target = xenos::ColorTargetFormat;
using Texture = xenos::TextureFormat;

enum class Number { kUnorm, kFixed, k7e3, kFloat };

// Channels from the lowest bit on.
struct Layout {
  // Equal number types and widths let ResolvePixel copy the bits unchanged. A 7e3 target never
  // equals a 2_10_10_10 texture, although their widths agree.
  bool operator==(const Layout&) const = default;

  Number number;
  std::vector<uint32_t> bits;
};

// A format without an entry makes at() throw. Gamma targets are listed as plain unorm, so their
// values are not linearized.
const Layout& LayoutOf(Target format) {
  static const std::map<Target, Layout> kLayouts{
      {Target::k_8_8_8_8, {Number::kUnorm, {8, 8, 8, 8}}},
      {Target::k_8_8_8_8_GAMMA, {Number::kUnorm, {8, 8, 8, 8}}},
      {Target::k_2_10_10_10, {Number::kUnorm, {10, 10, 10, 2}}},
      {Target::k_2_10_10_10_AS_10_10_10_10, {Number::kUnorm, {10, 10, 10, 2}}},
      {Target::k_2_10_10_10_FLOAT, {Number::k7e3, {10, 10, 10, 2}}},
      {Target::k_2_10_10_10_FLOAT_AS_16_16_16_16, {Number::k7e3, {10, 10, 10, 2}}},
      {Target::k_16_16, {Number::kFixed, {16, 16}}},
      {Target::k_16_16_16_16, {Number::kFixed, {16, 16, 16, 16}}},
      {Target::k_16_16_FLOAT, {Number::kFloat, {16, 16}}},
      {Target::k_16_16_16_16_FLOAT, {Number::kFloat, {16, 16, 16, 16}}},
      {Target::k_32_FLOAT, {Number::kFloat, {32}}},
      {Target::k_32_32_FLOAT, {Number::kFloat, {32, 32}}},
  };
  return kLayouts.at(format);
}

// Format names start at the highest bits but the lists at the lowest: k_6_5_5 is {5, 5, 6}.
const Layout& LayoutOf(Texture format) {
  static const std::map<Texture, Layout> kLayouts{
      {Texture::k_8, {Number::kUnorm, {8}}},
      {Texture::k_1_5_5_5, {Number::kUnorm, {5, 5, 5, 1}}},
      {Texture::k_5_6_5, {Number::kUnorm, {5, 6, 5}}},
      {Texture::k_6_5_5, {Number::kUnorm, {5, 5, 6}}},
      {Texture::k_8_8, {Number::kUnorm, {8, 8}}},
      {Texture::k_4_4_4_4, {Number::kUnorm, {4, 4, 4, 4}}},
      {Texture::k_16, {Number::kUnorm, {16}}},
      {Texture::k_16_FLOAT, {Number::kFloat, {16}}},
      {Texture::k_8_8_8_8, {Number::kUnorm, {8, 8, 8, 8}}},
      {Texture::k_8_8_8_8_AS_16_16_16_16, {Number::kUnorm, {8, 8, 8, 8}}},
      {Texture::k_2_10_10_10, {Number::kUnorm, {10, 10, 10, 2}}},
      {Texture::k_2_10_10_10_AS_16_16_16_16, {Number::kUnorm, {10, 10, 10, 2}}},
      {Texture::k_10_11_11, {Number::kUnorm, {11, 11, 10}}},
      {Texture::k_10_11_11_AS_16_16_16_16, {Number::kUnorm, {11, 11, 10}}},
      {Texture::k_11_11_10, {Number::kUnorm, {10, 11, 11}}},
      {Texture::k_11_11_10_AS_16_16_16_16, {Number::kUnorm, {10, 11, 11}}},
      {Texture::k_16_16, {Number::kUnorm, {16, 16}}},
      {Texture::k_16_16_FLOAT, {Number::kFloat, {16, 16}}},
      {Texture::k_32_FLOAT, {Number::kFloat, {32}}},
      {Texture::k_16_16_16_16, {Number::kUnorm, {16, 16, 16, 16}}},
      {Texture::k_16_16_16_16_FLOAT, {Number::kFloat, {16, 16, 16, 16}}},
      {Texture::k_32_32_FLOAT, {Number::kFloat, {32, 32}}},
      {Texture::k_32_32_32_32_FLOAT, {Number::kFloat, {32, 32, 32, 32}}},
  };
  return kLayouts.at(format);
}

std::array<uint32_t, 4> SplitChannels(uint64_t sample, const Layout& layout) {
  std::array<uint32_t, 4> channels{};
  for (size_t i = 0; i < layout.bits.size(); sample >>= layout.bits[i++]) {
    // The 64-bit one is needed for 32-bit channels, where shifting a 32-bit one would be
    // undefined.
    channels[i] = sample & ((uint64_t{1} << layout.bits[i]) - 1);
  }
  return channels;
}

std::vector<uint8_t> JoinChannels(const std::array<uint32_t, 4>& channels, const Layout& layout) {
  unsigned __int128 pixel = 0;
  uint32_t size = 0;
  for (size_t i = 0; i < layout.bits.size(); size += layout.bits[i++]) {
    // Fields are not masked, so each has to fit its width already. Four 32-bit channels need all
    // 128 bits, and reading them as bytes assumes a little-endian host.
    pixel |= static_cast<unsigned __int128>(channels[i]) << size;
  }
  const auto* bytes = reinterpret_cast<const uint8_t*>(&pixel);
  return {bytes, bytes + size / 8};
}

float Decode(uint32_t field, Number number, uint32_t bits) {
  if (number == Number::kFloat) {
    return bits == 32 ? std::bit_cast<float>(field)
                      : std::bit_cast<_Float16>(static_cast<uint16_t>(field));
  }
  if (number == Number::kFixed) {
    return std::max(static_cast<int16_t>(field) * (32.0f / 32767), -1.0f);
  }
  if (number == Number::k7e3 && bits == 10) {
    // Three bits of exponent over seven of mantissa. 0x3FF gives (128 + 127) / 8 = 31.875.
    // Exponent 0 has no implied 128: 127 gives 127 / 512, just below the 0.25 of 128. The 2-bit
    // alpha falls through to unorm.
    const int exponent = field >> 7;
    return exponent ? std::ldexp(128.0f + field % 128, exponent - 10) : field / 512.0f;
  }
  return field * (1.0f / ((1 << bits) - 1));
}

uint32_t Encode(float value, Number number, uint32_t bits) {
  if (number == Number::kFloat) {
    return bits == 32 ? std::bit_cast<uint32_t>(value)
                      : std::bit_cast<uint16_t>(static_cast<_Float16>(value));
  }
  // Texture layouts are either float or unorm, so the rest is unorm. Negative values and NaN fail
  // the comparison and give 0. Half rounds up: 0.5 in 8 bits is 127.5 + 0.5 = 128.
  return value > 0 ? static_cast<uint32_t>(std::min(value, 1.0f) * ((1 << bits) - 1) + 0.5f) : 0;
}

// In the order in which they are added.
std::vector<uint32_t> SamplesOf(xenos::CopySampleSelect select) {
  switch (select) {
    case xenos::CopySampleSelect::k01:
      return {0, 1};
    case xenos::CopySampleSelect::k23:
      return {2, 3};
    case xenos::CopySampleSelect::k0123:
      return {0, 1, 2, 3};
    default:
      // A single sample's selector is its own index.
      return {static_cast<uint32_t>(select)};
  }
}

// What the byte order does to the address of a byte. No mode reaches beyond a pixel.
uint32_t ByteOrderFlip(xenos::Endian128 endian, size_t pixel_size) {
  // The flip is XORed with the byte's index: 1 swaps neighbours, 3 reverses four bytes, and 2
  // swaps the halves of four bytes.
  constexpr uint32_t kFlips[] = {0, 1, 3, 2, 7, 15};
  const uint32_t flip = kFlips[static_cast<uint32_t>(endian)];
  return flip < pixel_size ? flip : 0;
}

}  // namespace

EdramModel::EdramModel(ResolutionScale scale)
    : words(xenos::kEdramSizeBytes / sizeof(uint32_t) * scale.x * scale.y), scale_(scale) {}

// Here x and y are host pixels, while the surface's pitch is in guest pixels. With four samples a
// pixel is two columns by two rows, numbered downwards first: sample 3 of pixel (3, 5) is column
// 7, row 11. Two samples lie below each other. The pitch is rounded up to whole tiles, so 100
// pixels take 2, and doubles for 64-bit formats.
size_t EdramModel::WordOf(const GuestSurface& surface, uint32_t x, uint32_t y,
                          uint32_t sample) const {
  const uint32_t samples = SampleCount(surface.msaa);
  const uint32_t sample_words = surface.format.is_64bpp() ? 2 : 1;
  const uint32_t column = (samples == 4 ? 2 * x + sample / 2 : x) * sample_words;
  const uint32_t row = samples > 1 ? 2 * y + sample % 2 : y;
  const uint32_t pitch = (surface.pitch * (samples == 4 ? 2 : 1) + 79) / 80 * sample_words;
  const uint32_t width = 80 * scale_.x;
  const uint32_t height = 16 * scale_.y;
  // Tiles past the end continue at the start: tile 2048 is tile 0.
  const size_t tile = (surface.base_tile + row / height * pitch + column / width) % 2048;
  // Depth has the halves of each tile row exchanged: unscaled, column 0 is stored at 40 and column
  // 50 at 10.
  return (tile * height + row % height) * width +
         (column + (surface.format.is_depth ? width / 2 : 0)) % width;
}

uint64_t EdramModel::Sample(const GuestSurface& surface, uint32_t x, uint32_t y,
                            uint32_t sample) const {
  const size_t word = WordOf(surface, x, y, sample);
  // The second word is in the same tile row, as 64-bit columns and the tile's width are even.
  return words[word] | (surface.format.is_64bpp() ? uint64_t{words[word + 1]} << 32 : 0);
}

std::vector<uint8_t> EdramModel::ResolvePixel(const GuestResolve& resolve, uint32_t x,
                                              uint32_t y) const {
  const std::vector<uint32_t> samples = SamplesOf(resolve.samples);
  if (resolve.source.format.is_depth) {
    // Depth is not averaged or converted. The first selected sample's word, stencil included, goes
    // out as it is.
    const auto word = static_cast<uint32_t>(Sample(resolve.source, x, y, samples[0]));
    return JoinChannels({word}, LayoutOf(Texture::k_32_FLOAT));
  }

  const Layout& from = LayoutOf(resolve.source.format.color());
  const Layout& to = LayoutOf(resolve.dest.format);
  std::array<uint32_t, 4> channels;
  // Copying the bits avoids a trip through float, which could alter NaNs.
  if (from == to && samples.size() == 1 && resolve.dest.exp_bias == 0) {
    channels = SplitChannels(Sample(resolve.source, x, y, samples[0]), from);
    if (resolve.dest.swap_red_blue && from.bits.size() == 4) std::swap(channels[0], channels[2]);
    return JoinChannels(channels, to);
  }

  std::array<float, 4> sum{};
  for (uint32_t sample : samples) {
    channels = SplitChannels(Sample(resolve.source, x, y, sample), from);
    for (size_t i = 0; i < from.bits.size(); ++i) {
      const float value = Decode(channels[i], from.number, from.bits[i]);
      // The first sample is assigned, because adding -0.0 to the initial 0 would lose its sign.
      sum[i] = sample == samples[0] ? value : sum[i] + value;
    }
  }
  if (resolve.dest.swap_red_blue) std::swap(sum[0], sum[2]);
  for (size_t i = 0; i < to.bits.size(); ++i) {
    // The bias is applied to the average, before clamping: samples of 1 and 0 give 0.5, and a bias
    // of 1 makes that 1.0, or 255 in 8 bits.
    channels[i] =
        Encode(std::ldexp(sum[i] / samples.size(), resolve.dest.exp_bias), to.number, to.bits[i]);
  }
  return JoinChannels(channels, to);
}

void EdramModel::Copy(const GuestResolve& resolve, std::span<uint8_t> memory) const {
  const PixelRect& rect = resolve.rect;
  // With half-pixel filling, the first scale / 2 host columns and rows repeat the pixel after
  // them. At scale 3, column 0 reads from column 1 but is still stored at 0. Unscaled, nothing
  // changes.
  const uint32_t first_x = rect.x * scale_.x + (resolve.fills_half_pixel ? scale_.x / 2 : 0);
  const uint32_t first_y = rect.y * scale_.y + (resolve.fills_half_pixel ? scale_.y / 2 : 0);
  for (uint32_t y = rect.y * scale_.y; y < rect.bottom() * scale_.y; ++y) {
    for (uint32_t x = rect.x * scale_.x; x < rect.right() * scale_.x; ++x) {
      const std::vector<uint8_t> pixel =
          ResolvePixel(resolve, std::max(x, first_x), std::max(y, first_y));

      // Scaled memory has the host's runs of pixels behind each other where the guest has one.
      const auto size = static_cast<uint32_t>(pixel.size());
      const uint32_t run = size == 1 ? 8 : 16 / size;
      // Take 4-byte pixels, a run of 4, scale 2x2 and host pixel (13, 5). It is in host run 3, so
      // guest run 1, which starts at guest pixel (4, 2). Host runs are stored downwards first, so
      // within the scaled block it lies at ((1 * 2 + 1) * 4 + 1) * 4 = 52 bytes.
      const int32_t guest_x = x / run / scale_.x * run;
      const int32_t guest_y = y / scale_.y;
      const size_t guest_offset =
          resolve.dest.is_3d ? texture_layout::TiledOffset3D(
                                   guest_x, guest_y, resolve.dest.slice, resolve.dest_pitch,
                                   resolve.dest_height, std::countr_zero(size))
                             : texture_layout::TiledOffset2D(guest_x, guest_y, resolve.dest_pitch,
                                                             std::countr_zero(size));
      const size_t offset = guest_offset * scale_.x * scale_.y +
                            ((x / run % scale_.x * scale_.y + y % scale_.y) * run + x % run) * size;
      const uint32_t flip = ByteOrderFlip(resolve.dest.endian, size);
      for (uint32_t i = 0; i < size; ++i) memory[offset + (i ^ flip)] = pixel[i];
    }
  }
}

void EdramModel::Clear(const GuestResolve& resolve) {
  const bool copies_depth = resolve.source.format.is_depth;
  if (resolve.depth_clear) {
    // When depth was the source it is cleared in place and a colour clear is ignored. Otherwise
    // the separate depth surface is cleared, before the colour, which therefore wins where the two
    // overlap.
    Fill(copies_depth ? resolve.source : resolve.depth, resolve.rect, *resolve.depth_clear);
  }
  if (resolve.color_clear && !copies_depth) {
    Fill(resolve.source, resolve.rect, *resolve.color_clear);
  }
}

void EdramModel::Fill(const GuestSurface& surface, const PixelRect& rect, uint64_t value) {
  for (uint32_t y = rect.y * scale_.y; y < rect.bottom() * scale_.y; ++y) {
    for (uint32_t x = rect.x * scale_.x; x < rect.right() * scale_.x; ++x) {
      for (uint32_t sample = 0; sample < SampleCount(surface.msaa); ++sample) {
        // For 32-bit formats the low half of the value is taken, which is its first four bytes on
        // a little-endian host.
        std::memcpy(&words[WordOf(surface, x, y, sample)], &value,
                    surface.format.is_64bpp() ? 8 : 4);
      }
    }
  }
}

}  // namespace zub::graphics
