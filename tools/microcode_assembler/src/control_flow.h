// Control-flow instructions. They have 48 bits: a word and the low half of a second one.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "instruction.h"

namespace microcode {

// An ALU or fetch instruction, with what its exec says about it.
struct Step {
  Instruction instruction;
  bool is_fetch;
  bool is_serialized;
};

struct ControlFlow {
  // Nothing if the line is no control-flow instruction.
  static std::optional<ControlFlow> Assemble(Line line);
  // The one that the GPU ignores, and that the disassembly shows as an empty place.
  static ControlFlow Ignored(const Line& line);

  bool is_exec() const;
  // Itself; or, of an exec with more steps than one can hold, the execs that do the same.
  std::vector<ControlFlow> Split() const;
  void SetTarget(uint32_t index);
  void SetFirstStep(uint32_t instruction_number);

  Line line;
  Instruction instruction = {};
  std::string_view label = {};  // where it leads, if it does
  std::vector<Step> steps = {};
};

}  // namespace microcode
