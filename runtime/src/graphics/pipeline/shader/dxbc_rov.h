// What the steps of the output merger in the pixel shader share.
#pragma once

#include <cstdint>

#include "zub/graphics/pipeline/shader/system_constants.h"

namespace zub::graphics::rov {

constexpr uint32_t kSampleCount = 4;

// The colour and the alpha of a target are blended and clamped apart.
struct Half {
  uint32_t mask;            // of the components
  uint32_t control_shift;   // to its fields in the guest's blend control word
  uint32_t is_fixed_point;  // its flag among the format's
};
constexpr Half kColor = {0b0111, 0, kEdramFormatFlagFixedPointColor};
constexpr Half kAlpha = {0b1000, 16, kEdramFormatFlagFixedPointAlpha};

// The bits of the coverage word, x of the ROV's state temporary. A kill clears them all.

// The sample, in the guest's order, is covered and has passed every test so far.
constexpr uint32_t Covered(uint32_t sample) { return 1u << sample; }
// Its new depth and stencil wait to be stored until the pixel has survived the shader.
constexpr uint32_t Deferred(uint32_t sample) { return 0x10u << sample; }
constexpr uint32_t ColorWritten(uint32_t target) { return 0x100u << target; }

constexpr uint32_t kAnyCovered = 0x0F;
constexpr uint32_t kAnyCoveredOrDeferred = 0xFF;

}  // namespace zub::graphics::rov
