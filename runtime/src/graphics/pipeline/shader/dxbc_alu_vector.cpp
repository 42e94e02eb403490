// The vector half of an ALU instruction. It computes into the scratch temporary, and only the
// components that the result uses. A comparison's all ones AND 1.0 is the guest's 1.0.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using enum AluVectorOpcode;

constexpr uint32_t kX = 0b0001;
constexpr uint32_t kY = 0b0010;
constexpr uint32_t kZ = 0b0100;
constexpr uint32_t kW = 0b1000;

// What an operation reads of a source when the components `used` are wanted of it.
uint32_t GetNeededComponents(AluVectorOpcode opcode, uint32_t source, uint32_t used) {
  const uint32_t readable = GetAluOpcodeInfo(opcode).source_masks[source];
  switch (opcode) {
    // These merge the components of a source into one value or one decision, so what they read
    // does not depend on which results are wanted.
    case kDp4:
    case kDp3:
    case kDp2Add:
    case kMax4:
    case kKillEq:
    case kKillGt:
    case kKillGe:
    case kKillNe:
      return readable;
    case kCube:
      // EmitCube takes z, x and y from these three components of zzxy. The second one repeats z,
      // and the other source is not read at all.
      return source == 0 ? kX | kZ | kW : 0;
    case kSetpEqPush:
    case kSetpNePush:
    case kSetpGtPush:
    case kSetpGePush:
      // The w components decide the predicate and are needed even if no result is stored; the x
      // components serve the value alone.
      return used ? readable : readable & kW;
    case kMaxA:
      // a.w goes to a0 even where w is not among the results.
      return source == 0 ? used | kW : used & readable;
    default:
      return used & readable;
  }
}

}  // namespace

