// Counted strings of the guest. They are input: their length and address can be anything.
#pragma once

#include <utf8.h>

#include <string>
#include <string_view>

#include "zub/system/guest_records.h"
#include "zub/system/memory.h"

namespace zub::kernel::xboxkrnl {

// Empty for null, and when the text does not lie in memory that can be read.
std::string ReadTrimmedAnsiString(memory::Memory* memory, const ANSI_STRING* string);

// The name in an OBJECT_ATTRIBUTES. Empty when there is none.
std::string ReadObjectName(memory::Memory* memory, const OBJECT_ATTRIBUTES* attributes);

// The text functions throw on malformed text, which must not pass an export's boundary.
inline bool IsValidText(std::string_view text) {
  return ::utf8::is_valid(text.begin(), text.end());
}

}  // namespace zub::kernel::xboxkrnl
