// What comes after the guest's program in a pixel shader: the tests of its alpha, and the output to
// host render targets.

#include "dxbc_rov.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using Sys = SystemConstants;
using xenos::CompareFunction;

// Emits the end of a pixel shader: the alpha test and alpha to mask on color 0, then either the
// ROV output or the host's color and depth outputs. The alpha steps come first because the color
// output scales the same registers in place. With ROVs, failing samples are cleared in the shared
// rov_state and a pixel without any returns early; otherwise the pixel is discarded or its
// coverage output is narrowed. Depth is halved for the host where the guest's is a 24-bit float,
// after an optional conversion to that format's precision.
constexpr float kFuzzyAlphaTolerance = 0.001f;

}  // namespace

void DxbcShaderTranslator::EmitPixelShaderEpilogue() {
  const bool rov = configuration_.rov_edram;
  if (TestsAlpha()) {
    if (rov) {
      // This scratch is needed only for the condition, and is released before the tests allocate
      // their own.
      const DxbcScratch t(temps_);
      a_.EmitAnd(t.x(), system_.rov_state.x(), rov::ColorWritten(0));
      a_.EmitIfNz(t.x());
    }
    EmitAlphaTest();
    EmitAlphaToMask();
    if (rov) a_.EmitEndIf();
  }

  if (rov) return EmitRovPixelOutput();
  EmitRenderTargetColorOutputs();
  EmitRenderTargetDepthOutput();
}

// A function has a bit for each of less, equal and greater: those that do not hold are cleared.
void DxbcShaderTranslator::EmitAlphaTest() {
  const bool is_fuzzy = FLAGS(use_fuzzy_alpha_epsilon);
  const Reg alpha = system_.colors[0].w();
  const Reg reference = bindings_.System(&Sys::yv_alpha_test_reference);
  const DxbcScratch t(temps_);
  const Reg passes = t.x();
  const Reg holds = t.y();

  // With the tolerance, an alpha close to the reference is less, equal and greater at once: 0.5004
  // against 0.5 passes even a plain less. The result shares t.z with test_equal, so it must be
  // used before the next call.
  const auto moved_alpha = [&](float by) -> Src {
    if (!is_fuzzy) return alpha;
    a_.EmitAdd(t.z(), alpha, by);
    return t.z();
  };
  const auto test_equal = [&](const Reg& result) {
    if (!is_fuzzy) return a_.EmitEq(result, alpha, reference);
    a_.EmitAdd(t.z(), alpha, -reference);
    a_.EmitLt(result, Abs(t.z()), kFuzzyAlphaTolerance);
  };
  // A comparison yields all ones or zero. ORed with the inverted bit, it keeps the function whole
  // or clears that one bit. For less-or-equal with equal values, less is cleared, equal stays, and
  // the nonzero rest is a pass.
  const auto clear_unless_holds = [&](CompareFunction bit) {
    a_.EmitOr(holds, holds, ~static_cast<uint32_t>(bit));
    a_.EmitAnd(passes, passes, holds);
  };

  a_.EmitUBfe(passes, 3, kSysFlagAlphaTestFunctionShift, SystemFlags());
  a_.EmitINe(holds, passes, CompareFunction::kAlways);
  a_.EmitIfNz(holds);

  // NaN is not equal, without being less or greater.
  a_.EmitIEq(holds, passes, CompareFunction::kNotEqual);
  a_.EmitIfNz(holds);
  test_equal(passes);
  // NaN makes the comparison false, so it passes here; by the bits, less and greater would both be
  // cleared and it would fail.
  a_.EmitNot(passes, passes);
  a_.EmitElse();
  a_.EmitLt(holds, moved_alpha(-kFuzzyAlphaTolerance), reference);
  clear_unless_holds(CompareFunction::kLess);
  test_equal(holds);
  clear_unless_holds(CompareFunction::kEqual);
  a_.EmitLt(holds, reference, moved_alpha(kFuzzyAlphaTolerance));
  clear_unless_holds(CompareFunction::kGreater);
  a_.EmitEndIf();

  // Returning skips EmitRovPixelOutput, which does the writing in the ROV case.
  configuration_.rov_edram ? a_.EmitRetcZ(passes) : a_.EmitDiscardZ(passes);
  a_.EmitEndIf();
}

