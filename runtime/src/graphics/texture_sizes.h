// The roundings that texture sizes go through.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "zub/core/bits.h"

namespace zub::graphics::texture_layout {

inline constexpr uint32_t kCubeFaces = 6;

// A level belongs to the packed tail when its shorter side is no longer.
inline constexpr uint32_t kLargestTailSideLog2 = 4;
inline constexpr uint32_t kLargestTailSide = 1 << kLargestTailSideLog2;

// Both are 0 for 0.
constexpr uint32_t FloorLog2(uint32_t value) { return std::bit_width(value | 1) - 1; }
constexpr uint32_t CeilLog2(uint32_t value) { return value ? std::bit_width(value - 1) : 0; }

// Rounds up to whole units, one at least.
constexpr uint32_t AlignUp(uint32_t value, uint32_t unit) {
  return std::max(DivideRoundingUp(value, unit), 1u) * unit;
}

constexpr uint32_t MipSide(uint32_t side, uint32_t level) { return std::max(side >> level, 1u); }

}  // namespace zub::graphics::texture_layout
