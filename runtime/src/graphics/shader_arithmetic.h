// What the ALU operations of guest shaders compute.
#pragma once

#include <cstdint>

#include "zub/graphics/pipeline/shader/ucode.h"
#include "zub/graphics/shader_interpreter.h"

namespace zub::graphics {

// What operations read and change besides their operands.
struct AluState {
  float previous_scalar = 0;  // ps
  int32_t address = 0;        // a0
  bool predicate = false;     // p0
};

ShaderInterpreter::Vector ComputeVector(AluVectorOpcode opcode, const ShaderInterpreter::Vector& a,
                                        const ShaderInterpreter::Vector& b,
                                        const ShaderInterpreter::Vector& c, AluState& state);

float ComputeScalar(AluScalarOpcode opcode, float a, float b, AluState& state);

}  // namespace zub::graphics
