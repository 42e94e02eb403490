// Shaders that are SPIR-V from the start: those that the build compiles from HLSL.
#pragma once

#include "shader/translator.h"

namespace platform::shader {

bool IsSpirv(std::span<const uint8_t> code);

// Gives the module the bindings that `options` ask for and tells what it exchanges. Elements of its
// interface bear their semantics where the compiler noted them; their registers are the locations.
Shader AdoptSpirv(std::span<const uint8_t> code, const Options& options);

}  // namespace platform::shader
