/*
 * Emits the SPIR-V that holds a shader's registers and moves values into and out of them. The
 * constructor declares an array per register file, single variables for the address, the loop
 * counter and the predicate, and the descriptors for constants and samplers; Clear then stores the
 * starting values, and needs an open function to do so. A read turns an operand into an index,
 * then a pointer, then a loaded value that is swizzled and modified, while a write merges the new
 * value with the old one. The ids stand for values of the running shader, so a C++ branch here
 * decides what code is emitted, not what that code does.
 */
#include "shader/model3/registers.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <algorithm>

namespace platform::shader::model3 {
namespace {

using spv::Op;
using spv::StorageClass;
using tokens::SourceModifier;

// Whatever is neither a cube nor a volume is sampled as a 2D image.
constexpr spv::Dim DimensionOf(tokens::TextureType type) {
  if (type == tokens::TextureType::kCube) return spv::Dim::Cube;
  return type == tokens::TextureType::kVolume ? spv::Dim::Dim3D : spv::Dim::Dim2D;
}

}  // namespace

Id ConstantOf(SpirvBuilder& b, const Vector& value) {
  return b.ConstantComposite(b.Float(4), {b.Constant(value[0]), b.Constant(value[1]),
                                          b.Constant(value[2]), b.Constant(value[3])});
}

Id Component(SpirvBuilder& b, Id vector, uint32_t index) {
  return b.Extract(b.Float(), vector, 4, index);
}

Id Spread(SpirvBuilder& b, Id scalar) { return b.Construct(b.Float(4), Words(4, scalar)); }

Id Swizzle(SpirvBuilder& b, Id type, Id vector, uint32_t swizzle) {
  if (swizzle == tokens::kNoSwizzle) return vector;
  // Two bits per result component, the lowest first: 0x1B gives 3, 2, 1, 0 and so reverses the
  // vector. The last shift has no mask, so the swizzle has to fit in eight bits.
  return b.Emit(Op::OpVectorShuffle, type,
                {vector, vector, swizzle & 3, swizzle >> 2 & 3, swizzle >> 4 & 3, swizzle >> 6});
}

Id Merge(SpirvBuilder& b, Id type, Id value, uint32_t mask, Id others) {
  if (mask == tokens::kAllComponents) return value;
  Words operands{value, others};
  // A shuffle numbers the components of its first vector 0 to 3 and those of its second 4 to 7.
  // Mask 0b0101 thus gives 0, 5, 2, 7: x and z from `value`, y and w from `others`.
  for (uint32_t i = 0; i < 4; ++i) operands.push_back(mask >> i & 1 ? i : 4 + i);
  return b.Emit(Op::OpVectorShuffle, type, operands);
}

// NClamp rather than FClamp, because it defines the result for a NaN: the lower bound, 0.
Id Saturate(SpirvBuilder& b, Id vector) {
  return b.Glsl(GLSLstd450NClamp, b.Float(4), {vector, b.Constant(0.0f, 4), b.Constant(1.0f, 4)});
}

Registers::Registers(SpirvBuilder& b, const Program& program, uint32_t first_binding)
    : b_(b),
      program_(program),
      address_(b.Global(StorageClass::Private, b.Int(4))),
      loop_counter_(b.Global(StorageClass::Private, b.Int())),
      predicate_(b.Global(StorageClass::Private, b.Bool(4))) {
  // FileOf finds a file by its type, so a type is added at most once, and the length kept here is
  // the limit for relative indices.
  const auto add = [&](RegisterType type, uint32_t length) {
    files_.push_back({type, length, b.Global(StorageClass::Private, b.Array(b.Float(4), length))});
  };
  add(RegisterType::kTemporary, kTemporaries);
  if (program.is_pixel_shader) {
    add(RegisterType::kInput, kPixelInputs);
    add(RegisterType::kMiscellaneous, 2);
    add(RegisterType::kColorOutput, kColorOutputs);
    add(RegisterType::kDepthOutput, 1);
  } else {
    add(RegisterType::kInput, kVertexInputs);
    add(RegisterType::kOutput, kVertexOutputs);
  }

  uint32_t binding = first_binding;
  // Bindings are handed out without gaps. With first_binding 3, constants and two samplers take 3,
  // 4 and 5; without constants the samplers take 3 and 4, and constants_ stays 0.
  if (program.constant_count) constants_ = DeclareConstants(binding++);
  for (const Sampler& sampler : program.samplers) {
    textures_[sampler.number] = DeclareTexture(sampler.type, binding++);
  }
}

Id Registers::DeclareResource(StorageClass storage, Id type, uint32_t binding) {
  const Id variable = b_.Global(storage, type);
  b_.Decorate(variable, spv::Decoration::DescriptorSet, {0});
  b_.Decorate(variable, spv::Decoration::Binding, {binding});
  return variable;
}

Id Registers::DeclareConstants(uint32_t binding) {
  const Id array =
      b_.NewType(Op::OpTypeArray, Words{b_.Float(4), b_.Constant(program_.constant_count)});
  // A uniform block needs its layout spelled out, here by the stride and the member offset below.
  // The stride belongs to the type's id, so this array must not share an id with the plain arrays
  // of the register files.
  b_.Decorate(array, spv::Decoration::ArrayStride, {sizeof(Vector)});
  const Id block = b_.NewType(Op::OpTypeStruct, Words{array});
  b_.Decorate(block, spv::Decoration::Block);
  b_.DecorateMember(block, 0, spv::Decoration::Offset, {0});
  return DeclareResource(StorageClass::Uniform, block, binding);
}

Registers::Texture Registers::DeclareTexture(tokens::TextureType type, uint32_t binding) {
  constexpr uint32_t kSampled = 1;
  // The three zeros after the dimension stand for no depth comparison, no array layers and a
  // single sample per texel.
  const Id image_type =
      b_.Type(Op::OpTypeImage, {b_.Float(), static_cast<uint32_t>(DimensionOf(type)), 0, 0, 0,
                                kSampled, static_cast<uint32_t>(spv::ImageFormat::Unknown)});
  const Id sampled_type = b_.Type(Op::OpTypeSampledImage, {image_type});
  return {type, sampled_type,
          DeclareResource(StorageClass::UniformConstant, sampled_type, binding)};
}

// Gives registers that the shader reads before writing a defined value: 0, or false for the
// predicate. It has to precede the stores that fill the inputs, which it would otherwise wipe out.
void Registers::Clear() {
  for (const File& file : files_) {
    for (uint32_t number = 0; number < file.length; ++number) {
      b_.EmitVoid(Op::OpStore, {Place(file.type, number), b_.Constant(0.0f, 4)});
    }
  }
  b_.EmitVoid(Op::OpStore, {address_, b_.Constant(0, 4)});
  b_.EmitVoid(Op::OpStore, {loop_counter_, b_.Constant(0)});
  b_.EmitVoid(Op::OpStore,
              {predicate_, b_.ConstantComposite(b_.Bool(4), Words(4, b_.ConstantBool(false)))});
}

// The result of the search is dereferenced unchecked, so the type must be one that the constructor
// added for this kind of shader. kOutput, for instance, exists for vertex shaders alone.
const Registers::File& Registers::FileOf(RegisterType type) const {
  return *std::ranges::find(files_, type, &File::type);
}

Id Registers::Place(RegisterType type, uint32_t number) {
  return PlaceOf({tokens::OperandToken::Source(type, number)}, 0);
}

Id Registers::Load(RegisterType type, uint32_t number) {
  return b_.Emit(Op::OpLoad, b_.Float(4), {Place(type, number)});
}

// Unsigned: an index below 0 is beyond every end.
Id Registers::IndexOf(const Operand& operand, uint32_t row) {
  const Id first = b_.Constant(operand.token.number + row);
  if (!operand.token.relative) return first;
  // The loop counter is a scalar, but the address register has four components, of which the
  // lowest two swizzle bits choose one.
  const Id offset = operand.address.type() == RegisterType::kLoopCounter
                        ? b_.Emit(Op::OpLoad, b_.Int(), {loop_counter_})
                        : b_.Extract(b_.Int(), b_.Emit(Op::OpLoad, b_.Int(4), {address_}), 4,
                                     operand.address.swizzle() & 3);
  // Adding a signed offset to an unsigned number is plain modular addition: register 4 with offset
  // -6 becomes 0xFFFFFFFE, which the unsigned comparisons of the callers then treat as too large.
  return b_.Emit(Op::OpIAdd, b_.Uint(), {first, offset});
}

// Expects a length of at least 1, as 0 - 1 would wrap around and let any index through.
Id Registers::Clamp(Id index, uint32_t length) {
  return b_.Glsl(GLSLstd450UMin, b_.Uint(), {index, b_.Constant(length - 1)});
}

Id Registers::PlaceOf(const Operand& operand, uint32_t row) {
  const File& file = FileOf(operand.token.type());
  const Id index = IndexOf(operand, row);
  // A fixed index is known during translation and goes in as it is, so it must already lie within
  // the file. A relative one is known when the shader runs and is limited there.
  return b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Private, b_.Float(4)),
                 {file.variable, operand.token.relative ? Clamp(index, file.length) : index});
}

