// How pixel shaders that write the EDRAM buffer clamp a colour, and which bits they leave alone.

#include <limits>

#include "zub/core/bits.h"
#include "zub/graphics/pipeline/render_target/cache.h"

namespace zub::graphics {
namespace {

using xenos::ColorTargetFormat;

// Channels are listed from the lowest bits up, and the first zero width ends the list. The limits
// are the lower one for RGB, the lower one for alpha, then the upper ones in the same order.
struct Packing {
  std::array<uint32_t, 4> channel_bits;
  std::array<float, 4> clamp;
};

constexpr std::array<float, 4> Between(float low, float high) { return {low, low, high, high}; }

Packing PackingOf(ColorTargetFormat format) {
  // No number compares above or below NaN, so it can stand for a missing limit.
  constexpr float kNoLimit = std::numeric_limits<float>::quiet_NaN();
  switch (format) {
    case ColorTargetFormat::k_8_8_8_8:
    case ColorTargetFormat::k_8_8_8_8_GAMMA:
      return {{8, 8, 8, 8}, Between(0, 1)};
    case ColorTargetFormat::k_2_10_10_10:
    case ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10:
      return {{10, 10, 10, 2}, Between(0, 1)};
    case ColorTargetFormat::k_2_10_10_10_FLOAT:
    case ColorTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return {{10, 10, 10, 2}, {0, 0, 31.875f, 1}};
    case ColorTargetFormat::k_16_16:
      return {{16, 16}, Between(-32, 32)};
    case ColorTargetFormat::k_16_16_16_16:
      return {{16, 16, 16, 16}, Between(-32, 32)};
    case ColorTargetFormat::k_16_16_FLOAT:
      return {{16, 16}, Between(-65504, 65504)};
    case ColorTargetFormat::k_16_16_16_16_FLOAT:
      return {{16, 16, 16, 16}, Between(-65504, 65504)};
    case ColorTargetFormat::k_32_FLOAT:
      return {{32}, Between(kNoLimit, kNoLimit)};
    case ColorTargetFormat::k_32_32_FLOAT:
      return {{32, 32}, Between(kNoLimit, kNoLimit)};
  }
  // A value outside the enumeration has no channels, so ComputeInterlockColorPackInfo reports its
  // target as one to skip.
  return {};
}

}  // namespace

// Builds the mask of bits to leave alone from the channels that are not written. For k_8_8_8_8
// with a write mask of 0b0111, only alpha is kept, which gives 0xFF000000 in the low half and 0 in
// the high one. Mask bits for channels that the format lacks do not count as writes.
RovColorPackInfo RenderTargetCache::ComputeInterlockColorPackInfo(ColorTargetFormat format,
                                                                  uint32_t write_mask) {
  const Packing packing = PackingOf(format);
  uint64_t kept = 0;
  bool writes = false;
  for (uint32_t channel = 0, shift = 0; channel < 4 && packing.channel_bits[channel]; ++channel) {
    const uint32_t bits = packing.channel_bits[channel];
    if (write_mask >> channel & 1) {
      writes = true;
    } else {
      // The one must be 64 bits wide: a channel can have 32 bits, and the second half of a 64-bit
      // pixel is shifted by 32 or more.
      kept |= ((uint64_t{1} << bits) - 1) << shift;
    }
    shift += bits;
  }
  // All ones tell the shader that it can skip the target.
  if (!writes) kept = UINT64_MAX;
  return {packing.clamp, {LowHalf(kept), HighHalf(kept)}};
}

}  // namespace zub::graphics
