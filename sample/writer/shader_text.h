// The shaders of sample/shaders.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "guest/math.h"

namespace sample::writer {

struct ShaderText {
  // Throws if it cannot be read or assembled.
  static ShaderText Assemble(const std::filesystem::path& path);

  std::vector<uint32_t> words;
  // The one constant that it may bring, in a comment: "def c255 = 0, 1, 0.5, 2".
  static constexpr uint32_t kLiteralConstant = 255;
  std::optional<Vec4> literal;
};

}  // namespace sample::writer
