#include "shader/arithmetic.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <array>
#include <bit>
#include <cmath>

#include "shader/registers.h"

namespace platform::shader {

using spv::Op;

// Instructions that are one operation of SPIR-V or of its GLSL set, component by component.
struct SimpleInstruction {
  Opcode opcode;
  Kind source;
  Kind result;
  Op op;  // OpExtInst: `glsl`
  uint32_t glsl = 0;
};

constexpr SimpleInstruction kSimpleInstructions[] = {
    {Opcode::kMov, Kind::kBits, Kind::kBits, Op::OpCopyObject},
    {Opcode::kAdd, Kind::kFloat, Kind::kFloat, Op::OpFAdd},
    {Opcode::kMul, Kind::kFloat, Kind::kFloat, Op::OpFMul},
    {Opcode::kDiv, Kind::kFloat, Kind::kFloat, Op::OpFDiv},
    {Opcode::kMin, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450NMin},
    {Opcode::kMax, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450NMax},
    {Opcode::kFrc, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Fract},
    {Opcode::kRoundNe, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450RoundEven},
    {Opcode::kRoundNi, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Floor},
    {Opcode::kRoundZ, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Trunc},
    {Opcode::kExp, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Exp2},
    {Opcode::kLog, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Log2},
    {Opcode::kRsq, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450InverseSqrt},
    {Opcode::kSqrt, Kind::kFloat, Kind::kFloat, Op::OpExtInst, GLSLstd450Sqrt},
    {Opcode::kEq, Kind::kFloat, Kind::kBool, Op::OpFOrdEqual},
    {Opcode::kNe, Kind::kFloat, Kind::kBool, Op::OpFUnordNotEqual},
    {Opcode::kLt, Kind::kFloat, Kind::kBool, Op::OpFOrdLessThan},
    {Opcode::kGe, Kind::kFloat, Kind::kBool, Op::OpFOrdGreaterThanEqual},
    {Opcode::kIAdd, Kind::kUint, Kind::kUint, Op::OpIAdd},
    {Opcode::kIEq, Kind::kUint, Kind::kBool, Op::OpIEqual},
    {Opcode::kINe, Kind::kUint, Kind::kBool, Op::OpINotEqual},
    {Opcode::kILt, Kind::kInt, Kind::kBool, Op::OpSLessThan},
    {Opcode::kIMax, Kind::kInt, Kind::kInt, Op::OpExtInst, GLSLstd450SMax},
    {Opcode::kIMin, Kind::kInt, Kind::kInt, Op::OpExtInst, GLSLstd450SMin},
    {Opcode::kULt, Kind::kUint, Kind::kBool, Op::OpULessThan},
    {Opcode::kUGe, Kind::kUint, Kind::kBool, Op::OpUGreaterThanEqual},
    {Opcode::kUMax, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450UMax},
    {Opcode::kUMin, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450UMin},
    {Opcode::kAnd, Kind::kUint, Kind::kUint, Op::OpBitwiseAnd},
    {Opcode::kOr, Kind::kUint, Kind::kUint, Op::OpBitwiseOr},
    {Opcode::kXor, Kind::kUint, Kind::kUint, Op::OpBitwiseXor},
    {Opcode::kNot, Kind::kUint, Kind::kUint, Op::OpNot},
    {Opcode::kBfRev, Kind::kUint, Kind::kUint, Op::OpBitReverse},
    {Opcode::kFirstBitLo, Kind::kUint, Kind::kUint, Op::OpExtInst, GLSLstd450FindILsb},
    {Opcode::kItoF, Kind::kInt, Kind::kFloat, Op::OpConvertSToF},
    {Opcode::kUtoF, Kind::kUint, Kind::kFloat, Op::OpConvertUToF},
    {Opcode::kDerivRtxCoarse, Kind::kFloat, Kind::kFloat, Op::OpDPdxCoarse},
    {Opcode::kDerivRtxFine, Kind::kFloat, Kind::kFloat, Op::OpDPdxFine},
    {Opcode::kDerivRtyCoarse, Kind::kFloat, Kind::kFloat, Op::OpDPdyCoarse},
};

namespace {

const SimpleInstruction* FindSimple(Opcode opcode) {
  static const auto index = [] {
    std::array<const SimpleInstruction*, 256> found{};
    for (const auto& simple : kSimpleInstructions) {
      found[static_cast<size_t>(simple.opcode)] = &simple;
    }
    return found;
  }();
  return index[static_cast<size_t>(opcode)];
}

constexpr bool IsDerivative(Opcode opcode) {
  return opcode == Opcode::kDerivRtxCoarse || opcode == Opcode::kDerivRtxFine ||
         opcode == Opcode::kDerivRtyCoarse;
}

bool IsSameTemp(const Operand& a, const Operand& b) {
  return a.type == OperandType::kTemp && b.type == a.type &&
         a.indices[0].value == b.indices[0].value;
}

bool AsksWhetherEitherIsZero(const Instruction& minimum, const Instruction& test) {
  if (minimum.opcode != Opcode::kMin || test.opcode != Opcode::kEq || minimum.saturate) {
    return false;
  }
  const Operand& temp = minimum.operands[0];
  const Operand& tested = test.operands[1];
  const Operand& zero = test.operands[2];
  const auto is_magnitude = [](const Operand& source) { return source.absolute && !source.negate; };
  if (!is_magnitude(minimum.operands[1]) || !is_magnitude(minimum.operands[2]) || !temp.mask ||
      !IsSameTemp(temp, test.operands[0]) || temp.mask != test.operands[0].mask ||
      !IsSameTemp(temp, tested) || zero.type != OperandType::kImmediate) {
    return false;
  }
  for (uint32_t i = 0; i < 4; ++i) {
    if (temp.mask >> i & 1 && (tested.swizzle[i] != i || zero.immediate[zero.swizzle[i]])) {
      return false;
    }
  }
  return true;
}

}  // namespace

// Guest shaders ask this at every product. A CPU has neither free absolute values nor a minimum
// that overlooks NaN, and would spend more on the question than on all the rest of their
// arithmetic.
bool Arithmetic::EmitEitherIsZero(const Instruction& first, const Instruction& second) {
  if (!AsksWhetherEitherIsZero(first, second)) return false;
  const Operand& destination = second.operands[0];
  const uint32_t count = std::popcount(destination.mask);
  // Denormals count as zero, as they do for the two instructions. Of comparisons of floats the
  // driver's optimiser would make the minimum again.
  const auto is_zero = [&](Operand source) {
    constexpr uint32_t kExponent = 0x7F800000;
    source.absolute = false;
    const Id bits = operands_.Read(source, destination.mask, Kind::kUint);
    const Id exponent =
        b_.Emit(Op::OpBitwiseAnd, b_.Uint(count), {bits, b_.Constant(kExponent, count)});
    return b_.Emit(Op::OpIEqual, b_.Bool(count), {exponent, b_.Constant(0u, count)});
  };
  const Id either = b_.Emit(Op::OpLogicalOr, b_.Bool(count),
                            {is_zero(first.operands[1]), is_zero(first.operands[2])});
  operands_.Write(destination, either, Kind::kBool, second.saturate);
  return true;
}

void Arithmetic::Emit(const Instruction& instruction) {
  const Operand& destination = instruction.operands[0];
  switch (instruction.opcode) {
    case Opcode::kSinCos:
    case Opcode::kUDiv:
    case Opcode::kUMul:
      return EmitTwoResults(instruction);
    default:
      break;
  }
  if (destination.mask == 0) return;
  const Value value = Compute(instruction, std::popcount(destination.mask));
  operands_.Write(destination, value.id, value.kind, instruction.saturate);
}

Arithmetic::Value Arithmetic::Compute(const Instruction& instruction, uint32_t count) {
  if (const SimpleInstruction* simple = FindSimple(instruction.opcode)) {
    return ComputeSimple(*simple, instruction, count);
  }
  const Id floats = b_.Float(count);
  const auto read = [&](size_t operand, Kind kind) { return Read(instruction, operand, kind); };
  switch (instruction.opcode) {
    case Opcode::kMovc: {
      const Id chosen =
          b_.Emit(Op::OpINotEqual, b_.Bool(count), {read(1, Kind::kBits), b_.Constant(0u, count)});
      return {b_.Emit(Op::OpSelect, b_.Uint(count),
                      {chosen, read(2, Kind::kBits), read(3, Kind::kBits)}),
              Kind::kBits};
    }
    case Opcode::kMad: {
      const Id product =
          Exact(b_.Emit(Op::OpFMul, floats, {read(1, Kind::kFloat), read(2, Kind::kFloat)}));
      return {Exact(b_.Emit(Op::OpFAdd, floats, {product, read(3, Kind::kFloat)})), Kind::kFloat};
    }
    case Opcode::kDp2:
    case Opcode::kDp4: {
      const uint8_t mask = instruction.opcode == Opcode::kDp2 ? 0x3 : 0xF;
      const Id product =
          Exact(b_.Emit(Op::OpDot, b_.Float(),
                        {operands_.Read(instruction.operands[1], mask, Kind::kFloat),
                         operands_.Read(instruction.operands[2], mask, Kind::kFloat)}));
      return {b_.Construct(floats, Words(count, product)), Kind::kFloat};
    }
    case Opcode::kRcp:
      return {b_.Emit(Op::OpFDiv, floats, {b_.Constant(1.0f, count), read(1, Kind::kFloat)}),
              Kind::kFloat};
    case Opcode::kF32toF16: {
      const Id source = read(1, Kind::kFloat);
      Words halves;
      for (uint32_t i = 0; i < count; ++i) {
        const Id value = b_.Extract(b_.Float(), source, count, i);
        const Id pair = b_.Construct(b_.Float(2), {value, b_.Constant(0.0f)});
        halves.push_back(b_.Glsl(GLSLstd450PackHalf2x16, b_.Uint(), {pair}));
      }
      return {b_.Construct(b_.Uint(count), halves), Kind::kUint};
    }
    case Opcode::kF16toF32: {
      const Id source = read(1, Kind::kUint);
      Words values;
      for (uint32_t i = 0; i < count; ++i) {
        const Id half = b_.Extract(b_.Uint(), source, count, i);
        const Id pair = b_.Glsl(GLSLstd450UnpackHalf2x16, b_.Float(2), {half});
        values.push_back(b_.Extract(b_.Float(), pair, 2, 0));
      }
      return {b_.Construct(floats, values), Kind::kFloat};
    }
    case Opcode::kFtoI:
      return {ToInteger(read(1, Kind::kFloat), count, true), Kind::kUint};
    case Opcode::kFtoU:
      return {ToInteger(read(1, Kind::kFloat), count, false), Kind::kUint};
    default:
      return {ComputeInteger(instruction, count), Kind::kUint};
  }
}

Arithmetic::Value Arithmetic::ComputeSimple(const SimpleInstruction& simple,
                                            const Instruction& instruction, uint32_t count) {
  if (IsDerivative(instruction.opcode)) {
    if (program_.stage != Stage::kPixel) return {b_.Constant(0u, count), Kind::kUint};
    b_.Capability(spv::Capability::DerivativeControl);
  }
  Words operands;
  if (simple.op == Op::OpExtInst) operands = {b_.glsl(), simple.glsl};
  for (uint32_t i = 1; i < instruction.operand_count; ++i) {
    operands.push_back(Read(instruction, i, simple.source));
  }
  const Id value = b_.Emit(simple.op, operands_.TypeOf(simple.result, count), operands);
  if (simple.op == Op::OpFAdd || simple.op == Op::OpFMul) Exact(value);
  return {value, simple.result};
}

Id Arithmetic::ComputeInteger(const Instruction& instruction, uint32_t count) {
  const Id uints = b_.Uint(count);
  const auto read = [&](size_t operand) { return Read(instruction, operand, Kind::kUint); };
  switch (instruction.opcode) {
    case Opcode::kIMad:
    case Opcode::kUMad:
      return b_.Emit(Op::OpIAdd, uints, {b_.Emit(Op::OpIMul, uints, {read(1), read(2)}), read(3)});
    case Opcode::kIShl:
      return Shift(Op::OpShiftLeftLogical, read(1), read(2), count);
    case Opcode::kIShr:
      return Shift(Op::OpShiftRightArithmetic, read(1), read(2), count);
    case Opcode::kUShr:
      return Shift(Op::OpShiftRightLogical, read(1), read(2), count);
    case Opcode::kFirstBitHi:
      return FirstHighBit(read(1), count);
    case Opcode::kUBfe:
      return b_.Emit(
          Op::OpBitwiseAnd, uints,
          {Shift(Op::OpShiftRightLogical, read(3), read(2), count), LowBits(read(1), count)});
    case Opcode::kIBfe:
      return ExtractSigned(instruction, count);
    default:  // kBfi
      return InsertField(instruction, count);
  }
}

// Either result may be dropped, and each has a mask of its own.
void Arithmetic::EmitTwoResults(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  const Kind kind = instruction.opcode == Opcode::kSinCos ? Kind::kFloat : Kind::kUint;
  std::array<Id, 2> values{};
  // Both are computed first: a destination may be a source, too.
  for (size_t i = 0; i < 2; ++i) {
    const uint8_t mask = operands[i].mask;
    if (mask == 0) continue;
    const uint32_t count = std::popcount(mask);
    const Id left = operands_.Read(operands[2], mask, kind);
    if (instruction.opcode == Opcode::kSinCos) {
      values[i] = b_.Glsl(i == 0 ? GLSLstd450Sin : GLSLstd450Cos, b_.Float(count), {left});
      continue;
    }
    const Id right = operands_.Read(operands[3], mask, kind);
    if (instruction.opcode == Opcode::kUDiv) {
      values[i] = Divide(i == 0 ? Op::OpUDiv : Op::OpUMod, left, right, count);
    } else {
      values[i] = i == 0 ? HighProduct(left, right, count)
                         : b_.Emit(Op::OpIMul, b_.Uint(count), {left, right});
    }
  }
  for (size_t i = 0; i < 2; ++i) {
    if (values[i]) operands_.Write(operands[i], values[i], kind, instruction.saturate);
  }
}

// The guest's results depend on a product being rounded before it is added.
Id Arithmetic::Exact(Id value) {
  b_.Decorate(value, spv::Decoration::NoContraction);
  return value;
}

// Shift counts and field positions have five bits.
Id Arithmetic::Shift(Op op, Id value, Id amount, uint32_t count) {
  const Id type = b_.Uint(count);
  return b_.Emit(op, type,
                 {value, b_.Emit(Op::OpBitwiseAnd, type, {amount, b_.Constant(31u, count)})});
}

// `width` ones.
Id Arithmetic::LowBits(Id width, uint32_t count) {
  const Id one = b_.Constant(1u, count);
  return b_.Emit(Op::OpISub, b_.Uint(count),
                 {Shift(Op::OpShiftLeftLogical, one, width, count), one});
}

// The place of the highest bit that is set, counted from the top.
Id Arithmetic::FirstHighBit(Id value, uint32_t count) {
  const Id uints = b_.Uint(count);
  const Id from_below = b_.Glsl(GLSLstd450FindUMsb, uints, {value});
  const Id from_top = b_.Emit(Op::OpISub, uints, {b_.Constant(31u, count), from_below});
  const Id is_zero = b_.Emit(Op::OpIEqual, b_.Bool(count), {value, b_.Constant(0u, count)});
  return b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(kAllOnes, count), from_top});
}

