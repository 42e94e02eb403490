/*
 * Reads the guest's ANSI strings and object names into host strings, trimming spaces, tabs and
 * line ends that a title may leave around them.
 */
#include "xboxkrnl/ansi_string.h"

#include "zub/core/text.h"

namespace zub::kernel::xboxkrnl {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

}  // namespace

std::string ReadTrimmedAnsiString(memory::Memory* memory, const ANSI_STRING* string) {
  return TrimCopy(system::ReadAnsiString(*memory, string), kBlanks);
}

std::string ReadPath(memory::Memory* memory, uint32_t attributes_address) {
  return TrimCopy(system::ReadObjectName(*memory, attributes_address), kBlanks);
}

}  // namespace zub::kernel::xboxkrnl