// Each sample has a threshold for the alpha, which each pixel of a quad lowers by its own dither.
void DxbcShaderTranslator::EmitAlphaToMask() {
  const bool rov = configuration_.rov_edram;
  const Reg dithers = bindings_.System(&Sys::yv_alpha_to_mask);
  const Reg samples_log2 = bindings_.System(&Sys::yv_sample_count_log2);
  // The output needs a value on the path that skips the block below too, and all ones keep every
  // sample.
  if (!rov) a_.EmitMov(dxbc::kOutputCoverage, UINT32_MAX);
  a_.EmitIfNz(dithers);

  const DxbcScratch t(temps_);
  const Reg dither = t.x();
  a_.EmitFtoU(t["xy"], PositionInput(0b0011));
  a_.EmitAnd(t.y(), t.y(), 1);
  a_.EmitBfi(t.x(), 1, 1, t.x(), t.y());
  a_.EmitIShl(t.x(), t.x(), 1);
  // The low byte holds two bits for each pixel of a quad, at index 2 * (x & 1) + (y & 1). An odd x
  // and an even y give index 2, so bits 4 and 5.
  a_.EmitUBfe(dither, 2, t.x(), dithers);
  a_.EmitUtoF(dither, dither);

  struct Threshold {
    uint32_t sample;
    float alpha;
  };
  const Reg coverage = rov ? system_.rov_state.x() : t.z();
  const auto test = [&](std::initializer_list<Threshold> thresholds) {
    // Scales the dither to fill the gap between thresholds. With four samples it is 1/16, so a
    // dither of 3 lowers 0.25 to 0.0625.
    const float dither_scale = 0.25f / thresholds.size();
    for (const Threshold& threshold : thresholds) {
      EmitAlphaToMaskSample(&threshold == thresholds.begin(), threshold.sample, threshold.alpha,
                            dither, dither_scale, coverage, t.y());
    }
  };
  a_.EmitIfNz(samples_log2.y());
  a_.EmitIfNz(samples_log2.x());
  test({{0, 0.75f}, {1, 0.25f}, {2, 0.5f}, {3, 1.0f}});
  a_.EmitElse();
  // The host's two samples lie the other way round; or it has four, and uses the outer ones.
  if (rov) {
    test({{0, 0.5f}, {1, 1.0f}});
  } else if (configuration_.native_2x_msaa) {
    test({{1, 0.5f}, {0, 1.0f}});
  } else {
    test({{0, 0.5f}, {3, 1.0f}});
  }
  a_.EmitEndIf();
  a_.EmitElse();
  test({{0, 1.0f}});
  a_.EmitEndIf();

  if (rov) {
    // Other bits of the state may still be set, so only those of samples count.
    a_.EmitAnd(t.x(), coverage, rov::kAnyCoveredOrDeferred);
    a_.EmitRetcZ(t.x());
  } else {
    a_.EmitDiscardZ(coverage);
    a_.EmitMov(dxbc::kOutputCoverage, coverage);
  }
  a_.EmitEndIf();
}

// The comparison gives all ones or zero, and zero for a NaN alpha. With ROVs the coverage already
// holds a state, from which a failing sample's two bits are cleared; otherwise the mask is built
// up from nothing.
void DxbcShaderTranslator::EmitAlphaToMaskSample(bool is_first, uint32_t sample, float threshold,
                                                 const Src& dither, float dither_scale,
                                                 const Reg& coverage, const Reg& temp) {
  a_.EmitMad(temp, dither, -dither_scale, threshold);
  a_.EmitGe(temp, system_.colors[0].w(), temp);
  if (configuration_.rov_edram) {
    a_.EmitOr(temp, temp, ~(rov::Covered(sample) | rov::Deferred(sample)));
    a_.EmitAnd(coverage, coverage, temp);
  } else if (is_first) {
    // The first sample assigns instead of ORing, as the register has no value yet.
    a_.EmitAnd(coverage, temp, 1u << sample);
  } else {
    a_.EmitAnd(temp, temp, 1u << sample);
    a_.EmitOr(coverage, coverage, temp);
  }
}

