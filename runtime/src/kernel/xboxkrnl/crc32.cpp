/*
 * Computes the CRC a byte at a time, lowest bit first, from a table built at compile time.
 */
#include "xboxkrnl/crc32.h"

#include <array>

namespace zub::kernel::xboxkrnl {
namespace {

constexpr std::array<uint32_t, 256> kTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t value = byte;
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
    table[byte] = value;
  }
  return table;
}();

}  // namespace

uint32_t ComputeCrc32(uint32_t initial, const uint8_t* data, size_t size) {
  // Undoes the inversion that ended the previous piece, so data may be split anywhere.
  uint32_t value = ~initial;
  for (; size; --size, ++data) value = value >> 8 ^ kTable[(value ^ *data) & 0xFF];
  return ~value;
}

}  // namespace zub::kernel::xboxkrnl
