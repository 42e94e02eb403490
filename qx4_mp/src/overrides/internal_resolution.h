// The size that the game renders at, in place of the one that it would take from the video mode.
#pragma once

#include <cstdint>

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(qx4_internal_resolution_patch);

namespace qx4 {

struct Size {
  uint32_t width;
  uint32_t height;

  bool operator==(const Size&) const = default;
};

// The size of the game's own picture.
inline constexpr Size kNativeSize = {1280, 720};

// The size of the picture, and the one that the game is told. They differ for whole multiples of
// the game's own picture: the game draws its own, and the GPU scales the draws.
struct InternalResolution {
  Size output;
  Size guest;
};

InternalResolution ChosenResolution();

}  // namespace qx4
