// The guest's run-time library: memory, counted strings, image headers and checksums.
//
// Counted strings hold 8-bit text or big-endian 16-bit units; their lengths are in bytes either
// way.

#include <algorithm>
#include <cstring>
#include <string_view>

#include "guest_memory.h"
#include "xboxkrnl/crc32.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/status.h"
#include "zub/core/text.h"
#include "zub/guest/guest_records.h"
#include "zub/image/pe_format.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"
#include "zub/system/user_module.h"

namespace zub::kernel::xboxkrnl {

using GuestAnsiString = ANSI_STRING;
using GuestUnicodeString = ANSI_STRING;

namespace {

using Bytes = MappedPtr<uint8_t>;

// At most `count` bytes, up to the first NUL.
int32_t CompareStrings(const char* left, const char* right, uint32_t count, bool ignore_case) {
  for (; count; --count, ++left, ++right) {
    // Held as unsigned bytes, so that characters above 0x7F sort after ASCII: 0xE9 is greater than
    // 'z', even where char is signed.
    const uint8_t a = ignore_case ? LowerAscii(*left) : *left;
    const uint8_t b = ignore_case ? LowerAscii(*right) : *right;
    // The two modes differ in more than case. Comparing 'A' with 'c' gives -1 exactly, but 97 - 99
    // = -2 when case is ignored. Callers can rely on the sign in both.
    if (a != b) return ignore_case ? a - b : (a < b ? -1 : 1);
    // The bytes are equal here, so a NUL on one side is the end of both strings. Going on would
    // read past them.
    if (!a) break;
  }
  return 0;
}

// Points the record at a buffer without copying any text, so the buffer has to outlive the record.
// Both sizes are in bytes, and only the maximum includes the terminator: "abc" gives 3 and 4 as
// 8-bit text, 6 and 8 as 16-bit units. A null buffer leaves the record all zero, whatever length
// was passed.
void InitString(MappedPtr<ANSI_STRING> destination, uint32_t buffer, size_t length,
                size_t terminator) {
  *destination = {};
  if (!buffer) return;
  destination->length = static_cast<uint16_t>(length);
  destination->maximum_length = static_cast<uint16_t>(length + terminator);
  destination->buffer = buffer;
}

// The buffer must come from the kernel's allocator, as the one that RtlUnicodeStringToAnsiString
// allocates does. A string set up by RtlInitAnsiString points at the caller's own text and does
// not belong here. Clearing the record makes a second call find no buffer and free nothing.
void FreeString(MappedPtr<ANSI_STRING> string) {
  if (string->buffer) GuestMemory().FreeKernelMemory(string->buffer);
  *string = {};
}

// Serves both kinds of string, since the lengths are in bytes. Text that is too long is cut
// without a report: 10 bytes into a maximum of 6 copies 6. No terminator is added, and a null
// source only sets the length to 0.
void CopyString(MappedPtr<ANSI_STRING> destination, MappedPtr<ANSI_STRING> source) {
  uint16_t length = 0;
  if (source) {
    length = std::min<uint16_t>(source->length, destination->maximum_length);
    // The two buffers may overlap in guest memory, which memcpy does not allow.
    std::memmove(GuestMemory().TranslateVirtual(destination->buffer),
                 GuestMemory().TranslateVirtual(source->buffer), length);
  }
  destination->length = length;
}

std::string ReadUnicodeString(MappedPtr<GuestUnicodeString> source) {
  if (!source) return {};
  // The record's length is in bytes, the reader wants units: 6 bytes are 3 units.
  return ReadWideText(GuestMemory().TranslateVirtual<be_u16>(source->buffer), source->length / 2);
}

}  // namespace

uint32_t RtlCompareMemory_entry(Bytes source1, Bytes source2, uint32_t length) {
  uint32_t equal = 0;
  for (uint32_t i = 0; i < length; ++i) equal += source1.get()[i] == source2.get()[i];
  return equal;
}
ZUB_EXPORT(RtlCompareMemory);

// Counts words, not bytes.
uint32_t RtlCompareMemoryUlong_entry(MappedPtr<be_u32> source, uint32_t length, uint32_t pattern) {
  // Only whole, aligned words can be compared; a length of 6 gives 0 even if the first word
  // matches.
  if (source.guest_address() % 4 || length % 4) return 0;
  return std::count(source.get(), source.get() + length / 4, pattern);
}
ZUB_EXPORT(RtlCompareMemoryUlong);

void RtlFillMemoryUlong_entry(MappedPtr<be_u32> destination, uint32_t length, uint32_t pattern) {
  // Each store goes through be_u32, so the pattern lands in guest byte order. Bytes beyond the
  // last whole word are left alone: a length of 10 fills 8.
  std::fill_n(destination.get(), length / 4, pattern);
}
ZUB_EXPORT(RtlFillMemoryUlong);

uint32_t RtlUpperChar_entry(uint8_t character) {
  // Clears the bit that separates the cases in ASCII: 'a' 0x61 becomes 'A' 0x41. Bytes outside a
  // to z, such as 0xE9, pass unchanged.
  return character >= 'a' && character <= 'z' ? character & ~0x20 : character;
}
ZUB_EXPORT(RtlUpperChar);

uint32_t RtlLowerChar_entry(uint8_t character) {
  // The cast back to an unsigned byte prevents sign extension. Otherwise 0xE9 could reach the
  // guest as 0xFFFFFFE9.
  return static_cast<uint8_t>(LowerAscii(static_cast<char>(character)));
}
ZUB_EXPORT(RtlLowerChar);

int32_t RtlCompareString_entry(MappedPtr<char> string1, MappedPtr<char> string2, bool ignore_case) {
  // These are plain C strings without a length, so the count is set out of reach and the NUL ends
  // the loop.
  return CompareStrings(string1.get(), string2.get(), UINT32_MAX, ignore_case);
}
ZUB_EXPORT(RtlCompareString);

int32_t RtlCompareStringN_entry(MappedPtr<char> string1, uint32_t length1, MappedPtr<char> string2,
                                uint32_t length2, bool ignore_case) {
  // The smaller length bounds both sides, so neither string is read beyond its own count.
  return CompareStrings(string1.get(), string2.get(), std::min(length1, length2), ignore_case);
}
ZUB_EXPORT(RtlCompareStringN);

void RtlInitAnsiString_entry(MappedPtr<GuestAnsiString> destination, MappedPtr<char> source) {
  const std::string_view text = source ? source.get() : "(null)";
  ZUB_TRACE(Krnl, "[RtlInitAnsiString] str={}", text);
  InitString(destination, source.guest_address(), text.size(), 1);
}
ZUB_EXPORT(RtlInitAnsiString);

void RtlFreeAnsiString_entry(MappedPtr<GuestAnsiString> string) { FreeString(string); }
ZUB_EXPORT(RtlFreeAnsiString);

void RtlInitUnicodeString_entry(MappedPtr<GuestUnicodeString> destination,
                                MappedPtr<be_u16> source) {
  // Counts units up to the terminator. A null source counts none and gives an empty record.
  size_t units = 0;
  while (source && source.get()[units]) ++units;
  InitString(destination, source.guest_address(), 2 * units, 2);
}
ZUB_EXPORT(RtlInitUnicodeString);

void RtlFreeUnicodeString_entry(MappedPtr<GuestUnicodeString> string) { FreeString(string); }
ZUB_EXPORT(RtlFreeUnicodeString);

void RtlCopyString_entry(MappedPtr<GuestAnsiString> destination,
                         MappedPtr<GuestAnsiString> source) {
  CopyString(destination, source);
}
ZUB_EXPORT(RtlCopyString);

void RtlCopyUnicodeString_entry(MappedPtr<GuestUnicodeString> destination,
                                MappedPtr<GuestUnicodeString> source) {
  CopyString(destination, source);
}
ZUB_EXPORT(RtlCopyUnicodeString);

// Works in two ways. With allocate set, the text goes into new kernel memory that the guest owns
// and returns through RtlFreeAnsiString. Otherwise it goes into the buffer that the destination
// already describes, up to its maximum length.
X_STATUS RtlUnicodeStringToAnsiString_entry(MappedPtr<GuestAnsiString> destination,
                                            MappedPtr<GuestUnicodeString> source, bool allocate) {
  const std::string text = ReadUnicodeString(source);
  const uint32_t size = static_cast<uint32_t>(text.size()) + 1;
  // The size includes the NUL and has to fit the record's 16-bit maximum length: 65534 characters
  // pass, 65535 do not.
  if (size > 0xFFFF) return X_STATUS_INVALID_PARAMETER_2;

  if (allocate) {
    const uint32_t buffer = GuestMemory().AllocKernelMemory(size);
    if (!buffer) return X_STATUS_NO_MEMORY;
    std::memcpy(GuestMemory().TranslateVirtual(buffer), text.c_str(), size);
    InitString(destination, buffer, text.size(), 1);
    return X_STATUS_SUCCESS;
  }

  const uint32_t room = destination->maximum_length;
  // Must come before the writes below, where room - 1 would wrap for an empty buffer.
  if (!room) return X_STATUS_BUFFER_OVERFLOW;
  char* const buffer = GuestMemory().TranslateVirtual<char>(destination->buffer);
  // Ends the text in advance for the case where it is cut. "hello" needs 6 bytes; with room for 4
  // the buffer gets "hel" and this NUL.
  buffer[room - 1] = 0;
  if (size > room) {
    std::memcpy(buffer, text.data(), room - 1);
    return X_STATUS_BUFFER_OVERFLOW;
  }
  std::memcpy(buffer, text.c_str(), size);
  destination->length = static_cast<uint16_t>(text.size());
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(RtlUnicodeStringToAnsiString);

X_STATUS RtlMultiByteToUnicodeN_entry(MappedPtr<be_u16> destination, uint32_t destination_size,
                                      MappedPtr<be_u32> result_size, Bytes source,
                                      uint32_t source_size) {
  // The destination's size is in bytes at two per unit, the source has one byte per character.
  // Room for 10 bytes and 8 characters gives 5 units and a result size of 10. No terminator is
  // added.
  const uint32_t count = std::min(destination_size / 2, source_size);
  // Each byte becomes the unit of the same value, stored big-endian; no code page is involved.
  std::copy_n(source.get(), count, destination.get());
  if (result_size) *result_size = 2 * count;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(RtlMultiByteToUnicodeN);

X_STATUS RtlUnicodeToMultiByteN_entry(Bytes destination, uint32_t destination_size,
                                      MappedPtr<be_u32> result_size, MappedPtr<be_u16> source,
                                      uint32_t source_size) {
  const uint32_t count = std::min(source_size / 2, destination_size);
  // Units below 256 keep their value, so 0x0041 becomes 'A'. Anything above has no single byte
  // here and becomes a question mark, as 0x3042 does.
  std::transform(source.get(), source.get() + count, destination.get(),
                 [](uint16_t unit) { return unit < 256 ? unit : '?'; });
  if (result_size) *result_size = count;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(RtlUnicodeToMultiByteN);

// The image's own headers are little-endian.
uint32_t RtlImageNtHeader_entry(Bytes module) {
  if (!module || module.as<runtime::pe::DosHeader>()->magic != runtime::pe::kDosMagic) return 0;
  // The offset counts from the start of the image, so the sum is a guest address. That address is
  // what the guest gets back, not the host pointer used for the check.
  const uint32_t address = module.guest_address() + module.as<runtime::pe::DosHeader>()->pe_offset;
  const auto* header = GuestMemory().TranslateVirtual<runtime::pe::FileHeader>(address);
  return header->magic == runtime::pe::kPeMagic ? address : 0;
}
ZUB_EXPORT(RtlImageNtHeader);

// A module's record does not say where its header lies here: who looks there finds address 0.
uint32_t RtlImageXexHeaderField_entry(MappedPtr<void> header, uint32_t key) {
  if (!header) {
    const auto executable = system::KernelState::Shared()->ExecutableModule();
    return executable ? executable->LookupGuestHeaderField(key) : 0;
  }
  // Stays 0, and is answered as such, when the look-up writes nothing.
  uint32_t value = 0;
  system::UserModule::LookupGuestHeaderFieldIn(GuestMemory(), header.get(), key, &value);
  return value;
}
ZUB_EXPORT(RtlImageXexHeaderField);

uint32_t RtlComputeCrc32_entry(uint32_t initial, Bytes data, uint32_t length) {
  return ComputeCrc32(initial, data.get(), length);
}
ZUB_EXPORT(RtlComputeCrc32);

void RtlCaptureContext_entry() {
  ZUB_WARN(Krnl, "[STUB] RtlCaptureContext called - not implemented");
}
ZUB_EXPORT(RtlCaptureContext);

void RtlUnwind_entry() { ZUB_WARN(Krnl, "[STUB] RtlUnwind called - not implemented"); }
ZUB_EXPORT(RtlUnwind);

void __C_specific_handler_entry() {
  ZUB_WARN(Krnl, "[STUB] __C_specific_handler called - not implemented");
}
ZUB_EXPORT(__C_specific_handler);

}  // namespace zub::kernel::xboxkrnl
