// Instructions that compute: their results come from their operands alone.
#pragma once

#include "shader/operands.h"

namespace platform::shader {

struct SimpleInstruction;

class Arithmetic {
 public:
  Arithmetic(SpirvBuilder& builder, const Program& program, Operands& operands)
      : b_(builder), program_(program), operands_(operands) {}

  void Emit(const Instruction& instruction);
  // Both in one, if they are "min t, |a|, |b|" and "eq t, t, 0". False for any others.
  bool EmitEitherIsZero(const Instruction& first, const Instruction& second);

 private:
  struct Value {
    Id id;
    Kind kind;
  };

  // As the destination's mask picks it.
  Id Read(const Instruction& instruction, size_t operand, Kind kind) {
    return operands_.Read(instruction.operands[operand], instruction.operands[0].mask, kind);
  }

  Value Compute(const Instruction& instruction, uint32_t count);
  Value ComputeSimple(const SimpleInstruction& simple, const Instruction& instruction,
                      uint32_t count);
  Id ComputeInteger(const Instruction& instruction, uint32_t count);
  void EmitTwoResults(const Instruction& instruction);

  Id Exact(Id value);
  Id Shift(spv::Op op, Id value, Id amount, uint32_t count);
  Id LowBits(Id width, uint32_t count);
  Id FirstHighBit(Id value, uint32_t count);
  Id ExtractSigned(const Instruction& instruction, uint32_t count);
  Id InsertField(const Instruction& instruction, uint32_t count);
  Id ToInteger(Id value, uint32_t count, bool is_signed);
  Id HighProduct(Id left, Id right, uint32_t count);
  Id Divide(spv::Op op, Id left, Id right, uint32_t count);

  SpirvBuilder& b_;
  const Program& program_;
  Operands& operands_;
};

}  // namespace platform::shader
