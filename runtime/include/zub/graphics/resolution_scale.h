// How many of the host's pixels stand for one of the guest's.
#pragma once

#include <cstdint>

namespace zub::graphics {

struct ResolutionScale {
  bool is_scaled() const { return x > 1 || y > 1; }
  uint32_t area() const { return x * y; }

  uint32_t x = 1;
  uint32_t y = 1;
};

}  // namespace zub::graphics
