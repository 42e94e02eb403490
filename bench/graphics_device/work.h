// What each of the three is given to do.
#pragma once

#include <cstring>
#include <vector>

#include "shaders/small_quad_vs.h"
#include "shaders/textured_ps.h"
#include "test_device.h"

namespace bench {

using namespace test_device;

inline constexpr UINT kWidth = 1280;
inline constexpr UINT kHeight = 720;
inline constexpr UINT kDraws = 2000;
inline constexpr UINT kTextures = 16;
inline constexpr UINT kTextureSize = 64;
inline constexpr UINT kConstantsSize = 256;
inline constexpr UINT64 kCopySize = 1 << 20;
inline constexpr UINT kCopies = 16;

// Small quads all over the target.
inline std::vector<uint8_t> MakePlaces() {
  std::vector<uint8_t> bytes(kDraws * kConstantsSize);
  for (UINT i = 0; i < kDraws; ++i) {
    const float place[] = {-1 + i % 50 * 0.04f, 1 - i / 50 * 0.05f, 0.02f, -0.03f};
    std::memcpy(&bytes[i * kConstantsSize], place, sizeof place);
  }
  return bytes;
}

// The full-screen pass: one quad, and what its operations compute with.
inline std::vector<uint8_t> MakeOperands() {
  const float values[] = {-1,   1,    2,   -2,  .7f, .6f, .5f, .4f, .01f, .02f,
                          .03f, .04f, .9f, .8f, .9f, .8f, 3,   4,   5,    6};
  std::vector<uint8_t> bytes(2 * kConstantsSize);
  std::memcpy(bytes.data(), values, 16);
  std::memcpy(&bytes[kConstantsSize], values + 4, 64);
  return bytes;
}

}  // namespace bench
