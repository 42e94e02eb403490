/*
 * Converts names between the host's UTF-8 and UTF-16 without losing bytes that are not valid
 * UTF-8. WideName turns such a byte into a lone unit from 0xDC80 to 0xDCFF, and HostName turns
 * that unit back into the byte, so a host name that passes through both comes back unchanged.
 */
#include "platform/names.h"

#include <utf8.h>

#include <cstdint>

namespace platform {
namespace {

constexpr char16_t kStrayBytes = 0xDC00;

bool IsStrayByte(char16_t unit) { return unit >= kStrayBytes + 0x80 && unit <= kStrayBytes + 0xFF; }
bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

}  // namespace

std::u16string WideName(std::string_view name) {
  std::u16string wide;
  wide.reserve(name.size());
  for (auto byte = name.begin(); byte != name.end();) {
    const auto invalid = utf8::find_invalid(byte, name.end());
    utf8::utf8to16(byte, invalid, std::back_inserter(wide));
    if (invalid == name.end()) break;
    // An invalid byte is at least 0x80, as ASCII is valid by itself: 0xFF becomes 0xDCFF. Decoding
    // resumes right behind it.
    wide += static_cast<char16_t>(kStrayBytes + static_cast<uint8_t>(*invalid));
    byte = invalid + 1;
  }
  return wide;
}

std::string HostName(std::u16string_view name) {
  std::string host;
  host.reserve(name.size());
  for (size_t i = 0; i < name.size(); ++i) {
    char32_t code_point = name[i];
    if (IsStrayByte(name[i])) {
      host += static_cast<char>(name[i] & 0xFF);
      continue;
    }
    if (IsHighSurrogate(name[i]) && i + 1 < name.size() && IsLowSurrogate(name[i + 1])) {
      // 0xD83D 0xDE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600.
      code_point = 0x10000 + ((name[i] & 0x3FF) << 10) + (name[i + 1] & 0x3FF);
      ++i;
    }
    // Half a pair is no character of any name: what stands for it finds nothing.
    if (code_point >= 0xD800 && code_point <= 0xDFFF) code_point = 0xFFFD;
    utf8::append(code_point, host);
  }
  return host;
}

}  // namespace platform
