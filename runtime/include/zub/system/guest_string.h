// Counted strings of the guest. They are input: their length and address can be anything.
#pragma once

#include <string>

#include "zub/guest/guest_records.h"
#include "zub/memory/memory.h"

namespace zub::system {

// Empty for null, and when the text does not lie in memory that can be read.
std::string ReadAnsiString(memory::Memory& memory, const ANSI_STRING* string);

// The name in the OBJECT_ATTRIBUTES at an address. Empty when there is none.
std::string ReadObjectName(memory::Memory& memory, uint32_t attributes_address);

}  // namespace zub::system
