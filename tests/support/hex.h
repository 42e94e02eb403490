// Bytes as hexadecimal text, for published vectors and readable differences.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zub::test {

// Reads two digits at a time, so "0aff1" gives 0x0a and 0xff and the odd last digit is dropped.
// std::stoul throws on a pair that starts with no digit.
inline std::vector<uint8_t> FromHex(std::string_view text) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i + 1 < text.size(); i += 2) {
    bytes.push_back(std::stoul(std::string(text.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

template <class Bytes>
std::string ToHex(const Bytes& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) {
    // High half first: 0x3f adds "3", then "f".
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

}  // namespace zub::test
