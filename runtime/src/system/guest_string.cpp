/*
 * Copies strings and object names out of guest memory. Unreadable addresses give an empty string,
 * which callers cannot tell from a name that is really empty.
 */
#include "zub/system/guest_string.h"

namespace zub::system {
namespace {

template <class T>
const T* RecordAt(memory::Memory& memory, uint32_t address) {
  if (memory.AccessOfRange(address, sizeof(T)) == memory::PageAccess::kNone) return nullptr;
  return memory.TranslateVirtual<T>(address);
}

}  // namespace

std::string ReadAnsiString(memory::Memory& memory, const ANSI_STRING* string) {
  if (!string) return {};
  // Address and length are read once, so the range that is checked is the one copied. The length
  // decides, and no terminating zero is needed.
  const uint32_t text = string->buffer;
  const uint16_t length = string->length;
  if (memory.AccessOfRange(text, length) == memory::PageAccess::kNone) return {};
  return {memory.TranslateVirtual<char>(text), length};
}

std::string ReadObjectName(memory::Memory& memory, uint32_t attributes_address) {
  const auto* attributes = RecordAt<OBJECT_ATTRIBUTES>(memory, attributes_address);
  return attributes ? ReadAnsiString(memory, RecordAt<ANSI_STRING>(memory, attributes->name))
                    : std::string();
}

}  // namespace zub::system
