// The instructions that give a value.
//
// As documented, reciprocals and logarithms end at the largest finite number: shaders multiply them
// by 0 and count on 0.
#pragma once

#include "shader/model3/registers.h"

namespace platform::shader::model3 {

class Arithmetic {
 public:
  Arithmetic(SpirvBuilder& b, Registers& registers, const Instruction& instruction)
      : b_(b), registers_(registers), instruction_(instruction), vector_(b.Float(4)) {}

  // Four values for the destination.
  Id Result();
  // Four booleans: the first two sources, compared as the instruction's control says.
  Id Compare();

 private:
  Id Source(uint32_t index) { return registers_.Read(instruction_.sources[index]); }
  // A source that is one number, in all components.
  Id ScalarSource(uint32_t index);
  Id Number(float value) { return b_.Constant(value, 4); }

  Id Apply(spv::Op op, Id a, Id b) { return b_.Emit(op, vector_, {a, b}); }
  Id Call(uint32_t function, Id a) { return b_.Glsl(function, vector_, {a}); }
  Id Call(uint32_t function, Id a, Id b) { return b_.Glsl(function, vector_, {a, b}); }
  Id Test(spv::Op comparison, Id a, Id b) { return b_.Emit(comparison, b_.Bool(4), {a, b}); }
  Id Choose(Id condition, Id when_true, Id when_false);

  Id Finite(Id value);
  Id Dot(Id a, Id b, uint32_t components);
  Id ReciprocalRoot(Id value);
  Id Logarithm(Id value);
  Id Power(Id base, Id exponent);
  Id Matrix();
  Id Cross();
  Id Lighting();
  Id Distance();
  Id Sample();

  SpirvBuilder& b_;
  Registers& registers_;
  const Instruction& instruction_;
  const Id vector_;
};

}  // namespace platform::shader::model3
