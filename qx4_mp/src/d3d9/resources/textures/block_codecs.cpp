/*
 * Decodes and encodes 4x4 block-compressed images on the CPU, and halves images for smaller
 * levels. Decoding runs through DecodeBlocks, which walks the blocks, calls a decoder for each and
 * cuts the result at the image's edge. Encoding gathers 16 texels, picks two endpoints and stores
 * the nearest palette index for each texel. Both directions build their palettes with the same
 * functions, so the encoder measures its errors against the colours that the decoder here will
 * produce.
 */
#include "d3d9/resources/textures/block_codecs.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "d3d9/resources/textures/texel_swizzle.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kHalfSize = 8;  // a block of colours, or of one channel
constexpr uint32_t kTexelsPerBlock = kBlockSide * kBlockSide;
constexpr uint32_t kAlpha = 3;
constexpr uint8_t kLowestOpaqueAlpha = 128;

// In DXT1 the order of the endpoints carries meaning too: it selects between four colours and
// three plus a transparent one.
struct ColorBlock {
  uint16_t endpoints[2];  // 5:6:5, red on top
  uint32_t indices;       // two bits for each texel
};
static_assert(sizeof(ColorBlock) == kHalfSize);

struct ChannelBlock {
  uint64_t first : 8;
  uint64_t second : 8;
  uint64_t indices : 48;  // three bits for each texel
};
static_assert(sizeof(ChannelBlock) == kHalfSize);

template <class Half>
Half Load(const uint8_t* block) {
  // The copy avoids a misaligned read, as a block pointer needn't be aligned to 8 bytes. Half has
  // to be a type of exactly 8 bytes.
  Half half;
  std::memcpy(&half, block, kHalfSize);
  return half;
}

template <class Half>
void Store(uint8_t* block, Half half) {
  std::memcpy(block, &half, kHalfSize);
}

// Palettes

Rgba Expand565(uint32_t color) {
  const auto widen = [](uint32_t value, uint32_t largest) {
    // Adding half the divisor rounds to nearest: 16 of 31 gives (4080 + 15) / 31 = 132, and 31
    // gives 255.
    return static_cast<uint8_t>((value * 255 + largest / 2) / largest);
  };
  return {widen(color >> 11, 31), widen(color >> 5 & 63, 63), widen(color & 31, 31), 255};
}

// Low bits are dropped, not rounded, so 128 and 135 both become 16 in a five-bit channel.
uint16_t Quantize565(Rgba color) {
  return color[0] >> 3 << 11 | color[1] >> 2 << 5 | color[2] >> 3;
}

// `step` of `steps` on the way from one to the other.
uint8_t Mix(uint32_t from, uint32_t to, uint32_t step, uint32_t steps) {
  // The division truncates: one step of three from 10 to 20 is 40 / 3 = 13.
  return ((steps - step) * from + step * to) / steps;
}

Rgba Mix(Rgba from, Rgba to, uint32_t step, uint32_t steps) {
  return {Mix(from[0], to[0], step, steps), Mix(from[1], to[1], step, steps),
          Mix(from[2], to[2], step, steps), 255};
}

std::array<Rgba, 4> ColorPalette(const ColorBlock& block, bool is_dxt1) {
  const Rgba first = Expand565(block.endpoints[0]);
  const Rgba second = Expand565(block.endpoints[1]);
  // Equal endpoints count as the three-colour case as well. Its index 3 is transparent black. The
  // other formats have four colours in either order.
  if (is_dxt1 && block.endpoints[0] <= block.endpoints[1]) {
    return {first, second, Mix(first, second, 1, 2), Rgba{}};
  }
  return {first, second, Mix(first, second, 1, 3), Mix(first, second, 2, 3)};
}

std::array<uint8_t, 8> ChannelPalette(uint8_t first, uint8_t second) {
  std::array<uint8_t, 8> palette = {first, second, 0, 0, 0, 0, 0, 255};
  if (first > second) {
    // Six steps fill entries 2 to 7 and replace the preset 255. From 255 to 0 the first is 6 * 255
    // / 7 = 218.
    for (uint32_t step = 1; step < 7; ++step) palette[step + 1] = Mix(first, second, step, 7);
  } else {
    // Four steps fill entries 2 to 5, so 6 and 7 keep the preset 0 and 255.
    for (uint32_t step = 1; step < 5; ++step) palette[step + 1] = Mix(first, second, step, 5);
  }
  return palette;
}

