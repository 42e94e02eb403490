#include "xboxkrnl/ansi_string.h"

#include "zub/core/text.h"

namespace zub::kernel::xboxkrnl {

std::string ReadTrimmedAnsiString(memory::Memory* memory, const ANSI_STRING* string) {
  if (!string || !string->length) return {};
  const uint32_t first = string->buffer;
  const uint32_t last = first + string->length - 1;
  memory::BaseHeap* heap = last >= first ? memory->HeapForAddress(first) : nullptr;
  if (!heap || heap != memory->HeapForAddress(last) ||
      heap->QueryRangeAccess(first, last) == memory::PageAccess::kNone) {
    return {};
  }
  return TrimCopy({memory->TranslateVirtual<char>(first), string->length}, " \t\r\n");
}

std::string ReadObjectName(memory::Memory* memory, const OBJECT_ATTRIBUTES* attributes) {
  if (!attributes || !attributes->name) return {};
  return ReadTrimmedAnsiString(memory, memory->TranslateVirtual<ANSI_STRING>(attributes->name));
}

}  // namespace zub::kernel::xboxkrnl
