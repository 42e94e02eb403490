/*
 * Turns pictures of float colours into texture memory for the GPU. Encode writes the picture
 * itself into one buffer, then halves it again and again and writes each smaller level into a
 * second one. Put walks over a level in blocks; each block is encoded on its own and goes to its
 * tiled offset.
 */
#include "writer/picture.h"

#include <algorithm>
#include <cmath>

#define STB_DXT_STATIC
#define STB_DXT_IMPLEMENTATION
#include <cstring>
// Behind <cstring>, which it needs and does not include.
#include <stb_dxt.h>

namespace sample::writer {
namespace {

// The levels from this size down share one tile.
constexpr uint32_t kPackedSide = 16;

struct Blocks {
  uint32_t side;  // in texels
  // The block's bytes as a power of two: 3 stands for 8 bytes, 4 for 16.
  uint32_t size_log2;
};

Blocks BlocksOf(Format format) {
  if (format == Format::kDxt1) return {4, 3};
  if (format == Format::kDxt5) return {4, 4};
  return {1, 2};
}

uint8_t ToByte(float value) { return std::lround(std::clamp(value, 0.0f, 1.0f) * 255); }

void EncodeBlock(const Picture& picture, Format format, uint32_t x, uint32_t y, uint8_t* block) {
  if (format == Format::k8888) {
    const auto& [red, green, blue, alpha] = picture.At(x, y);
    std::ranges::transform(std::array{alpha, red, green, blue}, block, ToByte);
    return;
  }
  uint8_t texels[16][4];
  // At repeats the edge, so a level of 2 x 2 texels still fills a block of 4 x 4.
  for (uint32_t i = 0; i < 16; ++i) {
    std::ranges::transform(picture.At(x + i % 4, y + i / 4), texels[i], ToByte);
  }
  stb_compress_dxt_block(block, texels[0], format == Format::kDxt5, STB_DXT_HIGHQUAL);
  // The encoder puts the low byte of its 16-bit words first, and here the high byte has to lead. A
  // block of 8 bytes takes four swaps.
  for (uint32_t i = 0; i < 1u << BlocksOf(format).size_log2; i += 2) {
    std::swap(block[i], block[i + 1]);
  }
}

uint32_t BlocksAlong(uint32_t texels, Format format) {
  return (texels + BlocksOf(format).side - 1) / BlocksOf(format).side;
}

Bytes RoomFor(const Picture& level, Format format) {
  // Both sides are rounded up before they are multiplied, so even a level of one texel takes a
  // whole tile.
  return Bytes(AlignUp(BlocksAlong(level.width, format), kTileSide) *
                   AlignUp(BlocksAlong(level.height, format), kTileSide)
               << BlocksOf(format).size_log2);
}

// Puts a level into the texture's memory, with its corner at these texels.
void Put(const Picture& level, Format format, uint32_t left, uint32_t top, uint8_t* room) {
  const auto [side, size_log2] = BlocksOf(format);
  const uint32_t pitch = AlignUp(BlocksAlong(level.width, format), kTileSide);
  for (uint32_t y = 0; y < level.height; y += side) {
    for (uint32_t x = 0; x < level.width; x += side) {
      EncodeBlock(level, format, x, y,
                  room + TiledOffset((left + x) / side, (top + y) / side, pitch, size_log2));
    }
  }
}

}  // namespace

Picture Picture::Paint(uint32_t width, uint32_t height,
                       const std::function<Rgba(float, float)>& painter) {
  Picture picture = {width, height};
  for (uint32_t i = 0; i < width * height; ++i) {
    picture.texels.push_back(painter((i % width + 0.5f) / width, (i / width + 0.5f) / height));
  }
  return picture;
}

Picture Picture::Halved() const {
  return Paint(width / 2, height / 2, [&](float u, float v) {
    // The centre of a new texel is the corner where four old ones meet. From 4 texels to 2, u is
    // 0.25 and 0.75, which gives x = 0 and x = 2.
    const uint32_t x = std::lround(u * width) - 1;
    const uint32_t y = std::lround(v * height) - 1;
    Rgba mean;
    for (size_t i = 0; i < mean.size(); ++i) {
      mean[i] = (At(x, y)[i] + At(x + 1, y)[i] + At(x, y + 1)[i] + At(x + 1, y + 1)[i]) / 4;
    }
    return mean;
  });
}

const Rgba& Picture::At(uint32_t x, uint32_t y) const {
  return texels[std::min(y, height - 1) * width + std::min(x, width - 1)];
}

TextureData Encode(const Picture& picture, Format format, bool has_mips) {
  TextureData data = {RoomFor(picture, format)};
  Put(picture, format, 0, 0, data.base.data());
  size_t start = 0;
  // A side of 32 gives levels of 16, 8, 4, 2 and 1, and last_level ends at 5.
  for (Picture level = picture; has_mips && level.width > 1; ++data.last_level) {
    level = level.Halved();
    const uint32_t side = level.width;
    if (side >= kPackedSide) {
      // Levels below 16 leave start alone, and so land in the tile that the level of 16 has
      // opened.
      start = data.mips.size();
      data.mips.resize(start + RoomFor(level, format).size());
    }
    // The three largest packed levels lie side by side, the two smallest below each other.
    const uint32_t left = side <= kPackedSide && side >= 4 ? side : 0;
    // The level of 2 begins at row 8 and that of 1 at row 4, both at the left edge.
    const uint32_t top = side < 4 ? 4 * side : 0;
    Put(level, format, left, top, &data.mips[start]);
  }
  return data;
}

}  // namespace sample::writer
