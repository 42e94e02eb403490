/*
 * Emits the SPIR-V that computes one instruction's value, nearly always as four floats. Result
 * picks a formula by opcode and builds short ones in place, while longer ones have their own
 * helpers. Nothing branches: both outcomes of a choice are computed and Choose selects between
 * them per component. UnlessZero underlies the reciprocals, roots and logarithms, and through
 * Logarithm also Power and Lighting. Each Source call reads the register anew, so a value needed
 * twice is kept in a local.
 */
#include "shader/model3/arithmetic.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <cfloat>

namespace platform::shader::model3 {
namespace {

using spv::Op;

constexpr uint32_t kX = 0, kY = 1, kZ = 2, kW = 3;

// Packs two bits per component, x lowest: SwizzleOf(kY, kZ, kX, kW) is 1 | 2 << 2 | 0 << 4 | 3 <<
// 6 = 201.
constexpr uint32_t SwizzleOf(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
  return x | y << 2 | z << 4 | w << 6;
}
constexpr uint32_t All(uint32_t component) {
  return SwizzleOf(component, component, component, component);
}
constexpr uint32_t Only(uint32_t component) { return 1u << component; }

}  // namespace

Id Arithmetic::Result() {
  switch (instruction_.opcode) {
    case Opcode::kAbs:
      return Call(GLSLstd450FAbs, Source(0));
    case Opcode::kAdd:
      return Apply(Op::OpFAdd, Source(0), Source(1));
    case Opcode::kSub:
      return Apply(Op::OpFSub, Source(0), Source(1));
    case Opcode::kMul:
      return Apply(Op::OpFMul, Source(0), Source(1));
    case Opcode::kMad:
      return Apply(Op::OpFAdd, Apply(Op::OpFMul, Source(0), Source(1)), Source(2));
    case Opcode::kLrp: {
      // Blends as from + s0 * (s1 - from): with 0.25, 8 and 4 that is 4 + 0.25 * 4 = 5.
      const Id from = Source(2);
      return Apply(Op::OpFAdd, Apply(Op::OpFMul, Source(0), Apply(Op::OpFSub, Source(1), from)),
                   from);
    }
    case Opcode::kFrc:
      return Call(GLSLstd450Fract, Source(0));
    case Opcode::kMin:
      return Call(GLSLstd450FMin, Source(0), Source(1));
    case Opcode::kMax:
      return Call(GLSLstd450FMax, Source(0), Source(1));
    case Opcode::kSgn:
      return Call(GLSLstd450FSign, Source(0));
    case Opcode::kSlt:
      return Choose(Test(Op::OpFOrdLessThan, Source(0), Source(1)), Number(1), Number(0));
    case Opcode::kSge:
      return Choose(Test(Op::OpFOrdGreaterThanEqual, Source(0), Source(1)), Number(1), Number(0));
    case Opcode::kCmp:
      // The comparison is ordered, so a NaN takes the third source; -0 counts as 0 and takes the
      // second.
      return Choose(Test(Op::OpFOrdGreaterThanEqual, Source(0), Number(0)), Source(1), Source(2));
    case Opcode::kSetp:
      return Compare();
    case Opcode::kMova:
      // Rounds to the nearest integer, halves upwards: 2.5 gives 3 and -2.5 gives -2. The
      // conversion alone cuts towards 0, so without Floor -1.2 + 0.5 = -0.7 would end at 0 instead
      // of -1. The result is four integers, not floats.
      return b_.Emit(Op::OpConvertFToS, b_.Int(4),
                     {Call(GLSLstd450Floor, Apply(Op::OpFAdd, Source(0), Number(0.5f)))});

    case Opcode::kRcp: {
      const Id value = ScalarSource(0);
      return UnlessZero(value, Apply(Op::OpFDiv, Number(1), value), FLT_MAX);
    }
    case Opcode::kRsq:
      // The absolute value comes first because an inverse root is undefined below 0: -4 gives 0.5.
      return ReciprocalRoot(Call(GLSLstd450FAbs, ScalarSource(0)));
    case Opcode::kExp:
    case Opcode::kExpp:
      return Call(GLSLstd450Exp2, ScalarSource(0));
    case Opcode::kLog:
    case Opcode::kLogp:
      return Logarithm(ScalarSource(0));
    case Opcode::kPow:
      return Power(ScalarSource(0), ScalarSource(1));
    case Opcode::kSincos: {
      const Id angle = ScalarSource(0);
      // Cosine lands in x, sine in y and the components after it.
      return Merge(b_, vector_, Call(GLSLstd450Cos, angle), Only(kX), Call(GLSLstd450Sin, angle));
    }

    case Opcode::kDp2add:
      return Apply(Op::OpFAdd, Dot(Source(0), Source(1), 2), ScalarSource(2));
    case Opcode::kDp3:
      return Dot(Source(0), Source(1), 3);
    case Opcode::kDp4:
      return Dot(Source(0), Source(1), 4);
    case Opcode::kNrm: {
      const Id value = Source(0);
      // The length comes from x, y and z, but w is scaled too: (3, 0, 4, 10) has the dot product
      // 25 and becomes (0.6, 0, 0.8, 2). A zero vector stays zero, as 0 * FLT_MAX is 0.
      return Apply(Op::OpFMul, value, ReciprocalRoot(Dot(value, value, 3)));
    }
    case Opcode::kM3x2:
    case Opcode::kM3x3:
    case Opcode::kM3x4:
    case Opcode::kM4x3:
    case Opcode::kM4x4:
      return Matrix();
    case Opcode::kCrs:
      return Cross();
    case Opcode::kLit:
      return Lighting();
    case Opcode::kDst:
      return Distance();

    case Opcode::kDsx:
      return b_.Emit(Op::OpDPdx, vector_, {Source(0)});
    case Opcode::kDsy:
      return b_.Emit(Op::OpDPdy, vector_, {Source(0)});
    case Opcode::kTexld:
    case Opcode::kTexldd:
    case Opcode::kTexldl:
      return Sample();
    case Opcode::kMov:
    default:
      return Source(0);
  }
}

Id Arithmetic::Compare() {
  // Ordered by control value from kGt on, so the order must not change. HasValidControl keeps a
  // comparing instruction's control between kGt and kLe. Inequality is the unordered one: a NaN
  // differs from everything and fails the other five.
  constexpr Op kComparisons[] = {
      Op::OpFOrdGreaterThan, Op::OpFOrdEqual,      Op::OpFOrdGreaterThanEqual,
      Op::OpFOrdLessThan,    Op::OpFUnordNotEqual, Op::OpFOrdLessThanEqual,
  };
  const uint32_t index = instruction_.control - static_cast<uint32_t>(tokens::Comparison::kGt);
  return Test(kComparisons[index], Source(0), Source(1));
}

Id Arithmetic::ScalarSource(uint32_t index) { return Swizzle(b_, vector_, Source(index), All(kW)); }

Id Arithmetic::Choose(Id condition, Id when_true, Id when_false) {
  return b_.Emit(Op::OpSelect, vector_, {condition, when_true, when_false});
}

// Magnitudes below FLT_MIN count as zero, denormals included: the reciprocal of 1e-39 would exceed
// FLT_MAX. The result is computed in any case, and the selection drops its infinity.
Id Arithmetic::UnlessZero(Id value, Id result, float limit) {
  const Id is_zero = Test(Op::OpFOrdLessThan, Call(GLSLstd450FAbs, value), Number(FLT_MIN));
  return Choose(is_zero, Number(limit), result);
}

Id Arithmetic::Dot(Id a, Id b, uint32_t components) {
  const auto leading = [&](Id vector) {
    Words operands{vector, vector, kX, kY, kZ, kW};
    // Cuts the index list to the leading components: for 3 it leaves x, y, z, matching the
    // three-float result type.
    operands.resize(2 + components);
    return b_.Emit(Op::OpVectorShuffle, b_.Float(components), operands);
  };
  return Spread(b_, b_.Emit(Op::OpDot, b_.Float(), {leading(a), leading(b)}));
}

Id Arithmetic::ReciprocalRoot(Id value) {
  return UnlessZero(value, Call(GLSLstd450InverseSqrt, value), FLT_MAX);
}

// Works on the magnitude, so -8 gives 3.
Id Arithmetic::Logarithm(Id value) {
  return UnlessZero(value, Call(GLSLstd450Log2, Call(GLSLstd450FAbs, value)), -FLT_MAX);
}

// Computes 2 to the power of exponent * log2(|base|), so -2 to the 3rd gives 8. The finite
// logarithm of 0 matters: -FLT_MAX * 0 is a zero and 0 to the 0th gives 1, where an infinity would
// give NaN.
Id Arithmetic::Power(Id base, Id exponent) {
  return Call(GLSLstd450Exp2, Apply(Op::OpFMul, Logarithm(base), exponent));
}

Id Arithmetic::Matrix() {
  const Opcode opcode = instruction_.opcode;
  const uint32_t columns = opcode == Opcode::kM4x3 || opcode == Opcode::kM4x4 ? 4 : 3;
  const Id value = Source(0);
  Id result = Number(0);
  for (uint32_t row = 0; row < RowsOf(opcode); ++row) {
    // Row n of the matrix is the register n places after the second source. ReadOperand has
    // checked that they all exist.
    const Id product = Dot(value, registers_.Read(instruction_.sources[1], row), columns);
    // Components past the last row keep the initial 0, so kM3x2 gives (row 0, row 1, 0, 0).
    result = Merge(b_, vector_, product, Only(row), result);
  }
  return result;
}

Id Arithmetic::Cross() {
  const Id a = Source(0);
  const Id b = Source(1);
  const auto product = [&](Id first, Id second) {
    return Apply(Op::OpFMul, Swizzle(b_, vector_, first, SwizzleOf(kY, kZ, kX, kW)),
                 Swizzle(b_, vector_, second, SwizzleOf(kZ, kX, kY, kW)));
  };
  // This is a.yzx * b.zxy - b.yzx * a.zxy: (1, 0, 0) and (0, 1, 0) give (0, 0, 1). For finite
  // input w cancels to 0.
  return Apply(Op::OpFSub, product(a, b), product(b, a));
}

// (1, diffuse, specular, 1) from (n·l, n·h, nothing, exponent).
Id Arithmetic::Lighting() {
  constexpr float kLargestExponent = 127.9961f;
  const Id value = Source(0);
  const Id facing = Swizzle(b_, vector_, value, All(kX));
  const Id halfway = Swizzle(b_, vector_, value, All(kY));
  const Id exponent = b_.Glsl(
      GLSLstd450FClamp, vector_,
      {Swizzle(b_, vector_, value, All(kW)), Number(-kLargestExponent), Number(kLargestExponent)});
  // Power ignores the sign of its base, so without this test a negative n·h would still give a
  // highlight.
  const Id specular =
      Choose(Test(Op::OpFOrdGreaterThan, halfway, Number(0)), Power(halfway, exponent), Number(0));
  // One test on n·l gates both terms, so a surface facing away gets no highlight either. Input
  // (0.5, 0.5, 0, 2) ends as (1, 0.5, 0.25, 1), and with n·l = -0.5 as (1, 0, 0, 1).
  const Id lit = Choose(Test(Op::OpFOrdGreaterThan, facing, Number(0)),
                        Merge(b_, vector_, specular, Only(kZ), facing), Number(0));
  return Merge(b_, vector_, lit, Only(kY) | Only(kZ), Number(1));
}

// (1, a.y * b.y, a.z, b.w)
Id Arithmetic::Distance() {
  return Apply(Op::OpFMul, Merge(b_, vector_, Source(0), Only(kY) | Only(kZ), Number(1)),
               Merge(b_, vector_, Source(1), Only(kY) | Only(kW), Number(1)));
}

// The driver ignores the coordinates that a texture has no use for, but not such gradients.
Id Arithmetic::Sample() {
  using Operands = spv::ImageOperandsMask;
  const tokens::OperandToken sampler = instruction_.sources[1].token;
  Id coordinates = Source(0);
  // Taken before the projection divides the coordinates, since w also carries the level of detail
  // or the bias.
  const Id w = Component(b_, coordinates, kW);
  if (instruction_.control == tokens::kProjected) {
    coordinates = Apply(Op::OpFDiv, coordinates, Spread(b_, w));
  }
  const auto gradient = [&](uint32_t index) {
    const Id value = Source(index);
    // SPIR-V wants as many gradient components as the image has dimensions: two for 2D, three for
    // cubes and volumes.
    return registers_.TypeOfSampler(sampler.number) == tokens::TextureType::k2D
               ? b_.Emit(Op::OpVectorShuffle, b_.Float(2), {value, value, kX, kY})
               : b_.Emit(Op::OpVectorShuffle, b_.Float(3), {value, value, kX, kY, kZ});
  };

  Words how;
  if (instruction_.opcode == Opcode::kTexldl) {
    how = {static_cast<uint32_t>(Operands::Lod), w};
  } else if (instruction_.opcode == Opcode::kTexldd) {
    how = {static_cast<uint32_t>(Operands::Grad), gradient(2), gradient(3)};
  } else if (instruction_.control == tokens::kBiased) {
    how = {static_cast<uint32_t>(Operands::Bias), w};
  }
  // Goes in front of the optional operands, so a plain kTexld ends after the coordinates without a
  // mask word.
  how.insert(how.begin(), {registers_.ReadSampler(sampler.number), coordinates});
  // Bias is allowed only with the implicit form, Lod and Grad only with the explicit one.
  // HasValidControl leaves kBiased to kTexld, so the pairs match.
  const Op op = instruction_.opcode == Opcode::kTexld ? Op::OpImageSampleImplicitLod
                                                      : Op::OpImageSampleExplicitLod;
  // The sampler operand's swizzle reorders the fetched texel, not the coordinates.
  return Swizzle(b_, vector_, b_.Emit(op, vector_, how), sampler.swizzle());
}

}  // namespace platform::shader::model3
