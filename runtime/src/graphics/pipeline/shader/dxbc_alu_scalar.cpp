// The scalar half of an ALU instruction. Its value becomes the previous scalar, ps, which later
// instructions can read: so it is computed even where no result takes it.

#include <cfloat>
#include <limits>

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr uint32_t kSignBit = 0x80000000;

}  // namespace

void DxbcShaderTranslator::EmitAluScalarOp(const UcodeAluInfo& alu, uint8_t pending_eM) {
  using enum AluScalarOpcode;
  using enum Comparison;
  const AluScalarOpcode opcode = alu.scalar_opcode;
  const Reg& ps = system_.previous_scalar;
  const Reg& p0 = system_.predicate;

  // The two values are those of one operand, or of two.
  const DxbcTempScope operand_scope(temps_);
  const auto load = [&](uint32_t i) {
    const UcodeOperand& operand = alu.scalar_operands[i];
    const uint32_t count = i < alu.scalar_operand_count ? operand.component_count : 0;
    return LoadGuestOperand(operand, dxbc::FirstComponents(count));
  };
  const Src first = load(0);
  const Src a = first.x();
  const Src b = alu.scalar_operand_count == 2 ? load(1).x() : first.y();
  const uint32_t same = alu.scalar_operand_count == 1 && a.swizzle == b.swizzle ? ps.mask : 0;

  const auto set = [&](Comparison comparison) {
    EmitCompare(ps, comparison, a, 0.0f);
    a_.EmitAnd(ps, ps, 1.0f);
  };
  const auto set_predicate = [&](Comparison comparison) {
    EmitCompare(p0, comparison, a, 0.0f);
    a_.EmitMovc(ps, p0, 0.0f, 1.0f);
  };
  const auto kill = [&](Comparison comparison, float reference) {
    EmitCompare(ps, comparison, a, reference);
    EmitConditionalPixelKill(ps, pending_eM);
    a_.EmitAnd(ps, ps, 1.0f);
  };

  switch (opcode) {
    case kRetainPrev:
      return;

    case kAdds:
    case kAddsc0:
    case kAddsc1:
      return a_.EmitAdd(ps, a, b);
    case kSubs:
    case kSubsc0:
    case kSubsc1:
      return a_.EmitAdd(ps, a, -b);
    case kMuls:
    case kMulsc0:
    case kMulsc1:
      return EmitGuestMul(ps, a, b, same);
    case kAddsPrev:
      return a_.EmitAdd(ps, a, ps);
    case kSubsPrev:
      return a_.EmitAdd(ps, a, -ps);
    case kMulsPrev:
      return EmitGuestMul(ps, a, ps, 0);
    case kMulsPrev2:
      return EmitMulByPreviousScalarIfLit(a, b);

    case kMaxs:
    case kMins:
      return EmitGuestMinMax(ps, opcode == kMaxs, a, b, same);
    case kMaxAs:
    case kMaxAsf:
      EmitGuestMinMax(ps, true, a, b, same);
      return EmitAddressLoad(a, opcode == kMaxAs);

    case kFrcs:
      return a_.EmitFrc(ps, a);
    case kTruncs:
      return a_.EmitRoundZ(ps, a);
    case kFloors:
      return a_.EmitRoundNi(ps, a);
    case kSqrt:
      return a_.EmitSqrt(ps, a);
    case kSin:
      return a_.EmitSinCos(ps, dxbc::kNull, a);
    case kCos:
      return a_.EmitSinCos(dxbc::kNull, ps, a);
    case kExp:
      return a_.EmitExp(ps, a);
    case kLog:
      return a_.EmitLog(ps, a);
    case kLogc: {
      const DxbcScratch t(temps_);
      a_.EmitLog(ps, a);
      a_.EmitEq(t.x(), ps, -kInfinity);
      return a_.EmitMovc(ps, t.x(), -FLT_MAX, ps);
    }
    case kRcp:
      return a_.EmitRcp(ps, a);
    case kRcpc:
      a_.EmitRcp(ps, a);
      return EmitClampedInfinity();
    case kRcpf:
      a_.EmitRcp(ps, a);
      return EmitFlushedInfinity();
    case kRsq:
      return a_.EmitRsq(ps, a);
    case kRsqc:
      a_.EmitRsq(ps, a);
      return EmitClampedInfinity();
    case kRsqf:
      a_.EmitRsq(ps, a);
      return EmitFlushedInfinity();

    case kSeqs:
      return set(kEqual);
    case kSgts:
      return set(kGreater);
    case kSges:
      return set(kGreaterEqual);
    case kSnes:
      return set(kNotEqual);

    // The value is the count of failed conditions, see EmitPredicatePush; p0 says that it is 0.
    case kSetpEq:
      return set_predicate(kEqual);
    case kSetpNe:
      return set_predicate(kNotEqual);
    case kSetpGt:
      return set_predicate(kGreater);
    case kSetpGe:
      return set_predicate(kGreaterEqual);
    case kSetpInv:
      a_.EmitEq(ps, a, 0.0f);
      a_.EmitMovc(ps, ps, 1.0f, a);
      a_.EmitEq(p0, a, 1.0f);
      return a_.EmitMovc(ps, p0, 0.0f, ps);
    case kSetpPop:
      a_.EmitAdd(ps, a, -1.0f);
      a_.EmitGe(p0, 0.0f, ps);
      return a_.EmitMovc(ps, p0, 0.0f, ps);
    case kSetpClr:
      a_.EmitMov(ps, FLT_MAX);
      return a_.EmitMov(p0, 0);
    case kSetpRstr:
      a_.EmitEq(p0, a, 0.0f);
      return a_.EmitMovc(ps, p0, 0.0f, a);

    case kKillsEq:
      return kill(kEqual, 0.0f);
    case kKillsGt:
      return kill(kGreater, 0.0f);
    case kKillsGe:
      return kill(kGreaterEqual, 0.0f);
    case kKillsNe:
      return kill(kNotEqual, 0.0f);
    case kKillsOne:
      return kill(kEqual, 1.0f);
  }
  EmitTranslationError("Unknown ALU scalar operation", true);
  a_.EmitMov(ps, 0.0f);
}

