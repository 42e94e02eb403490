// Instructions that read and write textures and buffers.
#pragma once

#include "shader/operands.h"

namespace platform::shader {

// Holds references to the builder, program, operands and resources and owns none of them, so all
// four must outlive the object. Callers reach the private steps through Emit and have to look at
// its answer, since false means that the instruction still needs another emitter.
class MemoryAccess {
 public:
  MemoryAccess(SpirvBuilder& builder, const Program& program, Operands& operands,
               Resources& resources)
      : b_(builder), program_(program), operands_(operands), resources_(resources) {}

  // False for an instruction of another kind.
  bool Emit(const Instruction& instruction);

 private:
  void Sample(const Instruction& instruction);
  void QueryLod(const Instruction& instruction);
  void LoadTexel(const Instruction& instruction);
  void StoreTexel(const Instruction& instruction);
  void LoadRaw(const Instruction& instruction);
  void StoreRaw(const Instruction& instruction);
  // The caller names the SPIR-V operation here, so one method can serve several instructions that
  // differ in nothing else.
  void ChangeRaw(spv::Op op, const Instruction& instruction);

  Texture LoadTexture(const Operand& operand);
  Id SampledImage(const Texture& texture, const Operand& sampler);
  Id TexelOffset(const Instruction& instruction, uint32_t count);
  void WriteTexel(const Instruction& instruction, Id texel, Kind kind);
  Id WordIndex(const Operand& address);
  Resources::Word RawWord(const Operand& buffer, Id first, uint32_t number);

  SpirvBuilder& b_;
  const Program& program_;
  Operands& operands_;
  Resources& resources_;
};

}  // namespace platform::shader
