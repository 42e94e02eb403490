// A generated container as the device and the tests' executor take it.
#pragma once

#include <gtest/gtest.h>

#include "shader/container.h"
#include "shader/program.h"

namespace zub::graphics::d3d12 {

inline std::span<const uint8_t> BytesOf(const std::vector<uint32_t>& container) {
  return {reinterpret_cast<const uint8_t*>(container.data()), container.size() * sizeof(uint32_t)};
}

inline platform::shader::Program ProgramOf(const std::vector<uint32_t>& container) {
  platform::shader::Container chunks;
  platform::shader::Program program;
  EXPECT_EQ(ReadContainer(BytesOf(container), chunks), "");
  EXPECT_EQ(ReadProgram(chunks.code, program), "");
  return program;
}

}  // namespace zub::graphics::d3d12
