// The checksum of the guest's run-time library.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zub::kernel::xboxkrnl {

// The CRC-32 of IEEE 802.3, continued from the value for what came before, 0 at the start.
uint32_t ComputeCrc32(uint32_t initial, const uint8_t* data, size_t size);

}  // namespace zub::kernel::xboxkrnl
