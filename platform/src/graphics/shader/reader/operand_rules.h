// Which operands an instruction takes, and which registers may stand for them.
#pragma once

#include <optional>
#include <string_view>

#include "shader/program.h"

namespace platform::shader {

// A letter for each operand, which says what it is for. Nothing for an unknown instruction.
std::optional<std::string_view> PurposesOf(Opcode opcode);
bool Serves(const Program& program, const Operand& operand, char purpose);

bool IsDeclared(const Program& program, const Operand& operand);

// Registers without a number belong to one stage.
std::optional<Stage> StageOfSpecial(OperandType type);

}  // namespace platform::shader
