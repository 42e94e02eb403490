#include "zub/kernel/guest_text.h"

#include <utf8.h>

#include <iterator>

namespace zub::kernel {

std::string ReadWideText(const be_u16* text, size_t length) {
  constexpr char32_t kReplacement = 0xFFFD;
  std::string result;
  for (size_t i = 0; i < length; ++i) {
    char32_t character = text[i];
    if ((character & 0xFC00) == 0xD800 && i + 1 < length && (text[i + 1] & 0xFC00) == 0xDC00) {
      character = 0x10000 + ((character & 0x3FF) << 10 | (text[++i] & 0x3FF));
    } else if ((character & 0xF800) == 0xD800) {
      character = kReplacement;
    }
    utf8::append(character, std::back_inserter(result));
  }
  return result;
}

}  // namespace zub::kernel
