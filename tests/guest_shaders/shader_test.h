// What the tests of guest shaders share.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <limits>
#include <random>

#include "device_draw.h"
#include "microcode_assembler/microcode_assembler.h"

namespace guest_shaders {

using platform::shader::OperandType;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

inline auto Near(const Float4& expected, float tolerance = 1e-5f) {
  return testing::Pointwise(testing::FloatNear(tolerance), expected);
}

// The same numbers each time, unless --gtest_shuffle asks for others.
inline std::mt19937 MakeRandom() {
  return std::mt19937(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed()
                                              : 0);
}

// The four pixels from (x, y) on, at depth 0, facing the front and with one sample covered.
inline std::array<Lane, 4> MakeQuad(const GuestShader& shader, uint32_t x = 0, uint32_t y = 0) {
  const auto& inputs = shader.container().inputs;
  const uint32_t position =
      std::ranges::find(inputs, "SV_Position", &platform::shader::SignatureElement::semantic)
          ->register_index;
  std::array<Lane, 4> quad;
  for (uint32_t i = 0; i < 4; ++i) {
    quad[i].inputs[0][position] = Words({x + i % 2 + 0.5f, y + i / 2 + 0.5f, 0, 1});
    quad[i].inputs[0][position + 1][0] = UINT32_MAX;
    quad[i].specials[OperandType::kInputCoverage][0] = 1;
  }
  return quad;
}

class DeviceTest : public testing::Test {
 protected:
  // The software driver compiles three times as fast without optimising.
  static void SetUpTestSuite() { setenv("GALLIVM_PERF", "nopt", 1); }

  test_device::TestDevice gpu_;
  DrawState state_;
};

}  // namespace guest_shaders
