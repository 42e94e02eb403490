/*
 * Computes on the CPU which bytes a level of a guest texture should have on the host, as a
 * reference for tests. TextureModel::Level derives the memory layout from the texture's
 * description and walks the level in host order. For each step ReadBlock finds the guest block, at
 * any resolution scale, and undoes its byte order, and HostTexel turns it into the host's format
 * unless blocks are kept compressed. Bit fields are counted from the lowest bit of a block's first
 * byte throughout. Noise supplies repeatable contents.
 */
#include "texture_model.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <random>

namespace zub::test {
namespace {

using namespace graphics;
using enum xenos::TextureFormat;
using Bytes = std::vector<uint8_t>;
using Block = std::span<const uint8_t>;

// Bit n is bit n % 8 of byte n / 8. From the bytes 0x34 0x12, eight bits starting at 4 give 0x23.
uint32_t Bits(Block block, uint32_t first, uint32_t count) {
  uint32_t value = 0;
  for (uint32_t i = 0; i < count; ++i) {
    value |= static_cast<uint32_t>(block[(first + i) / 8] >> (first + i) % 8 & 1) << i;
  }
  return value;
}

// Keeps the low `size` bytes, at most 8, and drops the rest.
Bytes LittleEndian(uint64_t value, size_t size) {
  Bytes bytes;
  for (size_t i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(value >> 8 * i));
  return bytes;
}

// Widens a value by repeating its `width` bits, from the top of `to_width` bits.
uint32_t Repeat(uint32_t value, uint32_t width, uint32_t to_width) {
  // Zero stays zero and all ones stay all ones. Five bits of 19 become 627 when doubled, and 156
  // as eight bits. `to_width` may be at most twice `width`.
  return (uint64_t{value} << width | value) >> (2 * width - to_width);
}

// Where a block is

Bytes ReadBlock(const TextureModel& model, const texture_layout::GuestTextureLayout& layout,
                uint32_t level, uint32_t layer, uint32_t x, uint32_t y, uint32_t z) {
  // The coordinates count blocks of the scaled level, except `z`, which is never scaled.
  const GuestTexture& texture = model.texture;
  const bool is_3d = texture.dimension == xenos::DataDimension::k3D;
  // All levels from the packed one on share its storage, so they use its record.
  const uint32_t record = std::min(level, layout.packed_level);
  const texture_layout::GuestLevelLayout& stored = level ? layout.mips[record] : layout.base;
  if (level >= layout.packed_level) {
    // The place inside the shared storage is in unscaled blocks, hence the factors for x and y.
    const auto place = *texture_layout::ComputePackedMipOffset3D(
        texture.width, texture.height, is_3d ? texture.depth : 1, texture.format, level);
    x += place.x_blocks * model.scale.x;
    y += place.y_blocks * model.scale.y;
    z += place.z;
  }

  const uint32_t size = GetTextureFormatTraits(texture.format).bytes_per_block();
  const uint32_t size_log2 = std::countr_zero(size);
  // Scaled memory repeats whole units, not single blocks: each guest unit of 16 bytes, or 8 for
  // one-byte blocks, becomes scale.area() units in a row.
  const uint32_t unit_size = size == 1 ? 8 : 16;
  const uint32_t unit = x * size / unit_size;
  // Rounds down to the first block of the guest unit. With 4-byte blocks and a scale of 2 by 2, x
  // = 13 is in unit 3, which belongs to guest unit 1 and so to guest block 4.
  const uint32_t guest_x = unit / model.scale.x * unit_size / size;
  const uint32_t guest_y = y / model.scale.y;
  const uint32_t pitch = stored.row_pitch / size;
  size_t offset = (z * stored.rows_per_slice + guest_y) * stored.row_pitch + guest_x * size;
  if (texture.tiled) {
    offset = is_3d ? texture_layout::TiledOffset3D(guest_x, guest_y, z, pitch,
                                                   stored.rows_per_slice, size_log2)
                   : texture_layout::TiledOffset2D(guest_x, guest_y, pitch, size_log2);
  }
  offset += (level ? layout.mip_offsets[record] : 0) + layer * stored.layer_stride;
  // Everything in front grows by the area. Inside the guest unit, the scaled units go down the
  // columns first. For x = 13, y = 3 in the case above this adds (1 * 2 + 1) * 16 + 4 = 52 bytes.
  offset = offset * model.scale.area() +
           (unit % model.scale.x * model.scale.y + y % model.scale.y) * unit_size +
           x * size % unit_size;

  constexpr uint32_t kExchangedPlaces[] = {0, 1, 3, 2};  // by xenos::Endian
  // The XOR below with 1 swaps neighbouring bytes, with 3 reverses groups of four and with 2 swaps
  // the halves of such a group.
  uint32_t exchange = kExchangedPlaces[static_cast<uint32_t>(texture.endian)];
  // A block too small for the exchange keeps its order; otherwise the index would leave the block.
  if (exchange >= size) exchange = 0;
  Bytes block;
  for (uint32_t i = 0; i < size; ++i) {
    block.push_back((level ? model.mips : model.base)[offset + (i ^ exchange)]);
  }
  return block;
}

// What is in a block

uint8_t Mix(uint32_t first, uint32_t second, uint32_t index, uint32_t steps) {
  // Indices 0 and 1 are the end points themselves. The others blend with weights that add up to
  // `steps`, rounded down: with 3 steps, index 2 between 0 and 255 gives 85.
  if (index < 2) return index ? second : first;
  return ((steps + 1 - index) * first + (index - 1) * second) / steps;
}

uint8_t InterpolatedValue(Block block, uint32_t texel) {
  const uint32_t index = Bits(block, 16 + 3 * texel, 3);
  // The order of the end points selects the mode. If the first is larger, six values lie between
  // them: 100 and 30 at index 4 give (4 * 100 + 3 * 30) / 7 = 70. Otherwise there are four, and
  // indices 6 and 7 mean 0 and 255.
  if (block[0] > block[1]) return Mix(block[0], block[1], index, 7);
  return index == 6 ? 0 : index == 7 ? 255 : Mix(block[0], block[1], index, 5);
}

Bytes Color(Block block, uint32_t texel, bool has_three_colors, uint8_t alpha) {
  const uint32_t index = Bits(block, 32 + 2 * texel, 2);
  // In this mode the last index is transparent black, whatever `alpha` says.
  if (has_three_colors && index == 3) return {0, 0, 0, 0};
  const auto mix = [&](uint32_t first, uint32_t width) {
    // The end points are widened to 8 bits before they are blended, as the rounding depends on
    // that order.
    return Mix(Repeat(Bits(block, first, width), width, 8),
               Repeat(Bits(block, 16 + first, width), width, 8), index, has_three_colors ? 2 : 3);
  };
  return {mix(11, 5), mix(5, 6), mix(0, 5), alpha};
}

Bytes Widened(Block block, std::array<uint32_t, 3> widths, bool is_signed) {
  // The fourth component is the largest value of its kind, which stands for one.
  uint64_t texel = uint64_t{is_signed ? 0x7FFFu : 0xFFFFu} << 48;
  uint32_t first = 0;
  for (uint32_t i = 0; i < 3; first += widths[i++]) {
    const uint32_t width = widths[i];
    const int32_t field = Bits(block, first, width);
    int32_t wide = Repeat(field, width, 16);
    if (is_signed) {
      const int32_t largest = (1 << (width - 1)) - 1;
      // Extends the sign, then clamps so that the range is symmetric: in 10 bits, both -512 and
      // -511 become -511, and finally -32767.
      const int32_t value = std::max(field > largest ? field - (1 << width) : field, -largest);
      wide = static_cast<int32_t>(Repeat(std::abs(value), width - 1, 15)) * (value < 0 ? -1 : 1);
    }
    // The cast to 16 bits keeps a negative value's sign bits out of the components above.
    texel |= uint64_t{static_cast<uint16_t>(wide)} << 16 * i;
  }
  return LittleEndian(texel, 8);
}

Bytes Float(double value) {
  return LittleEndian(std::bit_cast<uint32_t>(static_cast<float>(value)), 4);
}

// `texel` is the texel's number in the block.
Bytes HostTexel(const TextureModel& model, Block block, uint32_t texel) {
  const auto bits = [&](uint32_t first, uint32_t count) { return Bits(block, first, count); };
  switch (model.texture.format) {
    case k_1_5_5_5:
      // Exchanges the lowest and the third field, so 0x7C00 becomes 0x001F; the top bit stays.
      return LittleEndian(bits(10, 5) | bits(5, 5) << 5 | bits(0, 5) << 10 | bits(15, 1) << 15, 2);
    case k_5_6_5:
      return LittleEndian(bits(11, 5) | bits(5, 6) << 5 | bits(0, 5) << 11, 2);
    case k_6_5_5:
      return LittleEndian(bits(5, 11) | bits(0, 5) << 11, 2);
    case k_4_4_4_4:
      return LittleEndian(bits(8, 4) | bits(4, 4) << 4 | bits(0, 4) << 8 | bits(12, 4) << 12, 2);
    case k_Cr_Y1_Cb_Y0_REP:
      // Both texels of the block share bytes 1 and 3 and differ only in the byte from place 0 or
      // 2.
      return {block[3], block[2 * texel], block[1], block[1]};
    case k_Y1_Cr_Y0_Cb_REP:
      return {block[2], block[2 * texel + 1], block[0], block[0]};
    case k_11_11_10:
      return Widened(block, {10, 11, 11}, model.is_signed_copy);
    case k_10_11_11:
      return Widened(block, {11, 11, 10}, model.is_signed_copy);
    case k_DXT1:
      // The end points are compared as whole 16-bit numbers; a first one that is not larger
      // selects three colors.
      return Color(block, texel, bits(0, 16) <= bits(16, 16), 255);
    case k_DXT2_3:
      // Multiplying by 17 repeats the four bits, so 15 becomes 255. The colors are in the second
      // half and always use the mode with four.
      return Color(block.subspan(8), texel, false, bits(4 * texel, 4) * 17);
    case k_DXT4_5:
      return Color(block.subspan(8), texel, false, InterpolatedValue(block, texel));
    case k_DXN:
      return {InterpolatedValue(block, texel), InterpolatedValue(block.subspan(8), texel)};
    case k_DXT5A:
      return {InterpolatedValue(block, texel)};
    case k_DXT3A:
      return LittleEndian(bits(4 * texel, 4) * 17, 1);
    case k_DXT3A_AS_1_1_1_1:
      // Each of the texel's four bits fills four bits of the result, the lowest bit going to the
      // top: 0b0011 gives 0xF00F.
      return LittleEndian(bits(4 * texel + 1, 1) * 0x000F | bits(4 * texel + 2, 1) * 0x00F0 |
                              bits(4 * texel + 3, 1) * 0x0F00 | bits(4 * texel, 1) * 0xF000,
                          2);
    case k_CTX1:
      return {Mix(block[1], block[3], bits(32 + 2 * texel, 2), 3),
              Mix(block[0], block[2], bits(32 + 2 * texel, 2), 3)};
    case k_24_8:
      // Adding the top bit makes the largest value exactly 1 after the division by 2^24, while 0
      // stays 0.
      return Float(std::ldexp(bits(8, 24) + bits(31, 1), -24));
    case k_24_8_FLOAT: {
      const int32_t exponent = bits(28, 4);
      // Exponent 0 has no implied leading one and is scaled like exponent 1. Exponent 15 with an
      // empty mantissa gives 2^20 * 2^-20 = 1.
      return Float(std::ldexp(bits(8, 20) + (exponent ? 1 << 20 : 0), std::max(exponent, 1) - 35));
    }
    default:
      return {block.begin(), block.end()};
  }
}

}  // namespace

// The same seed gives the same bytes. `size` must be a multiple of 8, since whole 64-bit values
// are written.
Bytes Noise(size_t size, uint32_t seed) {
  Bytes bytes(size);
  std::mt19937_64 random(seed);
  for (size_t i = 0; i < size; i += 8) {
    // Runs of zeros and of ones are frequent, since the smallest and the largest values of fields
    // have rules of their own.
    const uint64_t bits = random();
    const uint64_t sparse = bits & random() & random();
    // The last case draws a new number, because the low bits of `bits` are already fixed by the
    // choice.
    const uint64_t value = bits % 4 == 0 ? sparse : bits % 4 == 1 ? ~sparse : random();
    std::memcpy(&bytes[i], &value, 8);
  }
  return bytes;
}

// Returns rows and slices without gaps, as TestDevice takes and returns them.
Bytes TextureModel::Level(uint32_t level, uint32_t layer) const {
  const TextureFormatTraits& traits = GetTextureFormatTraits(texture.format);
  const bool is_bc = texture.format == k_DXT1 || texture.format == k_DXT2_3 ||
                     texture.format == k_DXT4_5 || texture.format == k_DXN ||
                     texture.format == k_DXT5A;
  const bool keeps_blocks = is_bc && !decompresses;
  // A kept block is taken once for each 4 by 4 texels; otherwise each texel reads its block anew.
  const uint32_t step = keeps_blocks ? 4 : 1;
  // The scale is applied before the shift, and the order matters: a width of 5 at scale 3 has 7
  // texels in level 1, not 6. Sizes stop at 1.
  const auto size = [&](uint32_t whole) { return std::max(whole >> level, 1u); };
  const uint32_t depth = texture.dimension == xenos::DataDimension::k3D ? size(texture.depth) : 1;
  // The layout is that of the unscaled texture; ReadBlock brings in the scale.
  const auto layout = texture_layout::ComputeGuestTextureLayout(
      {texture.dimension, texture.Fetch().pitch_div_32, texture.width, texture.height,
       texture.depth, texture.tiled, texture.format, texture.packed_mips, true,
       texture.levels - 1});
  Bytes bytes;
  for (uint32_t z = 0; z < depth; ++z) {
    for (uint32_t y = 0; y < size(texture.height * scale.y); y += step) {
      for (uint32_t x = 0; x < size(texture.width * scale.x); x += step) {
        const Bytes block = ReadBlock(*this, layout, level, layer, x / traits.block_width,
                                      y / traits.block_height, z);
        // Texels are numbered row by row in their block: x = 6, y = 5 is number 6 of a block of 4
        // by 4.
        const uint32_t texel =
            y % traits.block_height * traits.block_width + x % traits.block_width;
        const Bytes host = keeps_blocks ? block : HostTexel(*this, block, texel);
        bytes.insert(bytes.end(), host.begin(), host.end());
      }
    }
  }
  return bytes;
}

}  // namespace zub::test
