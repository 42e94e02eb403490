// Variables of the kernel library that tell the title about its own executable.
//
// The library places them in guest memory. The kernel state writes them when it is told which
// module the executable is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zub::system {

struct TitleVariable {
  uint16_t ordinal;
  uint32_t size;
};

inline constexpr TitleVariable kExecutableModuleHandle = {403, 4};
inline constexpr TitleVariable kLoadedCommandLine = {430, 1024};
inline constexpr TitleVariable kLoadedImageName = {431, 256};

// What the title would see on the console, whatever its file is called. The path is empty as long
// as there is no executable.
std::string TitleCommandLine(std::string_view executable_path);

}  // namespace zub::system
