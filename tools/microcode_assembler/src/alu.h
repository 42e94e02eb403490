// ALU instructions: an operation of the vector unit and one of the scalar unit, done side by side.
#pragma once

#include <optional>

#include "instruction.h"

namespace microcode {

// `scalar_line` is what follows the "+" of an instruction that has both operations.
Instruction AssembleAlu(Line line, std::optional<Line> scalar_line);

}  // namespace microcode
