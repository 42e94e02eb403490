// The depth and stencil test in the pixel shader. A sample's word has the stencil value in its low
// byte and 24 bits of depth above it.
//
// The test runs before the guest's program where that can change neither its outcome nor memory,
// and after it otherwise. An early test may have to leave its writes for later: the pixel can still
// die.

#include "dxbc_rov.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using Sys = SystemConstants;
using xenos::CompareFunction;
using xenos::StencilOp;

constexpr uint32_t kStencilBits = 8;
constexpr uint32_t kDepthBits = 24;
constexpr uint32_t kLargestStencil = 0xFF;

// In SystemConstants::Stencil::function_and_operations.
constexpr uint32_t kStencilFailShift = 3;
constexpr uint32_t kStencilPassShift = 6;
constexpr uint32_t kStencilDepthFailShift = 9;

struct SampleOffset {
  float x;
  float y;
};
// From the pixel's centre, in the guest's order. Of two samples the second is the last of these.
constexpr SampleOffset kSampleOffsets[] = {
    {-0.125f, -0.375f}, {-0.375f, 0.125f}, {0.375f, -0.125f}, {0.125f, 0.375f}};

// `result` is other than 0 if the function that lies at `shift` in `word` passes `left`.
void EmitCompareByFunction(DxbcCodeWriter& a, const DxbcRegister& result,
                           const DxbcSrcOperand& left, const DxbcSrcOperand& right,
                           const DxbcSrcOperand& word, uint32_t shift, const DxbcRegister& temp) {
  const auto bit = [shift](CompareFunction function) {
    return static_cast<uint32_t>(function) << shift;
  };
  a.EmitIAdd(result, left, -right);
  a.EmitILt(temp, result, 0);
  a.EmitMovc(temp, temp, bit(CompareFunction::kLess), bit(CompareFunction::kGreater));
  a.EmitMovc(result, result, temp, bit(CompareFunction::kEqual));
  a.EmitAnd(result, result, word);
}

// Replaces the operation by its result, of which the low byte counts.
void EmitStencilOperation(DxbcCodeWriter& a, const DxbcRegister& value,
                          const DxbcSrcOperand& stored, const DxbcSrcOperand& reference) {
  a.EmitSwitch(value);
  a.EmitCase(StencilOp::kZero);
  a.EmitMov(value, 0);
  a.EmitBreak();
  a.EmitCase(StencilOp::kReplace);
  a.EmitMov(value, reference);
  a.EmitBreak();
  a.EmitCase(StencilOp::kIncrementClamp);
  a.EmitAnd(value, stored, kLargestStencil);
  a.EmitIAdd(value, value, 1);
  a.EmitIMin(value, value, kLargestStencil);
  a.EmitBreak();
  a.EmitCase(StencilOp::kDecrementClamp);
  a.EmitAnd(value, stored, kLargestStencil);
  a.EmitIAdd(value, value, -1);
  a.EmitIMax(value, value, 0);
  a.EmitBreak();
  a.EmitCase(StencilOp::kInvert);
  a.EmitNot(value, stored);
  a.EmitBreak();
  a.EmitCase(StencilOp::kIncrementWrap);
  a.EmitIAdd(value, stored, 1);
  a.EmitBreak();
  a.EmitCase(StencilOp::kDecrementWrap);
  a.EmitIAdd(value, stored, -1);
  a.EmitBreak();
  a.EmitDefault();
  a.EmitMov(value, stored);
  a.EmitBreak();
  a.EmitEndSwitch();
}

}  // namespace

bool DxbcShaderTranslator::IsRovDepthStencilEarly() const {
  return !depth_only_pixel_shader_ && !current_shader().writes_depth() &&
         !current_shader().memexport_eM_written();
}

