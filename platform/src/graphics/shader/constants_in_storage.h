// For a driver that handles constants in storage buffers better than those in uniform buffers.
#pragma once

#include <cstdint>
#include <span>

namespace platform::shader {

// Changes all constant buffers of a module into storage buffers.
void MoveConstantsToStorage(std::span<uint32_t> spirv);

}  // namespace platform::shader
