// ALU instructions, and the guest's rules that both of their halves share.
//
// Both halves read the registers as they were before the instruction. So they compute into system
// temporaries, and the results are stored when both are through.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {

void DxbcShaderTranslator::OnAluInstruction(const UcodeAluInfo& alu, uint8_t pending_eM) {
  if (alu.IsNop()) return;
  SetSourceMapText(alu);
  UpdateInstructionPredicate(alu.is_predicated, alu.predicate_condition);

  const Src vector = EmitAluVectorOp(alu, pending_eM);
  EmitAluScalarOp(alu, pending_eM);
  StoreGuestResult(alu.vector_and_constant_result, vector,
                   alu.GetMemExportStreamConstant().has_value());
  StoreGuestResult(alu.scalar_result, system_.previous_scalar);

  if (alu.GetChangedState() & kAluChangesPredicate) {
    open_.predicate_written = true;
    CloseInstructionPredicate();
  }
}

// Zero times anything is +0, even times infinity or NaN. A square needs no such care.
void DxbcShaderTranslator::EmitGuestMul(const Reg& product, const Src& a, const Src& b,
                                        uint32_t same_components) {
  const uint32_t different = product.mask & ~same_components;
  if (!different) return a_.EmitMul(product, a, b);

  const DxbcScratch is_zero(temps_);
  a_.EmitMin(is_zero.Mask(different), Abs(a), Abs(b));
  a_.EmitEq(is_zero.Mask(different), is_zero, 0.0f);
  a_.EmitMul(product, a, b);
  a_.EmitMovc(product.Mask(different), is_zero, 0.0f, product);
}

// A comparison decides, so that NaN on either side gives b. Guests move with max x, x.
void DxbcShaderTranslator::EmitGuestMinMax(const Reg& result, bool is_max, const Src& a,
                                           const Src& b, uint32_t same_components) {
  if (const Reg different = result.Mask(result.mask & ~same_components); different.mask) {
    is_max ? a_.EmitGe(different, a, b) : a_.EmitLt(different, a, b);
    a_.EmitMovc(different, different, a, b);
  }
  if (const Reg same = result.Mask(result.mask & same_components); same.mask) a_.EmitMov(same, a);
}

void DxbcShaderTranslator::EmitCompare(const Reg& result, Comparison comparison, const Src& a,
                                       const Src& b) {
  switch (comparison) {
    case Comparison::kEqual:
      return a_.EmitEq(result, a, b);
    case Comparison::kNotEqual:
      return a_.EmitNe(result, a, b);
    case Comparison::kGreater:
      return a_.EmitLt(result, b, a);
    case Comparison::kGreaterEqual:
      return a_.EmitGe(result, a, b);
  }
}

// Loads a0. This comes last in its operation, because constants that are relative to a0 are other
// ones afterwards.
void DxbcShaderTranslator::EmitAddressLoad(const Src& value, bool round) {
  const Reg& a0 = system_.address;
  if (round) a_.EmitAdd(a0, value, 0.5f);
  a_.EmitRoundNi(a0, round ? a0 : value);
  a_.EmitMax(a0, a0, -256.0f);
  a_.EmitMin(a0, a0, 255.0f);
  a_.EmitFtoI(a0, a0);
}

void DxbcShaderTranslator::EmitConditionalPixelKill(const Src& condition, uint8_t pending_eM) {
  if (!is_pixel_shader()) return;
  a_.EmitIfNz(condition);
  // The pixel's exports so far still count. They are stored here, because a discarded pixel can
  // store nothing.
  EmitMemoryExport(pending_eM);
  a_.EmitDiscardNz(UINT32_MAX);
  if (configuration_.rov_edram) a_.EmitMov(system_.rov_state.x(), 0);
  a_.EmitEndIf();
}

}  // namespace zub::graphics