// Decoding

BlockOf<uint8_t> DecodeNibbles(const uint8_t* block) {
  const auto nibbles = Load<uint64_t>(block);
  BlockOf<uint8_t> values;
  // Texel 0 is in the lowest four bits. The factor 17 spreads 0 to 15 over 0 to 255: 8 becomes 136
  // and 15 becomes 255.
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) values[i] = (nibbles >> 4 * i & 0xF) * 17;
  return values;
}

// `decode` makes 16 texels of four bytes from a block.
void DecodeBlocks(Rows image, const BlockImage& source, uint32_t block_size, auto decode) {
  for (uint32_t y = 0; y < source.height; y += kBlockSide) {
    const uint32_t rows = std::min(kBlockSide, source.height - y);
    const uint8_t* block = source.blocks[y / kBlockSide];
    for (uint32_t x = 0; x < source.width; x += kBlockSide, block += block_size) {
      const auto texels = decode(block);
      // Blocks are decoded whole and cut here. An image 10 wide has blocks at x = 0, 4 and 8, and
      // the last gives two columns, so nothing is written past the row.
      const uint32_t columns = std::min(kBlockSide, source.width - x);
      for (uint32_t row = 0; row < rows; ++row) {
        uint8_t* const to = image[y + row] + x * sizeof(Rgba);
        // A copy of a constant size is a single move.
        if (columns == kBlockSide) {
          std::memcpy(to, &texels[row * kBlockSide], kBlockSide * sizeof(Rgba));
        } else {
          std::memcpy(to, &texels[row * kBlockSide], columns * sizeof(Rgba));
        }
      }
    }
  }
}

void DecodeColorBlocks(Rows image, const BlockImage& source, D3DFORMAT format) {
  DecodeBlocks(image, source, BcBlockSize(format),
               [format](const uint8_t* block) { return DecodeBcBlock(format, block); });
}

// Encoding

// Where the image ends within a block, its last column and row fill the rest.
BlockOf<Rgba> GatherBlock(const RgbaImage& image, uint32_t x, uint32_t y) {
  BlockOf<Rgba> texels;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
    // In an image 6 wide, the block at x = 4 takes the columns 4, 5, 5, 5. The image must not be
    // empty, or the subtraction would wrap.
    texels[i] = image.at(std::min(x + i % kBlockSide, image.width - 1),
                         std::min(y + i / kBlockSide, image.height - 1));
  }
  return texels;
}

// For each texel the index with the least `distance(texel, index)`, the lowest of equals. All
// texels go through each index together, which the compiler does in vectors.
BlockOf<int32_t> NearestIndices(int32_t index_count, auto distance) {
  constexpr int32_t kIndexLimit = 8;
  BlockOf<int32_t> best;
  best.fill(INT32_MAX);
  for (int32_t index = 0; index < index_count; ++index) {
    for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
      // Distance and index share one number, so a single minimum settles both. Distance 5 at index
      // 2 gives 42 and at index 3 gives 43; 42 wins, and its low three bits are the 2. There can
      // be at most 8 indices, and the largest colour distance, 3 * 255 * 255, still fits after the
      // multiplication.
      best[i] = std::min(best[i], distance(i, index) * kIndexLimit + index);
    }
  }
  for (int32_t& entry : best) entry &= kIndexLimit - 1;
  return best;
}

int32_t Square(int32_t value) { return value * value; }

