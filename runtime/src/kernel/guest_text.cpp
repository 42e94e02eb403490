/*
 * Converts text between the big-endian UTF-16 units of guest memory and the host's UTF-8 and
 * UTF-16 strings. Where no length is given, reading stops at the first zero, and a null pointer
 * counts as empty text.
 */
#include "zub/kernel/guest_text.h"

#include <utf8.h>

#include <algorithm>
#include <iterator>

#include "zub/core/text.h"

namespace zub::kernel {
namespace {

size_t LengthOf(const be_u16* text) {
  size_t length = 0;
  while (text && text[length]) ++length;
  return length;
}

}  // namespace

std::string ReadWideText(const be_u16* text, size_t length) {
  constexpr char32_t kReplacement = 0xFFFD;
  std::string result;
  for (size_t i = 0; i < length; ++i) {
    char32_t character = text[i];
    // A surrogate pair makes one character: D83D DE00 gives 10000 + (3D << 10 | 200) = 1F600. A
    // half without its partner becomes the replacement character.
    if ((character & 0xFC00) == 0xD800 && i + 1 < length && (text[i + 1] & 0xFC00) == 0xDC00) {
      character = 0x10000 + ((character & 0x3FF) << 10 | (text[++i] & 0x3FF));
    } else if ((character & 0xF800) == 0xD800) {
      character = kReplacement;
    }
    ::utf8::append(character, std::back_inserter(result));
  }
  return result;
}

std::string ReadWideText(const be_u16* text) { return ReadWideText(text, LengthOf(text)); }

std::u16string ReadWideUnits(const be_u16* text) { return {text, text + LengthOf(text)}; }

std::u16string ToWideUnits(std::string_view text) {
  std::string whole;
  ::utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(whole));
  return Utf8ToUtf16(whole);
}

// A buffer of 4 takes at most 3 units and the zero; longer text is cut.
void WriteWideText(std::span<be_u16> buffer, std::u16string_view text) {
  if (buffer.empty()) return;
  *std::ranges::copy(text.substr(0, buffer.size() - 1), buffer.begin()).out = 0;
}

}  // namespace zub::kernel
