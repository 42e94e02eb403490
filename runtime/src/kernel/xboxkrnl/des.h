// The Data Encryption Standard over 64-bit numbers, whose highest bit is the standard's bit 1.
#pragma once

#include <array>
#include <cstdint>

namespace zub::kernel::xboxkrnl {

// Sixteen round keys of 48 bits.
using DesKeySchedule = std::array<uint64_t, 16>;

DesKeySchedule ExpandDesKey(uint64_t key);

// Encrypts with the first key, decrypts with the second and encrypts with the third; or undoes it.
uint64_t RunTripleDes(const std::array<DesKeySchedule, 3>& keys, uint64_t block, bool encrypt);

}  // namespace zub::kernel::xboxkrnl