// Moves the field to the top, where the sign is, and back.
Id Arithmetic::ExtractSigned(const Instruction& instruction, uint32_t count) {
  const Id uints = b_.Uint(count);
  const Id width = b_.Emit(Op::OpBitwiseAnd, uints,
                           {Read(instruction, 1, Kind::kUint), b_.Constant(31u, count)});
  const Id shifted = Shift(Op::OpShiftRightArithmetic, Read(instruction, 3, Kind::kUint),
                           Read(instruction, 2, Kind::kUint), count);
  const Id room = b_.Emit(Op::OpISub, uints, {b_.Constant(32u, count), width});
  const Id field = Shift(Op::OpShiftRightArithmetic,
                         Shift(Op::OpShiftLeftLogical, shifted, room, count), room, count);
  const Id is_empty = b_.Emit(Op::OpIEqual, b_.Bool(count), {width, b_.Constant(0u, count)});
  return b_.Emit(Op::OpSelect, uints, {is_empty, b_.Constant(0u, count), field});
}

Id Arithmetic::InsertField(const Instruction& instruction, uint32_t count) {
  const Id uints = b_.Uint(count);
  const Id offset = Read(instruction, 2, Kind::kUint);
  const Id field = Shift(Op::OpShiftLeftLogical, LowBits(Read(instruction, 1, Kind::kUint), count),
                         offset, count);
  const Id inserted =
      Shift(Op::OpShiftLeftLogical, Read(instruction, 3, Kind::kUint), offset, count);
  const Id kept = b_.Emit(Op::OpBitwiseAnd, uints,
                          {Read(instruction, 4, Kind::kUint), b_.Emit(Op::OpNot, uints, {field})});
  return b_.Emit(Op::OpBitwiseOr, uints,
                 {kept, b_.Emit(Op::OpBitwiseAnd, uints, {inserted, field})});
}

