/*
 * Turns guest texture data into layouts that a host can use. UntileCopy visits each block of a
 * region, finds its place in the tiled source and leaves the copying to info.copy_block; the two
 * converters each rewrite a single block.
 */
#include "zub/graphics/texture_conversion.h"

#include <array>
#include <cstring>

#include "texture_sizes.h"
#include "zub/graphics/texture_layout.h"

namespace zub::graphics::texture_layout {
namespace {

constexpr uint32_t kBlockSide = 4;
constexpr size_t kHalfBlockSize = 8;

struct Ctx1Block {
  struct Endpoint {
    uint8_t green;
    uint8_t red;
  };

  Endpoint endpoints[2];
  uint32_t selectors;  // two bits for each texel, row by row
};
static_assert(sizeof(Ctx1Block) == kHalfBlockSize);

// The fractions are cut off, not rounded. 0 and 255 give 0, 255, 85, 170.
std::array<uint8_t, 4> Palette(uint8_t a, uint8_t b) {
  constexpr float kNear = 2.0f / 3;
  constexpr float kFar = 1.0f / 3;
  return {a, b, static_cast<uint8_t>(a * kNear + b * kFar),
          static_cast<uint8_t>(a * kFar + b * kNear)};
}

}  // namespace

void ConvertCtx1BlockToR8G8(xenos::Endian endian, void* destination, const void* block,
                            size_t destination_pitch) {
  Ctx1Block swapped;
  // Swapped as a whole first, since the fields only have their places after the swap.
  CopyWithEndianSwap(endian, &swapped, block, sizeof(swapped));
  const auto reds = Palette(swapped.endpoints[0].red, swapped.endpoints[1].red);
  const auto greens = Palette(swapped.endpoints[0].green, swapped.endpoints[1].green);
  for (uint32_t y = 0; y < kBlockSide; ++y) {
    uint8_t* texel = static_cast<uint8_t*>(destination) + y * destination_pitch;
    // The selectors are used up from the lowest bits: 16 texels of two bits empty all 32.
    for (uint32_t x = 0; x < kBlockSide; ++x, swapped.selectors >>= 2) {
      *texel++ = reds[swapped.selectors & 3];
      *texel++ = greens[swapped.selectors & 3];
    }
  }
}

void ConvertDxt3aBlockToDxt3(xenos::Endian endian, void* destination, const void* block) {
  CopyWithEndianSwap(endian, destination, block, kHalfBlockSize);
  // A DXT3 block has its alpha first and its colour second; zeros there make the colour black.
  std::memset(static_cast<uint8_t*>(destination) + kHalfBlockSize, 0, kHalfBlockSize);
}

void UntileCopy(void* destination, const void* source, const UntileCopyInfo& info) {
  const size_t input_size = info.input_traits->bytes_per_block();
  const size_t output_size = info.output_traits->bytes_per_block();
  const uint32_t input_size_log2 = FloorLog2(input_size);
  for (uint32_t y = 0; y < info.height; ++y) {
    uint8_t* const row = static_cast<uint8_t*>(destination) + y * output_size * info.output_pitch;
    for (uint32_t x = 0; x < info.width; ++x) {
      // The offset is for blocks rounded down to a power of two, so it is turned into a block
      // number and scaled by the real size: with 12 bytes, offset 80 is block 10, at byte 120.
      const uint32_t offset =
          TiledOffset2D(info.offset_x + x, info.offset_y + y, info.input_pitch, input_size_log2);
      info.copy_block(
          row + x * output_size,
          static_cast<const uint8_t*>(source) + (offset >> input_size_log2) * input_size,
          output_size);
    }
  }
}

}  // namespace zub::graphics::texture_layout
