// Builds the title data of an executable.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "zub/core/endian.h"

namespace zub::test {

template <class T>
void AppendBig(std::string& bytes, std::type_identity_t<T> value) {
  bytes.append(sizeof(T), 0);
  StoreBig<T>(&bytes[bytes.size() - sizeof(T)], value);
}

// What a table's data begins with.
inline std::string TableHead(uint16_t count) {
  std::string bytes(12, 'x');
  AppendBig<uint16_t>(bytes, count);
  return bytes;
}

inline std::string TextTable(std::initializer_list<std::pair<uint16_t, std::string_view>> texts) {
  std::string bytes = TableHead(static_cast<uint16_t>(texts.size()));
  for (const auto& [id, text] : texts) {
    AppendBig<uint16_t>(bytes, id);
    AppendBig<uint16_t>(bytes, static_cast<uint16_t>(text.size()));
    bytes += text;
  }
  return bytes;
}

// Title data with these entries, by section and id. Its tables have room for two more entries, and
// for one free range.
inline std::string TitleData(const std::map<std::pair<uint16_t, uint64_t>, std::string>& entries) {
  const auto count = static_cast<uint32_t>(entries.size());
  std::string bytes = "XDBF";
  for (const uint32_t word : {0x10000u, count + 2, count, 1u, 1u}) AppendBig<uint32_t>(bytes, word);
  std::string data;
  for (const auto& [key, value] : entries) {
    AppendBig<uint16_t>(bytes, key.first);
    AppendBig<uint64_t>(bytes, key.second);
    AppendBig<uint32_t>(bytes, static_cast<uint32_t>(data.size()));
    AppendBig<uint32_t>(bytes, static_cast<uint32_t>(value.size()));
    data += value;
  }
  return bytes + std::string(2 * 18 + 8, 0) + data;
}

}  // namespace zub::test
