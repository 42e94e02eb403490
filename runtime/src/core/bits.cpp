#include "zub/core/bits.h"

#include <cmath>

namespace zub {

int32_t FloatToFixed16p8(float value) {
  if (!(std::fabs(value) >= 0x1p-9f)) return 0;
  if (value >= 32767.99609375f) return 0x7FFFFF;
  if (value <= -32768.0f) return -0x800000;

  const uint32_t word = std::bit_cast<uint32_t>(value);
  int32_t significand = (word & 0x7FFFFF) | 0x800000;
  if (word >> 31) significand = -significand;
  const int32_t shift = 142 - static_cast<int32_t>((word >> 23) & 0xFF);
  return (significand + (1 << (shift - 1)) - 1 + ((significand >> shift) & 1)) >> shift;
}

}  // namespace zub