void DxbcShaderTranslator::EmitRenderTargetColorOutputs() {
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (!current_shader().writes_color_target(i)) continue;
    const Reg& color = system_.colors[i];
    a_.EmitMul(color, color, bindings_.System(&Sys::yv_color_exp_bias)[i]);
    if (configuration_.pwl_gamma_in_shader) {
      const DxbcScratch t(temps_);
      EmitIfSystemFlag(kSysFlagColor0Gamma << i, t.x());
      // EmitLinearToPwlGamma does not clamp, so this must come before it. Alpha stays linear.
      a_.EmitMov(Saturate(color["xyz"]), color);
      for (uint32_t c = 0; c < 3; ++c) EmitLinearToPwlGamma(a_, color[c], color[c], t.x(), t.y());
      a_.EmitEndIf();
    }
    a_.EmitMov(dxbc::Output(i), color);
  }
}

// The guest's float depth reaches up to 2, so a host buffer holds half of it.
void DxbcShaderTranslator::EmitRenderTargetDepthOutput() {
  const bool writes_depth = current_shader().writes_depth();
  if (!ConvertsDepthToFloat24()) {
    if (!writes_depth) return;
    // Only x holds the depth, which leaves y free for the flag.
    EmitIfSystemFlag(kSysFlagDepthFloat24, system_.depth.y());
    a_.EmitMul(system_.depth.x(), system_.depth.x(), 0.5f);
    a_.EmitEndIf();
    return a_.EmitMov(dxbc::kOutputDepth, system_.depth.x());
  }

  const DxbcTempScope scope(temps_);
  const Reg t = writes_depth ? system_.depth : temps_.Push();
  const Reg depth = t.x();
  // Doubling undoes the halving in the host's depth, to get the guest's value.
  if (!writes_depth) a_.EmitMul(Saturate(depth), PositionInput(0b0100).z(), 2.0f);

  if (modification_.pixel.depth_stencil_mode == DepthStencilMode::kFloat24Rounding) {
    EmitEncode20e4(a_, depth, depth, t.y(), true, false);
    // Here t.x is both the encoded source and the exponent, which EmitDecode allows for. The
    // decoding also halves: 1.0 comes back as 0.5.
    return EmitDecode20e4(a_, dxbc::kOutputDepth, depth, 0, t.x(), t.y(), true);
  }

  // 20e4 lacks three bits of the mantissa, and one more for each power of two below 2^-14.
  constexpr float kLeast20e4 = 0x1p-34f;
  constexpr uint32_t kLeastNormalExponent = 127 - 14;
  // The less-or-equal output is bound to the interpolated depth, so a depth from the shader needs
  // the plain one.
  const Reg output = OutputsDepthLessEqual() ? dxbc::kOutputDepthLessEqual : dxbc::kOutputDepth;
  const Reg lost_bits = t.y();
  // Comparing the bits as integers orders floats correctly while the sign is clear.
  a_.EmitUGe(t.y(), depth, kLeast20e4);
  a_.EmitIfNz(t.y());
  a_.EmitUBfe(t.y(), 8, 23, depth);
  // 2^-14 has exponent 113 and loses 3 bits, 2^-15 loses 4, and 2^-34 all 23. Anything smaller
  // would cut into the exponent, hence the branch to zero.
  a_.EmitIAdd(lost_bits, kLeastNormalExponent + 3, -t.y());
  a_.EmitIMax(lost_bits, lost_bits, 3);
  a_.EmitBfi(depth, lost_bits, 0, 0, depth);
  a_.EmitMul(output, depth, 0.5f);
  a_.EmitElse();
  a_.EmitMov(output, 0.0f);
  a_.EmitEndIf();
}

}  // namespace zub::graphics
