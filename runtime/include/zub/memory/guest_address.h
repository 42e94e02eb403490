// Where guest addresses lie on the host: behind the membase, one after the other. Only the view
// from 0xE0000000 up lies one guest page higher, as it does in the console's physical memory.
#pragma once

#include <cstdint>

namespace zub {

inline constexpr uint32_t kPhysicalSize = 0x20000000;

inline constexpr uint32_t kTopViewBase = 0xE0000000;
inline constexpr uint32_t kTopViewShift = 0x1000;

// The compiler is told that the shifted view is never used, for a branch that the processor
// foresees: of a conditional move, every access would have to wait for the result.
inline uint8_t* HostAddress(uint8_t* membase, uint32_t guest_address) {
  if (__builtin_expect_with_probability(guest_address >= kTopViewBase, false, 1.0)) {
    membase += kTopViewShift;
  }
  return membase + guest_address;
}

}  // namespace zub
