// Where guest addresses lie on the host: behind the membase, one after the other. Only the view
// from 0xE0000000 up lies one guest page higher, as it does in the console's physical memory.
#pragma once

#include <cstdint>

namespace zub {

inline constexpr uint32_t kTopViewBase = 0xE0000000;
inline constexpr uint32_t kTopViewShift = 0x1000;

// From the membase on.
constexpr uint64_t HostOffsetOf(uint32_t guest_address) {
  return uint64_t{guest_address} + (guest_address >= kTopViewBase ? kTopViewShift : 0);
}

}  // namespace zub
