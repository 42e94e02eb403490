// Paths and other texts of the guest, without the blanks around them.
#pragma once

#include <utf8.h>

#include <string>
#include <string_view>

#include "zub/system/guest_string.h"

namespace zub::kernel::xboxkrnl {

std::string ReadTrimmedAnsiString(memory::Memory* memory, const ANSI_STRING* string);

// What the OBJECT_ATTRIBUTES at an address names, when that is a file or a link.
std::string ReadPath(memory::Memory* memory, uint32_t attributes_address);

// The text functions throw on malformed text, which must not pass an export's boundary.
inline bool IsValidText(std::string_view text) {
  return ::utf8::is_valid(text.begin(), text.end());
}

}  // namespace zub::kernel::xboxkrnl
