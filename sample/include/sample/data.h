// The sample image's data: where it lies, and what it holds when the program starts.
#pragma once

#include <cstdint>

namespace sample {

// Addresses of switch targets, by operation.
inline constexpr uint32_t kOperationTable = 0x82010000;

// Virtual tables: area, scale.
inline constexpr uint32_t kCircleTable = 0x82010020;
inline constexpr uint32_t kSquareTable = 0x82010028;
// A circle's second base class: scale alone, through a thunk.
inline constexpr uint32_t kScalableCircleTable = 0x82010030;

inline constexpr uint32_t kPi = 0x82010038;  // double

// Writes the data into a copy of the image, which begins at `image`.
void WriteImageData(uint8_t* image);

}  // namespace sample