// The endpoints are the darkest and the brightest corner of the box around the colours. Where one
// channel falls as another rises, both colours lose some of their hue.
ColorBlock EncodeColors(const BlockOf<Rgba>& texels, bool is_dxt1) {
  const auto is_hole = [is_dxt1](Rgba texel) {
    return is_dxt1 && texel[kAlpha] < kLowestOpaqueAlpha;
  };
  Rgba low = {255, 255, 255};
  Rgba high = {};
  bool has_holes = false;
  for (const Rgba& texel : texels) {
    // Holes are kept out of the box, since their colour isn't shown and would pull the endpoints
    // away from the visible texels.
    if (is_hole(texel)) {
      has_holes = true;
      continue;
    }
    for (uint32_t channel = 0; channel < kAlpha; ++channel) {
      low[channel] = std::min(low[channel], texel[channel]);
      high[channel] = std::max(high[channel], texel[channel]);
    }
  }
  // If all texels are holes, low stays white and high black. Sorting turns that into 0 and 0xFFFF,
  // which is a valid three-colour block.
  const uint16_t smaller = std::min(Quantize565(low), Quantize565(high));
  const uint16_t larger = std::max(Quantize565(low), Quantize565(high));
  // The order selects the mode: smaller first makes room for the transparent index, larger first
  // gives four colours. The indices start at zero, which the or-ing below needs.
  ColorBlock block = has_holes ? ColorBlock{{smaller, larger}} : ColorBlock{{larger, smaller}};

  // A DXT1 block of one colour has equal endpoints, which a decoder reads as three-colour. That
  // does no harm: all four entries here are equal, ties go to index 0, and the transparent index 3
  // isn't used.
  const std::array<Rgba, 4> palette = ColorPalette(block, has_holes);
  const auto indices = NearestIndices(has_holes ? 3 : 4, [&](uint32_t i, int32_t index) {
    return Square(texels[i][0] - palette[index][0]) + Square(texels[i][1] - palette[index][1]) +
           Square(texels[i][2] - palette[index][2]);
  });
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
    block.indices |= static_cast<uint32_t>(is_hole(texels[i]) ? 3 : indices[i]) << 2 * i;
  }
  return block;
}

uint64_t EncodeAlphaNibbles(const BlockOf<Rgba>& texels) {
  uint64_t nibbles = 0;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
    // The low four bits are dropped: alpha 200 is stored as 12 and decodes to 204.
    nibbles |= uint64_t{texels[i][kAlpha]} >> 4 << 4 * i;
  }
  return nibbles;
}

}  // namespace

std::array<Rgba, 4> DecodeBc1Colors(const uint8_t* block, bool is_dxt1) {
  return ColorPalette(Load<ColorBlock>(block), is_dxt1);
}

BlockOf<uint8_t> DecodeBc4Block(const uint8_t* block) {
  const auto channel = Load<ChannelBlock>(block);
  const std::array<uint8_t, 8> palette = ChannelPalette(channel.first, channel.second);
  const uint64_t indices = channel.indices;
  BlockOf<uint8_t> values;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) values[i] = palette[indices >> 3 * i & 7];
  return values;
}

// DXT1 has 8 bytes of colours. The others have 16, with alpha in the first half and colours in the
// second, and that alpha replaces the palette's 255. A format other than DXT1 and DXT5 is read as
// having four-bit alpha.
BlockOf<Rgba> DecodeBcBlock(D3DFORMAT format, const uint8_t* block) {
  const bool is_dxt1 = format == D3DFMT_DXT1;
  const uint8_t* const colors = is_dxt1 ? block : block + kHalfSize;
  const std::array<Rgba, 4> palette = DecodeBc1Colors(colors, is_dxt1);
  const uint32_t indices = Load<ColorBlock>(colors).indices;
  BlockOf<Rgba> texels;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) texels[i] = palette[indices >> 2 * i & 3];
  if (is_dxt1) return texels;
  const auto alphas = format == D3DFMT_DXT5 ? DecodeBc4Block(block) : DecodeNibbles(block);
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) texels[i][kAlpha] = alphas[i];
  return texels;
}

RgbaImage DecodeBcImage(D3DFORMAT format, const BlockImage& source) {
  RgbaImage image(source.width, source.height);
  DecodeColorBlocks(image.rows(), source, format);
  return image;
}

void DecodeBcSwizzled(Rows level, const BlockImage& source, D3DFORMAT format, uint32_t swizzle) {
  DecodeColorBlocks(level, source, format);
  const TexelSwizzle to_host = UnpackFetchSwizzle(swizzle);
  // The swizzle works on the decoded rows in place, so the level's memory has to be readable as
  // well as writable.
  for (uint32_t y = 0; y < source.height; ++y) ApplyTexelSwizzle(level[y], source.width, to_host);
}

