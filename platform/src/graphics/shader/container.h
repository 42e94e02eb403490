// The container that a compiled shader comes in: a checksum, and chunks with its token stream and
// signatures.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "shader/translator.h"

namespace platform::shader {

constexpr uint32_t FourCc(const char (&name)[5]) {
  return static_cast<uint8_t>(name[0]) | static_cast<uint8_t>(name[1]) << 8 |
         static_cast<uint8_t>(name[2]) << 16 | static_cast<uint32_t>(name[3]) << 24;
}

struct Container {
  std::span<const uint8_t> code;  // version, length, instructions
  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
};

// Fills `container` from any bytes. Says what is wrong with them, or nothing.
std::string ReadContainer(std::span<const uint8_t> bytes, Container& container);

}  // namespace platform::shader
