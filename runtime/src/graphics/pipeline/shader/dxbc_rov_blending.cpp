// Blending in the pixel shader: an interpreter of the guest's blend control word, which has the
// same fields for the colour in its low half and for the alpha in its high one.

#include "dxbc_rov.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using xenos::BlendFactor;

constexpr uint32_t kFactorWidth = 5;
constexpr uint32_t kSourceFactorShift = 0;
constexpr uint32_t kDestFactorShift = 8;
// The bits of a xenos::BlendOp, each with a meaning of its own.
constexpr uint32_t kNegateDestOrMax = 1u << 5;
constexpr uint32_t kMinOrMax = 1u << 6;
constexpr uint32_t kNegateSource = 1u << 7;

// The source, the destination and the constant have four factors each, in this order.
struct FactorInput {
  enum : uint32_t { kColor, kOneMinusColor, kAlpha, kOneMinusAlpha };

  uint32_t Code(uint32_t which) const { return static_cast<uint32_t>(first) + which; }

  BlendFactor first;
  DxbcRegister value;
};

std::array<FactorInput, 3> FactorInputs(const DxbcRegister& source, const DxbcRegister& dest,
                                        DxbcBindings& bindings) {
  return {
      {{BlendFactor::kSourceColor, source},
       {BlendFactor::kDestColor, dest},
       {BlendFactor::kConstantColor, bindings.System(&SystemConstants::yv_edram_blend_constant)}}};
}

}  // namespace

// `color` has what is stored, of which the half is replaced.
void DxbcShaderTranslator::EmitRovBlend(uint32_t target, const rov::Half& half, const Reg& color) {
  const Reg& source = system_.colors[target];
  const Reg dest = color.Mask(half.mask);
  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), RovBlendControl(target), kMinOrMax << half.control_shift);
  a_.EmitIfZ(t.x());
  EmitRovWeightedSum(target, half, dest);
  a_.EmitElse();

  a_.EmitAnd(t.x(), RovBlendControl(target), kNegateDestOrMax << half.control_shift);
  a_.EmitIfNz(t.x());
  a_.EmitMax(dest, source, dest);
  a_.EmitElse();
  a_.EmitMin(dest, source, dest);
  a_.EmitEndIf();
  a_.EmitEndIf();
}

// A term whose factor is zero is left out, so that infinity and NaN in it do no harm.
void DxbcShaderTranslator::EmitRovWeightedSum(uint32_t target, const rov::Half& half,
                                              const Reg& dest) {
  const Reg control = RovBlendControl(target);
  const uint32_t shift = half.control_shift;
  const DxbcTempScope scope(temps_);
  const Reg t = temps_.Push().x();
  const Reg source_term = temps_.Push().Mask(half.mask);
  const Reg dest_term = temps_.Push().Mask(half.mask);

  a_.EmitUBfe(t, kFactorWidth, kSourceFactorShift + shift, control);
  a_.EmitIfNz(t);
  EmitRovBlendTerm(target, half, dest, t, system_.colors[target], source_term);
  a_.EmitAnd(t, control, kNegateSource << shift);
  a_.EmitMovc(source_term, t, -source_term, source_term);
  a_.EmitElse();
  a_.EmitMov(source_term, 0.0f);
  a_.EmitEndIf();

  a_.EmitUBfe(t, kFactorWidth, kDestFactorShift + shift, control);
  a_.EmitIfNz(t);
  EmitRovBlendTerm(target, half, dest, t, dest, dest_term);
  a_.EmitAnd(t, control, kNegateDestOrMax << shift);
  a_.EmitMovc(t, t, -1.0f, 1.0f);
  a_.EmitMad(dest, dest_term, t, source_term);
  a_.EmitElse();
  a_.EmitMov(dest, source_term);
  a_.EmitEndIf();
  EmitRovClamp(target, dest);
}

// Fixed-point hardware cannot hold a factor or a product outside its range.
void DxbcShaderTranslator::EmitRovBlendTerm(uint32_t target, const rov::Half& half, const Reg& dest,
                                            const Src& code, const Reg& value, const Reg& term) {
  const Reg& source = system_.colors[target];
  a_.EmitSwitch(code);
  if (half.mask == rov::kAlpha.mask) {
    EmitRovBlendAlphaFactor(source, dest, term);
  } else {
    EmitRovBlendColorFactor(source, dest, term);
  }
  a_.EmitDefault();
  a_.EmitMov(term, 0.0f);
  a_.EmitBreak();
  a_.EmitEndSwitch();

  EmitRovClampIfFixedPoint(target, half, term);
  a_.EmitMul(term, value, term);
  EmitRovClampIfFixedPoint(target, half, term);
}

void DxbcShaderTranslator::EmitRovBlendColorFactor(const Reg& source, const Reg& dest,
                                                   const Reg& factor) {
  a_.EmitCase(BlendFactor::kOne);
  a_.EmitMov(factor, 1.0f);
  a_.EmitBreak();
  for (const FactorInput& input : FactorInputs(source, dest, bindings_)) {
    a_.EmitCase(input.Code(FactorInput::kColor));
    a_.EmitMov(factor, input.value);
    a_.EmitBreak();
    a_.EmitCase(input.Code(FactorInput::kOneMinusColor));
    a_.EmitAdd(factor, 1.0f, -input.value);
    a_.EmitBreak();
    a_.EmitCase(input.Code(FactorInput::kAlpha));
    a_.EmitMov(factor, input.value.w());
    a_.EmitBreak();
    a_.EmitCase(input.Code(FactorInput::kOneMinusAlpha));
    a_.EmitAdd(factor, 1.0f, -input.value.w());
    a_.EmitBreak();
  }
  a_.EmitCase(BlendFactor::kSourceAlphaSaturate);
  a_.EmitAdd(factor.x(), 1.0f, -dest.w());
  a_.EmitMin(factor, source.w(), factor.x());
  a_.EmitBreak();
}

void DxbcShaderTranslator::EmitRovBlendAlphaFactor(const Reg& source, const Reg& dest,
                                                   const Reg& factor) {
  a_.EmitCase(BlendFactor::kOne);
  a_.EmitCase(BlendFactor::kSourceAlphaSaturate);
  a_.EmitMov(factor, 1.0f);
  a_.EmitBreak();
  for (const FactorInput& input : FactorInputs(source, dest, bindings_)) {
    a_.EmitCase(input.Code(FactorInput::kColor));
    a_.EmitCase(input.Code(FactorInput::kAlpha));
    a_.EmitMov(factor, input.value.w());
    a_.EmitBreak();
    a_.EmitCase(input.Code(FactorInput::kOneMinusColor));
    a_.EmitCase(input.Code(FactorInput::kOneMinusAlpha));
    a_.EmitAdd(factor, 1.0f, -input.value.w());
    a_.EmitBreak();
  }
}

}  // namespace zub::graphics