void DecodeDxnBlocks(Rows level, const BlockImage& source) {
  DecodeBlocks(level, source, 2 * kHalfSize, [](const uint8_t* block) {
    const BlockOf<uint8_t> x = DecodeBc4Block(block);
    const BlockOf<uint8_t> y = DecodeBc4Block(block + kHalfSize);
    BlockOf<D3DCOLOR> texels;
    for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
      // The first half goes to red and the second to the other three channels: x = 0x10 and y =
      // 0x20 give 0x20102020.
      texels[i] = D3DCOLOR_ARGB(y[i], x[i], y[i], y[i]);
    }
    return texels;
  });
}

void DecodeSingleChannelBlocks(Rows level, const BlockImage& source, bool has_8_bits) {
  DecodeBlocks(level, source, kHalfSize, [has_8_bits](const uint8_t* block) {
    const BlockOf<uint8_t> values = has_8_bits ? DecodeBc4Block(block) : DecodeNibbles(block);
    BlockOf<D3DCOLOR> texels;
    // The product repeats the value in all four bytes: 0x80 becomes 0x80808080.
    for (uint32_t i = 0; i < kTexelsPerBlock; ++i) texels[i] = values[i] * 0x01010101u;
    return texels;
  });
}

// Averages 2x2 texels. An odd last column or row is left out: a width of 5 gives 2, made from
// columns 0 to 3.
RgbaImage DownsampleRgba(const RgbaImage& source) {
  RgbaImage half(std::max(source.width / 2, 1u), std::max(source.height / 2, 1u));
  // In an image one texel wide the right neighbour is the texel itself, and the minimum below does
  // the same for a height of one.
  const uint32_t right = source.width > 1;
  for (uint32_t y = 0; y < half.height; ++y) {
    const Rgba* const upper = &source.at(0, 2 * y);
    const Rgba* const lower = &source.at(0, std::min(2 * y + 1, source.height - 1));
    Rgba* const row = &half.at(0, y);
    for (size_t x = 0, width = half.width; x < width; ++x) {
      Rgba mean;
      for (size_t c = 0; c < mean.size(); ++c) {
        // Adding 2 rounds to nearest: 10, 11, 11 and 11 sum to 43, and 45 >> 2 is 11.
        mean[c] = (upper[2 * x][c] + upper[2 * x + right][c] + lower[2 * x][c] +
                   lower[2 * x + right][c] + 2) >>
                  2;
      }
      row[x] = mean;
    }
  }
  return half;
}

void EncodeBc4Block(const BlockOf<Rgba>& texels, uint32_t channel, uint8_t* block) {
  BlockOf<uint8_t> values;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) values[i] = texels[i][channel];
  const auto [low, high] = std::ranges::minmax(values);
  // The higher value goes first to get the palette with six steps between. When all values are
  // equal the other palette results, but entry 0 is then exact and gets chosen for each texel.
  const std::array<uint8_t, 8> palette = ChannelPalette(high, low);
  const auto indices = NearestIndices(palette.size(), [&](uint32_t i, int32_t index) {
    return std::abs(values[i] - palette[index]);
  });
  uint64_t packed = 0;
  for (uint32_t i = 0; i < kTexelsPerBlock; ++i) {
    packed |= static_cast<uint64_t>(indices[i]) << 3 * i;
  }
  Store(block, ChannelBlock{high, low, packed});
}

// The destination needs a row for each started block: 10x10 texels in DXT5 take 3 rows of 48
// bytes.
void EncodeBcImage(D3DFORMAT format, const RgbaImage& image, Rows blocks) {
  const uint32_t block_size = BcBlockSize(format);
  for (uint32_t y = 0; y < image.height; y += kBlockSide) {
    uint8_t* block = blocks[y / kBlockSide];
    for (uint32_t x = 0; x < image.width; x += kBlockSide, block += block_size) {
      const BlockOf<Rgba> texels = GatherBlock(image, x, y);
      if (format == D3DFMT_DXT3) Store(block, EncodeAlphaNibbles(texels));
      if (format == D3DFMT_DXT5) EncodeBc4Block(texels, kAlpha, block);
      // Colours fill the last 8 bytes, at offset 0 in DXT1 and at 8 behind the alpha half in DXT3
      // and DXT5.
      Store(block + block_size - kHalfSize, EncodeColors(texels, format == D3DFMT_DXT1));
    }
  }
}

}  // namespace qx4::d3d9
