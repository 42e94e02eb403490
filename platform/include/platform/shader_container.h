// What whoever writes shader containers needs of their format.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {

// Where the checksum's four words stand in a container.
inline constexpr size_t kShaderChecksumOffset = 4;

// The checksum of a whole container, at least 20 bytes long. Its first 20 bytes do not count.
std::array<uint32_t, 4> ShaderContainerChecksum(std::span<const uint8_t> container);

}  // namespace platform
