// The number formats that only the console's render targets have.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>

#include "zub/graphics/xenos.h"

namespace zub::graphics::xenos {

// Gamma as a curve of four straight pieces, between 8-bit codes and 10-bit linear ones. Both sides
// are scaled to 0 to 1.
float DecodePwlGamma(float gamma);
float EncodePwlGamma(float linear);

// Colour without a sign, 7 bits of mantissa and 3 of exponent: 0 to 31.875. Higher bits are
// ignored.
float Decode7e3(uint32_t word);

// Depth without a sign, 20 bits of mantissa and 4 of exponent: 0 to just below 2. Rounding is to
// the nearest, ties to even.
uint32_t Encode20e4(float value, bool round);
float Decode20e4(uint32_t word);

const char* ColorTargetFormatToString(ColorTargetFormat format);
const char* DepthRenderTargetFormatToString(DepthRenderTargetFormat format);

}  // namespace zub::graphics::xenos
