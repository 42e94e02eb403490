/*
 * Checks the conversion of a float to signed fixed point with 8 fraction bits: 0.005859375 * 256
 * is 1.5 and becomes 2, 0.001953125 * 256 is 0.5 and becomes 0.
 */
#include "zub/core/bits.h"

#include <gtest/gtest.h>

namespace {

TEST(Bits, FixedPointRoundsToNearestEvenAndClamps) {
  const struct {
    float value;
    int32_t fixed;
  } cases[] = {
      {0.0f, 0},
      {0.0009f, 0},
      {0.001953125f, 0},
      {0.005859375f, 2},
      {1.5f, 384},
      {-1.5f, -384},
      {100000.0f, 0x7FFFFF},
      {-40000.0f, -0x800000},
      {32767.5f, 0x7FFF80},
      {-0.005859375f, -2},
      {__builtin_nanf(""), 0},
  };
  for (const auto& c : cases) EXPECT_EQ(zub::FloatToFixed16p8(c.value), c.fixed) << c.value;
}

}  // namespace
