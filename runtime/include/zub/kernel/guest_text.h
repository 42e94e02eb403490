// Text that guests hand over. It need not be well-formed: what is no character becomes U+FFFD.
#pragma once

#include <cstddef>
#include <string>

#include "zub/core/endian.h"

namespace zub::kernel {

// `length` counts 16-bit units.
std::string ReadWideText(const be_u16* text, size_t length);

}  // namespace zub::kernel