void DxbcShaderTranslator::EmitRovDepthStencilTest() {
  const bool is_early = IsRovDepthStencilEarly();
  const bool is_interpolated = !current_shader().writes_depth();
  const Reg coverage = system_.rov_state.x();
  const DxbcScratch t(temps_);
  const Reg slopes = is_early ? t["xy"] : system_.depth["xy"];
  const Reg center = t.z();

  EmitIfSystemFlag(kSysFlagRovDepthStencil, t.x());
  if (is_interpolated) {
    const Reg z = PositionInput(0b0100).z();
    if (is_early) {
      a_.EmitDerivRtxCoarse(slopes.x(), z);
      a_.EmitDerivRtyCoarse(slopes.y(), z);
    }
    const Reg front = bindings_.System(&Sys::yv_edram_poly_offset_front);
    const Reg back = bindings_.System(&Sys::yv_edram_poly_offset_back);
    a_.EmitMax(center, Abs(slopes.x()), Abs(slopes.y()));
    a_.EmitIfNz(FrontFaceInput());
    a_.EmitMad(center, center, front.x(), front.y());
    a_.EmitElse();
    a_.EmitMad(center, center, back.x(), back.y());
    a_.EmitEndIf();
    a_.EmitAdd(center, center, z);
  } else {
    EmitDepthToStoredFormat(system_.depth.x(), system_.depth.x(), t.x());
  }

  for (uint32_t sample = 0; sample < rov::kSampleCount; ++sample) {
    const Reg word = is_early ? system_.depth[sample] : t.w();
    a_.EmitAnd(t.w(), coverage, rov::Covered(sample));
    a_.EmitIfNz(t.w());
    if (is_interpolated) {
      EmitRovSampleDepth(sample, word, slopes, center);
    } else {
      a_.EmitMov(word, system_.depth.x());
    }
    EmitRovSampleTest(sample, word);
    a_.EmitEndIf();
    EmitRovSampleStep(sample);
  }

  // A pixel may leave only with its whole quad, or the others lose their derivatives. Those also
  // tell whether a neighbour differs from it.
  if (is_early) {
    const Reg goes_on = t.x();
    a_.EmitAnd(goes_on, coverage, rov::kAnyCoveredOrDeferred);
    a_.EmitMovc(goes_on, goes_on, 1.0f, 0.0f);
    a_.EmitDerivRtxFine(t.y(), goes_on);
    a_.EmitMovc(goes_on, t.y(), 1.0f, goes_on);
    a_.EmitDerivRtyCoarse(t.y(), goes_on);
    a_.EmitMovc(goes_on, t.y(), 1.0f, goes_on);
    a_.EmitRetcZ(goes_on);
  }
  a_.EmitEndIf();
}

// In the stored format.
void DxbcShaderTranslator::EmitRovSampleDepth(uint32_t sample, const Reg& depth, const Src& slopes,
                                              const Src& center) {
  const Reg samples_log2 = bindings_.System(&Sys::yv_sample_count_log2);
  const auto interpolate = [&](SampleOffset offset, bool saturate) {
    a_.EmitMad(depth, slopes.x(), offset.x, center);
    a_.EmitMad(Saturate(depth, saturate), slopes.y(), offset.y, depth);
  };
  if (sample == 0) {
    interpolate(kSampleOffsets[0], false);
    a_.EmitMovc(Saturate(depth), samples_log2.y(), depth, center);
  } else if (sample == 1) {
    a_.EmitIfNz(samples_log2.x());
    interpolate(kSampleOffsets[1], true);
    a_.EmitElse();
    interpolate(kSampleOffsets[3], true);
    a_.EmitEndIf();
  } else {
    interpolate(kSampleOffsets[sample], true);
  }
  const DxbcScratch t(temps_);
  EmitDepthToStoredFormat(depth, depth, t.x());
}

void DxbcShaderTranslator::EmitDepthToStoredFormat(const Reg& target, const Reg& source,
                                                   const Reg& temp) {
  EmitIfSystemFlag(kSysFlagDepthFloat24, temp);
  EmitEncode20e4(a_, target, source, temp, true, false);
  a_.EmitElse();
  a_.EmitMul(target, source, float{(1 << kDepthBits) - 1});
  a_.EmitRoundNe(target, target);
  a_.EmitFtoU(target, target);
  a_.EmitEndIf();
}