// Infinity is found by its bits: a driver may drop the absolute value of a root, forgetting -0.
// As an integer the largest float is infinity minus one, and true is minus one.
void DxbcShaderTranslator::EmitClampedInfinity() {
  const Reg& ps = system_.previous_scalar;
  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), ps, ~kSignBit);
  a_.EmitIEq(t.x(), t.x(), kInfinity);
  a_.EmitIAdd(ps, ps, t.x());
}

// Infinity becomes the zero of its sign.
void DxbcShaderTranslator::EmitFlushedInfinity() {
  const Reg& ps = system_.previous_scalar;
  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), ps, ~kSignBit);
  a_.EmitINe(t.x(), t.x(), kInfinity);
  a_.EmitOr(t.x(), t.x(), kSignBit);
  a_.EmitAnd(ps, ps, t.x());
}

// The step between log and exp of a specular power: ps is a logarithm, and b says whether the light
// reaches the surface. Where it does not, the result is so small that exp makes 0 of it.
void DxbcShaderTranslator::EmitMulByPreviousScalarIfLit(const Src& a, const Src& b) {
  const Reg& ps = system_.previous_scalar;
  const DxbcScratch t(temps_);
  a_.EmitNe(t.x(), ps, -FLT_MAX);
  a_.EmitGe(t.y(), -Abs(ps), -FLT_MAX);
  a_.EmitAnd(t.x(), t.x(), t.y());
  a_.EmitGe(t.y(), -Abs(b), -FLT_MAX);
  a_.EmitAnd(t.x(), t.x(), t.y());
  a_.EmitLt(t.y(), 0.0f, b);
  a_.EmitAnd(t.x(), t.x(), t.y());
  a_.EmitIfNz(t.x());
  EmitGuestMul(ps, a, ps, 0);
  a_.EmitElse();
  a_.EmitMov(ps, -FLT_MAX);
  a_.EmitEndIf();
}

}  // namespace zub::graphics
