// Whole files of the host. Both throw when they fail.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <stdexcept>
#include <vector>

namespace sample::writer {

using Bytes = std::vector<uint8_t>;

inline Bytes ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error(path.string() + " cannot be read");
  // Stream-buffer iterators take every byte as it is, where stream iterators would skip
  // whitespace. An empty file gives no bytes.
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteFile(const std::filesystem::path& path, std::span<const uint8_t> bytes) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  // Flushing brings out a late failure that the destructor would swallow. A failed open or write
  // ends here too, as the stream stays failed.
  if (!file.flush()) throw std::runtime_error(path.string() + " cannot be written");
}

}  // namespace sample::writer
