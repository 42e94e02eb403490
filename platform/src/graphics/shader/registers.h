// Registers in SPIR-V: variables of four unsigned integers, whatever their bits stand for.
#pragma once

#include <span>

#include "shader/spirv_builder.h"

namespace platform::shader {

inline constexpr uint8_t kAllComponents = 0xF;
inline constexpr uint32_t kAllOnes = 0xFFFFFFFF;  // also what is true

// The components of a register's value that `mask` names, each taken through `swizzle`.
Id SelectComponents(SpirvBuilder& b, Id value, uint8_t mask, std::span<const uint8_t, 4> swizzle);

// Writes as many components as `mask` has bits; the register keeps the others.
void WriteComponents(SpirvBuilder& b, Id variable, uint8_t mask, Id value);

}  // namespace platform::shader
