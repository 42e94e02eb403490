// What the steps of the output merger in the pixel shader share.
#pragma once

#include <cstdint>

namespace zub::graphics::rov {

constexpr uint32_t kSampleCount = 4;

// The colour and the alpha are blended and clamped apart.
constexpr uint32_t kColorMask = 0b0111;
constexpr uint32_t kAlphaMask = 0b1000;

// The bits of the coverage word, x of the ROV's state temporary. A kill clears them all.

// The sample, in the guest's order, is covered and has passed every test so far.
constexpr uint32_t Covered(uint32_t sample) { return 1u << sample; }
// Its new depth and stencil wait to be stored until the pixel has survived the shader.
constexpr uint32_t Deferred(uint32_t sample) { return 0x10u << sample; }
constexpr uint32_t ColorWritten(uint32_t target) { return 0x100u << target; }

constexpr uint32_t kAnyCovered = 0x0F;
constexpr uint32_t kAnyCoveredOrDeferred = 0xFF;

}  // namespace zub::graphics::rov
