/*
 * Reads and writes the operands of shader instructions. Registers have no type of their own: they
 * hold four unsigned integers, and their bits are reinterpreted for each use. Read fetches a
 * register, constant or immediate, keeps the components that the mask asks for, casts them and
 * applies the operand's modifiers, while Write casts back to unsigned and stores under the
 * destination's mask. Temporaries are declared by the constructor; inputs, outputs and constant
 * buffers come from the interface and the resources.
 */
#include "shader/operands.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <algorithm>
#include <bit>

#include "shader/registers.h"

namespace platform::shader {

using spv::Op;
using spv::StorageClass;

Operands::Operands(SpirvBuilder& builder, const Program& program, Resources& resources,
                   const StageInterface& interface)
    : b_(builder), program_(program), resources_(resources), interface_(interface) {
  for (uint32_t i = 0; i < program.temps; ++i) {
    temps_.push_back(b_.Global(StorageClass::Private, b_.Uint(4)));
  }
  for (const IndexableTemp& temp : program.indexable_temps) {
    // Pushed in the program's order, since Variable uses a position in one list as the position in
    // the other.
    indexable_temps_.push_back(
        b_.Global(StorageClass::Private, b_.Array(b_.Uint(4), temp.registers)));
  }
}

Id Operands::TypeOf(Kind kind, uint32_t components) {
  switch (kind) {
    case Kind::kFloat:
      return b_.Float(components);
    case Kind::kInt:
      return b_.Int(components);
    case Kind::kBool:
      return b_.Bool(components);
    default:
      return b_.Uint(components);
  }
}

Id Operands::Cast(Id value, Kind from, Kind to, uint32_t components) {
  const Id type = TypeOf(to, components);
  // Comparing type ids also skips the cast between kinds that share a type, such as kUint and
  // kBits. OpBitcast takes no booleans, which is why Write converts those first.
  return type == TypeOf(from, components) ? value : b_.Emit(Op::OpBitcast, type, {value});
}

Id Operands::IndexValue(const Index& index) {
  const Id constant = b_.Constant(index.value);
  // A negative `temp` means that the index is constant. Otherwise the constant is an offset: a
  // component holding 5 and a value of 3 give 8.
  if (index.temp < 0) return constant;
  const Id temp = b_.Emit(Op::OpLoad, b_.Uint(4), {temps_[index.temp]});
  const Id part = b_.Emit(Op::OpCompositeExtract, b_.Uint(), {temp, index.component});
  return b_.Emit(Op::OpIAdd, b_.Uint(), {part, constant});
}

Id Operands::ArrayElement(Id array, const Index& index, uint32_t length) {
  // Limits the index when the shader runs: with 8 registers, 12 leads to the last, number 7, and
  // so does a negative index, which is huge as an unsigned number. The length must be at least 1.
  const Id safe_index =
      b_.Glsl(GLSLstd450UMin, b_.Uint(), {IndexValue(index), b_.Constant(length - 1)});
  return b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Private, b_.Uint(4)),
                 {array, safe_index});
}

// The variable behind a register.
Id Operands::Variable(const Operand& operand) {
  switch (operand.type) {
    case OperandType::kTemp:
      return temps_[operand.indices[0].value];
    case OperandType::kIndexableTemp: {
      const auto& temps = program_.indexable_temps;
      const auto temp = std::find_if(temps.begin(), temps.end(), [&](const IndexableTemp& t) {
        return t.id == operand.indices[0].value;
      });
      // The first index names the array and the second the register within it. The id must be
      // among the program's declarations, as the search result is used unchecked.
      return ArrayElement(indexable_temps_[temp - temps.begin()], operand.indices[1],
                          temp->registers);
    }
    case OperandType::kInput:
      if (program_.HasInputVertices()) {
        // Here inputs have two dimensions: the first index chooses the vertex, the second the
        // register. The vertex may be computed, but the register's number is taken as a constant.
        return ArrayElement(interface_.Register(operand.type, operand.indices[1].value),
                            operand.indices[0], program_.InputVertexCount());
      }
      [[fallthrough]];
    case OperandType::kOutput:
      return interface_.Register(operand.type, operand.indices[0].value);
    default:
      return interface_.Register(operand.type, 0);
  }
}

Id Operands::Read(const Operand& operand, uint8_t mask, Kind kind) {
  const uint32_t count = std::popcount(mask);
  Id value;
  if (operand.type == OperandType::kImmediate) {
    Words values;
    for (uint32_t i = 0; i < 4; ++i) {
      // The result is packed, with as many components as the mask has bits. Mask 0b0101 with
      // swizzle 3, 2, 1, 0 gives two values, immediate[3] and immediate[1].
      if (mask >> i & 1) values.push_back(operand.immediate[operand.swizzle[i]]);
    }
    value = b_.ConstantVector(values);
  } else {
    const Id whole = operand.type == OperandType::kConstantBuffer
                         ? resources_.LoadConstant(operand, IndexValue(operand.indices[2]))
                         : b_.Emit(Op::OpLoad, b_.Uint(4), {Variable(operand)});
    value = SelectComponents(b_, whole, mask, operand.swizzle);
  }
  // The cast comes first because the kind decides what negation and absolute value mean for the
  // bits.
  return Modify(operand, Cast(value, Kind::kUint, kind, count), kind, count);
}

Id Operands::Modify(const Operand& operand, Id value, Kind kind, uint32_t count) {
  const Id type = TypeOf(kind, count);
  if (kind == Kind::kBits) {
    // A move changes the sign bit and nothing else.
    constexpr uint32_t kSign = 0x80000000;
    if (operand.absolute) {
      value = b_.Emit(Op::OpBitwiseAnd, type, {value, b_.Constant(~kSign, count)});
    }
    if (operand.negate) {
      // Runs after the sign has been cleared, so both modifiers together always leave it set:
      // 0x3F800000 becomes 0xBF800000.
      value = b_.Emit(Op::OpBitwiseXor, type, {value, b_.Constant(kSign, count)});
    }
    return value;
  }
  const bool is_float = kind == Kind::kFloat;
  if (operand.absolute) {
    value = b_.Glsl(is_float ? GLSLstd450FAbs : GLSLstd450SAbs, type, {value});
  }
  // Kinds other than floats are negated as two's complement, unsigned ones too: 1 becomes
  // 0xFFFFFFFF.
  if (operand.negate) value = b_.Emit(is_float ? Op::OpFNegate : Op::OpSNegate, type, {value});
  return value;
}

void Operands::Write(const Operand& destination, Id value, Kind kind, bool saturate) {
  const uint32_t count = std::popcount(destination.mask);
  // A boolean has no bit pattern in SPIR-V, so it is stored as kAllOnes or 0.
  if (kind == Kind::kBool) {
    value = b_.Emit(Op::OpSelect, b_.Uint(count),
                    {value, b_.Constant(kAllOnes, count), b_.Constant(0u, count)});
    kind = Kind::kUint;
  }
  if (saturate) {
    value = b_.Glsl(GLSLstd450NClamp, b_.Float(count),
                    {Cast(value, kind, Kind::kFloat, count), b_.Constant(0.0f, count),
                     b_.Constant(1.0f, count)});
    // The clamped value is a float whatever came in, and the cast below has to start from that
    // kind.
    kind = Kind::kFloat;
  }
  WriteComponents(b_, Variable(destination), destination.mask,
                  Cast(value, kind, Kind::kUint, count));
}

}  // namespace platform::shader
