// A program's structures as the module's blocks, with the instructions in them.
#pragma once

#include <vector>

#include "shader/arithmetic.h"
#include "shader/jumps.h"
#include "shader/memory_access.h"

namespace platform::shader {

class Statements {
 public:
  Statements(SpirvBuilder& builder, const Program& program, Resources& resources,
             StageInterface& interface);

  // Up to the end of the structure around the next one; at first, of the program.
  void Emit();

 private:
  // Where a break and a continue go. In a program with jumps a continue is one: it is noted in
  // `is_jumping`, and leaves the block.
  struct Targets {
    Id after = 0;
    Id next_round = 0;
    Id is_jumping = 0;
  };

  void EmitOne(const Instruction& instruction);
  void Skip();
  Id Condition(const Instruction& instruction);
  void EmitIf(const Instruction& instruction);
  void EmitLoop();
  void EmitContinue();
  void EmitSwitch(const Instruction& instruction);

  void EmitDispatch(const std::vector<JumpBlock>& blocks);
  void EmitBlocks(const std::vector<JumpBlock>& blocks, size_t first, size_t end,
                  const Operand& number);
  void EmitBlock(const JumpBlock& block, const Operand& number);
  Id IsNext(const JumpBlock& block, const Operand& number);

  SpirvBuilder& b_;
  const Program& program_;
  StageInterface& interface_;
  Operands operands_;
  Arithmetic arithmetic_;
  MemoryAccess memory_access_;
  size_t next_ = 0;  // instruction
  Targets targets_;
};

}  // namespace platform::shader