// `word` comes as the sample's depth, and becomes what is to be stored for it.
void DxbcShaderTranslator::EmitRovSampleTest(uint32_t sample, const Reg& word) {
  const Reg edram = bindings_.EdramUav();
  const Reg coverage = system_.rov_state.x();
  const Reg address = system_.rov_state.y();
  const DxbcScratch t(temps_);
  const Reg stored = t.x();
  const Reg stored_depth = t.y();

  a_.EmitLdUavTyped(stored, address, 1, edram.x());
  a_.EmitUShr(stored_depth, stored, kStencilBits);
  EmitCompareByFunction(a_, t.z(), word, stored_depth, SystemFlags(), kSysFlagRovDepthFunctionShift,
                        t.w());
  a_.EmitIfNz(t.z());
  a_.EmitAnd(t.z(), SystemFlags(), kSysFlagRovDepthWrite);
  a_.EmitMovc(word, t.z(), word, stored_depth);
  a_.EmitElse();
  a_.EmitAnd(coverage, coverage, ~rov::Covered(sample));
  a_.EmitEndIf();
  a_.EmitBfi(word, kDepthBits, kStencilBits, word, stored);

  EmitIfSystemFlag(kSysFlagRovStencilTest, t.y());
  EmitRovStencilTest(sample, word, stored);
  a_.EmitEndIf();

  // A sample that has failed either test changes only the stencil value.
  a_.EmitAnd(t.y(), coverage, rov::Covered(sample));
  a_.EmitIfZ(t.y());
  a_.EmitBfi(word, kStencilBits, 0, word, stored);
  a_.EmitEndIf();

  const auto store = [&] { a_.EmitStoreUavTyped(edram, address, 1, word); };
  const auto defer = [&] { a_.EmitOr(coverage, coverage, rov::Deferred(sample)); };
  a_.EmitINe(t.y(), word, stored);
  a_.EmitIfNz(t.y());
  if (!IsRovDepthStencilEarly()) {
    store();
  } else if (current_shader().kills_pixels()) {
    defer();
  } else {
    EmitIfSystemFlag(kSysFlagRovDepthStencilEarlyWrite, t.y());
    store();
    a_.EmitElse();
    defer();
    a_.EmitEndIf();
  }
  a_.EmitEndIf();
}

void DxbcShaderTranslator::EmitRovStencilTest(uint32_t sample, const Reg& word, const Reg& stored) {
  const Reg coverage = system_.rov_state.x();
  const DxbcScratch state(temps_);
  const DxbcScratch t(temps_);
  const Reg reference = state.x();
  const Reg read_mask = state.y();
  const Reg write_mask = state.z();
  const Reg operations = state.w();
  const Reg value = t.x();
  a_.EmitMovc(state, FrontFaceInput(), bindings_.System(&Sys::yv_edram_stencil, 0),
              bindings_.System(&Sys::yv_edram_stencil, 1));

  a_.EmitAnd(t.x(), reference, read_mask);
  a_.EmitAnd(t.y(), stored, read_mask);
  EmitCompareByFunction(a_, t.x(), t.x(), t.y(), operations, 0, t.z());
  a_.EmitIfNz(t.x());
  a_.EmitAnd(t.x(), coverage, rov::Covered(sample));
  a_.EmitMovc(t.x(), t.x(), kStencilPassShift, kStencilDepthFailShift);
  a_.EmitUBfe(value, 3, t.x(), operations);
  a_.EmitElse();
  a_.EmitUBfe(value, 3, kStencilFailShift, operations);
  a_.EmitAnd(coverage, coverage, ~rov::Covered(sample));
  a_.EmitEndIf();

  EmitStencilOperation(a_, value, stored, reference);
  a_.EmitAnd(value, value, write_mask);
  a_.EmitNot(t.y(), write_mask);
  a_.EmitAnd(word, word, t.y());
  a_.EmitOr(word, word, value);
}

// From a sample's address to the next one's, and from the last to the first.
void DxbcShaderTranslator::EmitRovSampleStep(uint32_t sample) {
  const int32_t row = EdramTileWidth();
  const int32_t steps[] = {row, 1 - row, row, -1 - row};
  a_.EmitIAdd(system_.rov_state.y(), system_.rov_state.y(), steps[sample]);
}

}  // namespace zub::graphics
