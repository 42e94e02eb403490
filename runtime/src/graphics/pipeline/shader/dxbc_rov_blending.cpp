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

uint32_t HalfShift(const DxbcRegister& dest) { return dest.mask == rov::kAlphaMask ? 16 : 0; }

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

// `dest` has the stored colour and alpha, and writes the one of them that is blended.
void DxbcShaderTranslator::EmitRovBlend(uint32_t target, const Reg& dest) {
  const Reg& source = system_.colors[target];
  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), RovBlendControl(target), kMinOrMax << HalfShift(dest));
  a_.EmitIfZ(t.x());
  EmitRovWeightedSum(target, dest);
  a_.EmitElse();

  a_.EmitAnd(t.x(), RovBlendControl(target), kNegateDestOrMax << HalfShift(dest));
  a_.EmitIfNz(t.x());
  a_.EmitMax(dest, source, dest);
  a_.EmitElse();
  a_.EmitMin(dest, source, dest);
  a_.EmitEndIf();
  a_.EmitEndIf();
}

// A term whose factor is zero is left out, so that infinity and NaN in it do no harm.
void DxbcShaderTranslator::EmitRovWeightedSum(uint32_t target, const Reg& dest) {
  const Reg control = RovBlendControl(target);
  const uint32_t half = HalfShift(dest);
  const DxbcTempScope scope(temps_);
  const Reg t = temps_.Push().x();
  const Reg source_term = temps_.Push().Mask(dest.mask);
  const Reg dest_term = temps_.Push().Mask(dest.mask);

  a_.EmitUBfe(t, kFactorWidth, kSourceFactorShift + half, control);
  a_.EmitIfNz(t);
  EmitRovBlendTerm(target, dest, t, system_.colors[target], source_term);
  a_.EmitAnd(t, control, kNegateSource << half);
  a_.EmitMovc(source_term, t, -source_term, source_term);
  a_.EmitElse();
  a_.EmitMov(source_term, 0.0f);
  a_.EmitEndIf();

  a_.EmitUBfe(t, kFactorWidth, kDestFactorShift + half, control);
  a_.EmitIfNz(t);
  EmitRovBlendTerm(target, dest, t, dest, dest_term);
  a_.EmitAnd(t, control, kNegateDestOrMax << half);
  a_.EmitMovc(t, t, -1.0f, 1.0f);
  a_.EmitMad(dest, dest_term, t, source_term);
  a_.EmitElse();
  a_.EmitMov(dest, source_term);
  a_.EmitEndIf();
  EmitRovClamp(target, dest);
}

// Fixed-point hardware cannot hold a factor or a product outside its range.
void DxbcShaderTranslator::EmitRovBlendTerm(uint32_t target, const Reg& dest, const Src& code,
                                            const Reg& value, const Reg& term) {
  const Reg& source = system_.colors[target];
  a_.EmitSwitch(code);
  if (term.mask == rov::kAlphaMask) {
    EmitRovBlendAlphaFactor(source, dest, term);
  } else {
    EmitRovBlendColorFactor(source, dest, term);
  }
  a_.EmitDefault();
  a_.EmitMov(term, 0.0f);
  a_.EmitBreak();
  a_.EmitEndSwitch();

  EmitRovClampIfFixedPoint(target, term);
  a_.EmitMul(term, value, term);
  EmitRovClampIfFixedPoint(target, term);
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
