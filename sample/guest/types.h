// What guest records are made of: big-endian numbers, and texts of a fixed size.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/core/endian.h"

namespace sample {

using zub::be_f32, zub::be_f64, zub::be_s16, zub::be_s32, zub::be_u16, zub::be_u32, zub::be_u64;
using zub::endian_store;

constexpr uint32_t AlignUp(uint32_t value, uint32_t step) {
  return (value + step - 1) / step * step;
}

// As much of the text as fits, always with its terminator.
template <class Letter, size_t size>
constexpr void CopyText(Letter (&to)[size], const char* from) {
  size_t length = 0;
  for (; length < size - 1 && from[length]; ++length) to[length] = from[length];
  to[length] = 0;
}

}  // namespace sample
