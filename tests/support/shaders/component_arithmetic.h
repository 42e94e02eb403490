// What the executor's instructions do to one component, which is 32 bits without a type.
#pragma once

#include <bit>
#include <cstdint>

#include "platform/shader_opcodes.h"

namespace shader_executor {

inline constexpr uint32_t kAllOnes = 0xFFFFFFFF;

inline float F(uint32_t bits) { return std::bit_cast<float>(bits); }
inline uint32_t U(float value) { return std::bit_cast<uint32_t>(value); }
inline int32_t I(uint32_t bits) { return static_cast<int32_t>(bits); }

// `a` to `d` are the instruction's sources, from the first.
uint32_t Compute(platform::shader::Opcode opcode, uint32_t a, uint32_t b, uint32_t c, uint32_t d);

// Whether the instruction negates its sources as integers.
bool IsInteger(platform::shader::Opcode opcode);

}  // namespace shader_executor
