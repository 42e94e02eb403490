// The guest addresses that the stacks of threads and fibers are taken from.
#pragma once

#include <cstdint>

namespace zub::memory {

inline constexpr uint32_t kStackAreaBegin = 0x70000000;
inline constexpr uint32_t kStackAreaEnd = 0x7F000000;

}  // namespace zub::memory