// An index that leads outside of the constants reads 0.
Id Registers::ReadConstant(const Operand& source, uint32_t row) {
  const auto load = [&](Id index) {
    const Id place = b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Uniform, b_.Float(4)),
                             {constants_, b_.Constant(0), index});
    return b_.Emit(Op::OpLoad, b_.Float(4), {place});
  };
  const Id index = IndexOf(source, row);
  if (!source.token.relative) {
    // A value defined in the shader itself takes precedence over the block and becomes a constant
    // of the module. This lookup needs a register number known during translation, which a
    // relative operand lacks.
    const auto defined = program_.defined.find(source.token.number + row);
    return defined == program_.defined.end() ? load(index) : ConstantOf(b_, defined->second);
  }
  const uint32_t count = program_.constant_count;
  const Id exists = b_.Emit(Op::OpULessThan, b_.Bool(), {index, b_.Constant(count)});
  // OpSelect picks between two finished values, so the load happens even when its result is
  // dropped; the clamp keeps it inside the array. With 20 constants, index 25 loads number 19 and
  // then yields 0.
  return b_.Emit(Op::OpSelect, b_.Float(4),
                 {exists, load(Clamp(index, count)), b_.Constant(0.0f, 4)});
}

Id Registers::Read(const Operand& source, uint32_t row) {
  const Id type = b_.Float(4);
  Id value = source.token.type() == RegisterType::kConstant
                 ? ReadConstant(source, row)
                 : b_.Emit(Op::OpLoad, type, {PlaceOf(source, row)});
  value = Swizzle(b_, type, value, source.token.swizzle());
  const SourceModifier modifier = source.token.modifier();
  // The absolute value comes before the negation, so kNegatedAbsolute turns both 2 and -2 into -2.
  if (modifier == SourceModifier::kAbsolute || modifier == SourceModifier::kNegatedAbsolute) {
    value = b_.Glsl(GLSLstd450FAbs, type, {value});
  }
  if (modifier == SourceModifier::kNegate || modifier == SourceModifier::kNegatedAbsolute) {
    value = b_.Emit(Op::OpFNegate, type, {value});
  }
  return value;
}

