/*
 * Reorders the bytes of 32-bit texels in place, four at a time where it can, after unpacking a
 * fetch's swizzle into one selector for each byte.
 */
#include "d3d9/resources/textures/texel_swizzle.h"

#include <immintrin.h>

namespace qx4::d3d9 {

TexelSwizzle UnpackFetchSwizzle(uint32_t swizzle) {
  const auto [x, y, z, w] = SelectorsOf(swizzle);
  // The identity swizzle 0x688 has x=0, y=1, z=2, w=3 and gives {2, 1, 0, 3}, which swaps red and
  // blue, so it is not host order.
  return {{z, y, x, w}, z == 0 && y == 1 && x == 2 && w == 3};
}

void ApplyTexelSwizzle(uint8_t* row, size_t texel_count, const TexelSwizzle& swizzle) {
  if (swizzle.is_host_order) return;
  constexpr uint32_t kTakesZero = 0x80;  // as the shuffle instruction has it
  uint32_t sources = 0;
  uint32_t ones = 0;
  for (uint32_t byte = 0; byte < 4; ++byte) {
    const uint32_t selector = swizzle.selectors[byte];
    sources |= (selector < kFirstConstantSelector ? selector : kTakesZero) << 8 * byte;
    ones |= (selector == kSelectorOfOne ? 0xFFu : 0) << 8 * byte;
  }
  const __m128i first_bytes = _mm_setr_epi32(0, 0x04040404, 0x08080808, 0x0C0C0C0C);
  // OR can add each texel's offset because selectors stay below 4; kTakesZero keeps its top bit.
  const __m128i shuffle = _mm_or_si128(_mm_set1_epi32(sources), first_bytes);
  const auto apply = [&](__m128i texels) {
    return _mm_or_si128(_mm_shuffle_epi8(texels, shuffle), _mm_set1_epi32(ones));
  };

  for (; texel_count >= 4; texel_count -= 4, row += 16) {
    auto* const four = reinterpret_cast<__m128i*>(row);
    _mm_storeu_si128(four, apply(_mm_loadu_si128(four)));
  }
  for (; texel_count; --texel_count, row += 4) _mm_storeu_si32(row, apply(_mm_loadu_si32(row)));
}

}  // namespace qx4::d3d9