// Returns where the result lies: v by component, or v.x() for operations with a single value.
// OnAluInstruction stores it after the scalar half has run, so that half must leave
// system_.scratch alone.
DxbcSrcOperand DxbcShaderTranslator::EmitAluVectorOp(const UcodeAluInfo& alu, uint8_t pending_eM) {
  const AluVectorOpcode opcode = alu.vector_opcode;
  const Reg& v = system_.scratch;
  const uint32_t used = alu.vector_and_constant_result.GetUsedResultChannels();
  // Without a used result, an operation is still emitted if it changes state, as the predicate
  // pushes do.
  if (!used && !GetAluOpcodeInfo(opcode).changed_state) return v;

  const DxbcTempScope operand_scope(temps_);
  const auto load = [&](uint32_t i) {
    return LoadGuestOperand(alu.vector_operands[i], GetNeededComponents(opcode, i, used));
  };
  const Src a = load(0);
  const Src b = load(1);
  const Src c = load(2);
  const uint32_t same = alu.vector_operands[0].CompareComponents(alu.vector_operands[1]);
  const Reg value = v.Mask(used);

  const auto set = [&](Comparison comparison) {
    EmitCompare(value, comparison, a, b);
    a_.EmitAnd(value, v, 1.0f);
    return v;
  };
  // Takes b where a passes against 0, and c elsewhere.
  const auto select = [&](Comparison comparison) {
    EmitCompare(value, comparison, a, 0.0f);
    a_.EmitMovc(value, v, b, c);
    return v;
  };
  const auto push = [&](Comparison comparison) {
    EmitPredicatePush(comparison, used != 0, a, b);
    return v.x();
  };
  const auto kill = [&](Comparison comparison) {
    EmitVectorKill(comparison, a, b, pending_eM);
    // The kill leaves all ones or 0 in v.x(); a stored result needs 1.0 or 0.0 instead.
    if (used) a_.EmitAnd(v.x(), v.x(), 1.0f);
    return v.x();
  };

  using enum Comparison;
  switch (opcode) {
    case kAdd:
      a_.EmitAdd(value, a, b);
      return v;
    case kMul:
      EmitGuestMul(value, a, b, same);
      return v;
    case kMad:
      EmitGuestMul(value, a, b, same);
      a_.EmitAdd(value, v, c);
      return v;
    case kMax:
    case kMin:
      EmitGuestMinMax(value, opcode == kMax, a, b, same);
      return v;
    case kMaxA:
      // With no result used the mask is empty and this emits nothing; the load of a0 remains.
      EmitGuestMinMax(value, true, a, b, same);
      EmitAddressLoad(a.w(), true);
      return v;

    case kFrc:
      a_.EmitFrc(value, a);
      return v;
    case kTrunc:
      a_.EmitRoundZ(value, a);
      return v;
    case kFloor:
      a_.EmitRoundNi(value, a);
      return v;

    case kSeq:
      return set(kEqual);
    case kSgt:
      return set(kGreater);
    case kSge:
      return set(kGreaterEqual);
    case kSne:
      return set(kNotEqual);
    case kCndEq:
      return select(kEqual);
    case kCndGe:
      return select(kGreaterEqual);
    case kCndGt:
      return select(kGreater);
    case kSetpEqPush:
      return push(kEqual);
    case kSetpNePush:
      return push(kNotEqual);
    case kSetpGtPush:
      return push(kGreater);
    case kSetpGePush:
      return push(kGreaterEqual);
    case kKillEq:
      return kill(kEqual);
    case kKillGt:
      return kill(kGreater);
    case kKillGe:
      return kill(kGreaterEqual);
    case kKillNe:
      return kill(kNotEqual);

    case kDp4:
      EmitDotProduct(4, a, b, same);
      return v.x();
    case kDp3:
      EmitDotProduct(3, a, b, same);
      return v.x();
    case kDp2Add:
      EmitDotProduct(2, a, b, same);
      a_.EmitAdd(v.x(), v.x(), c.x());
      return v.x();
    case kMax4:
      EmitMax4(a);
      return v.x();
    case kCube:
      EmitCube(a);
      return v;
    case kDst:
      if (used & kX) a_.EmitMov(v.x(), 1.0f);
      if (used & kY) EmitGuestMul(v.y(), a.y(), b.y(), same);
      if (used & kZ) a_.EmitMov(v.z(), a.z());
      if (used & kW) a_.EmitMov(v.w(), b.w());
      return v;
  }
  EmitTranslationError("Unknown ALU vector operation", true);
  a_.EmitMov(v, 0.0f);
  return v;
}

// A dot product is made of single steps: the host's own know neither the guest's rule of zero nor
// the order of its sum.
void DxbcShaderTranslator::EmitDotProduct(uint32_t count, const Src& a, const Src& b,
                                          uint32_t same_components) {
  const Reg& v = system_.scratch;
  EmitGuestMul(v.Mask(dxbc::FirstComponents(count)), a, b, same_components);
  // Adds from the left, ((x + y) + z) + w, collecting in x. For (1, 2, 3) and (4, 5, 6) the
  // products are 4, 10 and 18, and x becomes 14, then 32.
  for (uint32_t i = 1; i < count; ++i) a_.EmitAdd(v.x(), v.x(), v[i]);
}