// A boolean constant is known during translation and is repeated four times, so it needs no
// swizzle. The predicate is loaded when the shader runs, since instructions can change it.
Id Registers::ReadCondition(const Operand& source) {
  const Id type = b_.Bool(4);
  const Id value =
      source.token.type() == RegisterType::kBoolean
          ? b_.ConstantComposite(type,
                                 Words(4, b_.ConstantBool(program_.booleans[source.token.number])))
          : Swizzle(b_, type, b_.Emit(Op::OpLoad, type, {predicate_}), source.token.swizzle());
  const bool is_negated = source.token.modifier() == SourceModifier::kNot;
  return is_negated ? b_.Emit(Op::OpLogicalNot, type, {value}) : value;
}

// The number must belong to one of the program's samplers, because other entries of textures_ hold
// no variable.
Id Registers::ReadSampler(uint32_t number) {
  const Texture& texture = textures_[number];
  return b_.Emit(Op::OpLoad, texture.sampled_type, {texture.variable});
}

void Registers::Write(const Instruction& instruction, Id value) {
  const tokens::OperandToken destination = instruction.destination.token;
  Id type = b_.Float(4);
  Id place;
  // The value must already have the destination's type: integers for the address, booleans for the
  // predicate, floats otherwise. Saturation is for floats, so it is applied in the last branch
  // alone.
  if (destination.type() == RegisterType::kAddress) {
    type = b_.Int(4);
    place = address_;
  } else if (destination.type() == RegisterType::kPredicate) {
    type = b_.Bool(4);
    place = predicate_;
  } else {
    place = PlaceOf(instruction.destination, 0);
    if (destination.saturates()) value = Saturate(b_, value);
  }
  const Id old = b_.Emit(Op::OpLoad, type, {place});
  if (instruction.is_predicated) {
    // The predicate chooses per component, and the mask then narrows the result. With mask xy and
    // a predicate of true, false, x is new while y, z and w keep their old values.
    value = b_.Emit(Op::OpSelect, type, {ReadCondition(instruction.predicate), value, old});
  }
  b_.EmitVoid(Op::OpStore, {place, Merge(b_, type, value, destination.mask(), old)});
}

}  // namespace platform::shader::model3
