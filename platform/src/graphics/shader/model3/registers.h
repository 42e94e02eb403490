// A running shader's registers. All are variables of the module, since subroutines share them.
#pragma once

#include <array>

#include "shader/model3/program.h"
#include "shader/spirv_builder.h"

namespace platform::shader::model3 {

Id ConstantOf(SpirvBuilder& b, const Vector& value);
// Of four floats.
Id Component(SpirvBuilder& b, Id vector, uint32_t index);
Id Spread(SpirvBuilder& b, Id scalar);
Id Swizzle(SpirvBuilder& b, Id type, Id vector, uint32_t swizzle);
// The components of `value` that the mask names, and those of `others` for the rest.
Id Merge(SpirvBuilder& b, Id type, Id value, uint32_t mask, Id others);
Id Saturate(SpirvBuilder& b, Id vector);

class Registers {
 public:
  // Declares the constants and the samplers in the bindings from `first_binding` on.
  Registers(SpirvBuilder& b, const Program& program, uint32_t first_binding);

  // Ahead of the first instruction.
  void Clear();

  // Where four floats are kept: temporaries, inputs, outputs, the pixel's position and face.
  Id Place(RegisterType type, uint32_t number);
  Id Load(RegisterType type, uint32_t number);
  Id loop_counter() const { return loop_counter_; }

  // Four floats, swizzled and modified. `row` is added to the register's number.
  Id Read(const Operand& source, uint32_t row = 0);
  // Four booleans: the predicate, or a constant.
  Id ReadCondition(const Operand& source);
  // The image with its sampler.
  Id ReadSampler(uint32_t number);
  tokens::TextureType TypeOfSampler(uint32_t number) const { return textures_[number].type; }

  // Four values of the destination's type, of which mask and predicate choose.
  void Write(const Instruction& instruction, Id value);

 private:
  struct File {
    RegisterType type;
    uint32_t length;
    Id variable;
  };
  struct Texture {
    tokens::TextureType type;
    Id sampled_type;
    Id variable;
  };

  Id DeclareResource(spv::StorageClass storage, Id type, uint32_t binding);
  Id DeclareConstants(uint32_t binding);
  Texture DeclareTexture(tokens::TextureType type, uint32_t binding);

  const File& FileOf(RegisterType type) const;
  Id IndexOf(const Operand& operand, uint32_t row);
  Id Clamp(Id index, uint32_t length);
  Id PlaceOf(const Operand& operand, uint32_t row);
  Id ReadConstant(const Operand& source, uint32_t row);

  SpirvBuilder& b_;
  const Program& program_;
  std::vector<File> files_;
  Id address_;
  Id loop_counter_;
  Id predicate_;
  Id constants_ = 0;
  std::array<Texture, kPixelSamplers> textures_{};
};

}  // namespace platform::shader::model3
