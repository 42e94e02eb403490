// A shader that went through both ways: translated for the device, decoded for the executor.
#pragma once

#include <string_view>

#include "shader/program.h"
#include "shader/translator.h"

struct Translated {
  std::vector<uint8_t> container;
  platform::shader::Shader shader;
  platform::shader::Program program;
};

// Assembles, translates and validates; fails the test where that does not work.
Translated TranslateText(std::string_view profile, std::string_view text);
