// Texts in a container end with a NUL and are padded to whole words with 0xAB.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

namespace zub::graphics::dxbc {

constexpr uint32_t TextWords(std::string_view text) {
  return static_cast<uint32_t>(text.size() / sizeof(uint32_t) + 1);
}

inline void AppendText(std::vector<uint32_t>& words, std::string_view text) {
  const size_t start = words.size();
  words.resize(start + TextWords(text), 0xABABABAB);
  *std::ranges::copy(text, reinterpret_cast<char*>(&words[start])).out = '\0';
}

}  // namespace zub::graphics::dxbc