// From direction.zzxy to (t, s, twice the major axis, face). Ties go to z, then to y.
void DxbcShaderTranslator::EmitCube(const Src& direction) {
  const Reg& v = system_.scratch;
  const Src x = direction.z();
  const Src y = direction.w();
  const Src z = direction.x();
  const Reg is_negative = v.w();

  // Both comparisons must hold for z to be the major axis. For x, y, z = 1, 2, -4 they do, and the
  // result is t = -2, s = -1, -8 and face 5.
  a_.EmitGe(v["xy"], Abs(z), Abs(direction["zw"]));
  a_.EmitAnd(v.x(), v.x(), v.y());
  a_.EmitIfNz(v.x());
  a_.EmitLt(is_negative, z, 0.0f);
  a_.EmitMov(v.x(), -y);
  a_.EmitMovc(v.y(), is_negative, -x, x);
  a_.EmitMul(v.z(), 2.0f, z);
  // The face replaces is_negative, which lives in the same component, so it has to be written last
  // in its branch.
  a_.EmitMovc(v.w(), is_negative, 5.0f, 4.0f);
  a_.EmitElse();

  // Here z is smaller than x or y, so comparing these two is enough.
  a_.EmitGe(v.x(), Abs(y), Abs(x));
  a_.EmitIfNz(v.x());
  a_.EmitLt(is_negative, y, 0.0f);
  a_.EmitMovc(v.x(), is_negative, -z, z);
  a_.EmitMov(v.y(), x);
  a_.EmitMul(v.z(), 2.0f, y);
  a_.EmitMovc(v.w(), is_negative, 3.0f, 2.0f);
  a_.EmitElse();

  a_.EmitLt(is_negative, x, 0.0f);
  a_.EmitMov(v.x(), -y);
  a_.EmitMovc(v.y(), is_negative, z, -z);
  a_.EmitMul(v.z(), 2.0f, x);
  // The mask of the sign AND 1.0 gives face 1 for negative x and face 0 otherwise.
  a_.EmitAnd(v.w(), is_negative, 1.0f);
  a_.EmitEndIf();
  a_.EmitEndIf();
}

void DxbcShaderTranslator::EmitMax4(const Src& a) {
  const Reg largest = system_.scratch.x();
  // Components that the swizzle repeats are compared once: xxyy leaves x and y, and so a single
  // max.
  uint32_t components = dxbc::SwizzleMask(a.swizzle);
  const auto next = [&] {
    Src component = a;
    component.swizzle = dxbc::Replicate(std::countr_zero(components));
    components &= components - 1;
    return component;
  };
  const Src first = next();
  // The first component is already taken out of the mask here, so an empty mask means that there
  // was just one and a move is enough.
  components ? a_.EmitMax(largest, first, next()) : a_.EmitMov(largest, first);
  while (components) a_.EmitMax(largest, largest, next());
}

// Guests count in a register how many of their nested conditions have failed.
//   p0 = a.w == 0 && b.w passes
//   value = a.x == 0 && b.x passes ? 0 : a.x + 1
void DxbcShaderTranslator::EmitPredicatePush(Comparison comparison, bool has_value, const Src& a,
                                             const Src& b) {
  const Reg& v = system_.scratch;
  // x and y now say whether a.x and a.w are 0; z and w will say whether b.x and b.w pass. Without
  // a value, the y and w tests suffice.
  a_.EmitEq(has_value ? v["xy"] : v.y(), a["xw"], 0.0f);
  EmitCompare(has_value ? v["zw"] : v.w(), comparison, b["xxxw"], 0.0f);
  a_.EmitAnd(system_.predicate, v.y(), v.w());
  if (!has_value) return;
  a_.EmitAnd(v.x(), v.x(), v.z());
  // The 1 added below turns -1 into 0, so one addition serves both cases: a.x = 0 with a failed
  // test gives 1, and a.x = 2 gives 3 whatever b is.
  a_.EmitMovc(v.x(), v.x(), -1.0f, a.x());
  a_.EmitAdd(v.x(), v.x(), 1.0f);
}

// Kills the pixel when any component passes.
void DxbcShaderTranslator::EmitVectorKill(Comparison comparison, const Src& a, const Src& b,
                                          uint8_t pending_eM) {
  const Reg& v = system_.scratch;
  EmitCompare(v, comparison, a, b);
  // Folds four components into two and then into one, so that v.x() is nonzero if one or more
  // passed.
  a_.EmitOr(v["xy"], v["xy"], v["zw"]);
  a_.EmitOr(v.x(), v.x(), v.y());
  EmitConditionalPixelKill(v.x(), pending_eM);
}

}  // namespace zub::graphics
