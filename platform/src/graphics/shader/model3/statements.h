// A shader's routines: their instructions in order, and the flow between them.
#pragma once

#include "shader/model3/registers.h"

namespace platform::shader::model3 {

// Emits a function for each routine. Answers that of the shader itself.
Id EmitRoutines(SpirvBuilder& b, const Program& program, Registers& registers);

}  // namespace platform::shader::model3