// Truncates, clamps to the type's range and turns NaN into 0.
Id Arithmetic::ToInteger(Id value, uint32_t count, bool is_signed) {
  const float lowest = is_signed ? -2147483648.0f : 0.0f;
  const float end = is_signed ? 2147483648.0f : 4294967296.0f;
  const uint32_t highest = is_signed ? 0x7FFFFFFF : kAllOnes;
  const Kind kind = is_signed ? Kind::kInt : Kind::kUint;
  const Id uints = b_.Uint(count);
  const Id bools = b_.Bool(count);
  const Id clamped =
      b_.Glsl(GLSLstd450NClamp, b_.Float(count),
              {value, b_.Constant(lowest, count), b_.Constant(std::nextafter(end, 0.0f), count)});
  const Id number = b_.Emit(is_signed ? Op::OpConvertFToS : Op::OpConvertFToU,
                            operands_.TypeOf(kind, count), {clamped});
  const Id is_above = b_.Emit(Op::OpFOrdGreaterThanEqual, bools, {value, b_.Constant(end, count)});
  const Id in_range = b_.Emit(
      Op::OpSelect, uints,
      {is_above, b_.Constant(highest, count), operands_.Cast(number, kind, Kind::kUint, count)});
  const Id is_nan = b_.Emit(Op::OpFUnordNotEqual, bools, {value, value});
  return b_.Emit(Op::OpSelect, uints, {is_nan, b_.Constant(0u, count), in_range});
}

Id Arithmetic::HighProduct(Id left, Id right, uint32_t count) {
  const Id uints = b_.Uint(count);
  const Id both =
      b_.Emit(Op::OpUMulExtended, b_.Type(Op::OpTypeStruct, {uints, uints}), {left, right});
  return b_.Emit(Op::OpCompositeExtract, uints, {both, 1});
}

// By zero: all ones.
Id Arithmetic::Divide(Op op, Id left, Id right, uint32_t count) {
  const Id uints = b_.Uint(count);
  const Id is_zero = b_.Emit(Op::OpIEqual, b_.Bool(count), {right, b_.Constant(0u, count)});
  const Id divisor = b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(1u, count), right});
  const Id result = b_.Emit(op, uints, {left, divisor});
  return b_.Emit(Op::OpSelect, uints, {is_zero, b_.Constant(kAllOnes, count), result});
}

}  // namespace platform::shader
