// The display's gamma: a table for pictures of 8 bits a channel, and a curve of straight pieces for
// those of 10.
#pragma once

#include <array>
#include <cstdint>

namespace zub::graphics {

struct GammaTableEntry {
  uint32_t blue : 10;
  uint32_t green : 10;
  uint32_t red : 10;
  uint32_t unused_30 : 2;
};

// Each value has ten bits, at the top.
struct GammaPwlPiece {
  uint16_t base;
  uint16_t delta;
};

struct GammaRamps {
  // Ramps that change nothing.
  static GammaRamps Linear();

  std::array<GammaTableEntry, 256> table;
  std::array<std::array<GammaPwlPiece, 3>, 128> pwl;  // red, green, blue
};
static_assert(sizeof(GammaRamps) == 1024 + 1536);

}  // namespace zub::graphics
