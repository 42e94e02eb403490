// Images that change while the game runs. The GPU moves their pixels into place itself, between the
// draws that show the old ones and those that show the new. The functions are in
// guest/functions.inc.
#pragma once

#include <cstdint>

namespace sample {

// The size of an image of 8888, row by row. The default pixels have this size too.
inline constexpr uint32_t kImageWidth = 64;
inline constexpr uint32_t kImageHeight = 32;
inline constexpr uint32_t kImageSize = kImageWidth * kImageHeight * 4;

}  // namespace sample
