// Text that guests hand over. It need not be well-formed: what is no character becomes U+FFFD.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "zub/core/endian.h"

namespace zub::kernel {

// `length` counts 16-bit units.
std::string ReadWideText(const be_u16* text, size_t length);

// These two read up to the terminator. Null is the empty text.
std::string ReadWideText(const be_u16* text);
std::u16string ReadWideUnits(const be_u16* text);

std::u16string ToWideUnits(std::string_view text);

// As much as fits before a terminator. An empty buffer gets nothing.
void WriteWideText(std::span<be_u16> buffer, std::u16string_view text);

}  // namespace zub::kernel
