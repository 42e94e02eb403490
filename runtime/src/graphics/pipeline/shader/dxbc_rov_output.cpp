// The output merger in the pixel shader: where a pixel's samples lie in the EDRAM, and how its
// colours get there. The view is rasterizer-ordered, which makes a load and a store one step.
//
// The EDRAM is a sequence of tiles of 80 x 16 words, times the resolution scale. A sample of 64
// bits takes two words side by side, and a depth buffer has the halves of its tiles exchanged. A
// pixel's samples 0 and 2 lie side by side, with 1 and 3 below them.

#include "dxbc_rov.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using Sys = SystemConstants;

// One times the source plus zero times the destination, for the colour and for the alpha.
constexpr uint32_t kNoBlending = 0x00010001;

}  // namespace

uint32_t DxbcShaderTranslator::EdramTileWidth() const {
  return xenos::kEdramTileWidthSamples * configuration_.scale.x;
}

uint32_t DxbcShaderTranslator::EdramTileSize() const {
  return EdramTileWidth() * xenos::kEdramTileHeightSamples * configuration_.scale.y;
}

void DxbcShaderTranslator::EmitRovPrologue() {
  EmitRovAddresses();

  const Reg coverage = system_.rov_state.x();
  a_.EmitIfNz(bindings_.System(&Sys::yv_sample_count_log2).x());
  EmitRovExchangeSamples(coverage, dxbc::kInputCoverage);
  a_.EmitElse();
  a_.EmitUBfe(coverage, 1, 3, dxbc::kInputCoverage);
  a_.EmitBfi(coverage, 31, 1, coverage, dxbc::kInputCoverage);
  a_.EmitEndIf();
  // The coverage of a pixel that returns early.
  a_.EmitMov(dxbc::kOutputCoverage, 0);
}

// Of the host's four samples the guest's are 0, 2, 1, 3; its two are 0 and 3.
void DxbcShaderTranslator::EmitRovExchangeSamples(const Reg& result, const Src& samples) {
  a_.EmitBfRev(result, samples);
  a_.EmitUShr(result, result, 29);
  a_.EmitBfi(result, 2, 1, result, samples);
}

// The host has nothing to test, and its queries would count every sample that it rasterizes.
void DxbcShaderTranslator::EmitRovCoverageOutput() {
  const Reg coverage = system_.rov_state.x();
  const DxbcScratch t(temps_);
  a_.EmitIfNz(bindings_.System(&Sys::yv_sample_count_log2).x());
  EmitRovExchangeSamples(t.x(), coverage);
  a_.EmitElse();
  a_.EmitUBfe(t.x(), 1, 1, coverage);
  a_.EmitIShl(t.x(), t.x(), 3);
  a_.EmitBfi(t.x(), 1, 0, coverage, t.x());
  a_.EmitEndIf();
  a_.EmitMov(dxbc::kOutputCoverage, t.x());
}

// With a sample at (X, Y), tiles of W x H words and P words in a row of tiles, it lies at
//
//   32 bits:  Y / H * P  +  X / W * WH        +  Y % H * W  +  X % W
//   64 bits:  Y / H * 2P +  X / (W / 2) * WH  +  Y % H * W  +  X % (W / 2) * 2
//   depth:    as with 32 bits, but W / 2 further right, or left from a tile's right half
//
// These end up in the state's z, w and y. On the way there its components hold the terms.
void DxbcShaderTranslator::EmitRovAddresses() {
  const uint32_t tile_size = EdramTileSize();
  const uint32_t tile_height = tile_size / EdramTileWidth();
  const int32_t half_width = EdramTileWidth() / 2;
  const Reg pitch = bindings_.System(&Sys::yv_edram_32bpp_tile_pitch_dwords_scaled);
  const Reg& s = system_.rov_state;

  // The first sample's position in its half of a tile, and that half's column and row.
  a_.EmitFtoU(s["xy"], PositionInput(0b0011));
  a_.EmitIShl(s["xy"], s, bindings_.System(&Sys::yv_sample_count_log2));
  if (current_shader().writes_color_targets()) {
    const DxbcScratch t(temps_);
    a_.EmitUDiv(s["zw"], s["xy"], s["xyxy"], {half_width, tile_height, half_width, tile_height});
    a_.EmitUMul(dxbc::kNull, s.y(), s.y(), EdramTileWidth());
    a_.EmitUMul(dxbc::kNull, s.w(), s.w(), pitch);

    // The start of the sample's row, with 32 bits.
    a_.EmitUShr(t.x(), s.z(), 1);
    a_.EmitUMad(t.x(), t.x(), tile_size, s.y());
    a_.EmitIAdd(t.x(), s.w(), t.x());
    // With 64 bits each half is a whole tile.
    a_.EmitUMad(s.y(), s.z(), tile_size, s.y());
    a_.EmitUMad(s.w(), s.w(), 2, s.y());
    a_.EmitUMad(s.w(), s.x(), 2, s.w());

    const Reg is_right_half = s.y();
    a_.EmitAnd(is_right_half, s.z(), 1);
    a_.EmitUMad(s.z(), is_right_half, half_width, s.x());
    a_.EmitIAdd(s.z(), t.x(), s.z());
    a_.EmitMovc(s.y(), is_right_half, -half_width, half_width);
    a_.EmitIAdd(s.y(), s.z(), s.y());
  } else {
    // Depth alone can count in whole tiles.
    const uint32_t width = EdramTileWidth();
    a_.EmitUDiv(s["zw"], s["xy"], s["xyxy"], {width, tile_height, width, tile_height});
    a_.EmitUMul(dxbc::kNull, s.y(), s.y(), width);
    a_.EmitUMad(s.z(), s.z(), tile_size, s.y());
    a_.EmitUMad(s.y(), s.w(), pitch, s.z());
    a_.EmitIAdd(s.y(), s.y(), s.x());
    a_.EmitUGe(s.x(), s.x(), half_width);
    a_.EmitMovc(s.x(), s.x(), -half_width, half_width);
    a_.EmitIAdd(s.y(), s.y(), s.x());
  }
  a_.EmitIAdd(s.y(), s.y(), bindings_.System(&Sys::yv_edram_depth_base_dwords_scaled));
  a_.EmitUDiv(dxbc::kNull, s.y(), s.y(), xenos::kEdramTileCount * tile_size);
}

void DxbcShaderTranslator::EmitRovPixelOutput() {
  IsRovDepthStencilEarly() ? EmitRovDeferredDepthStencilWrites() : EmitRovDepthStencilTest();
  EmitRovCoverageOutput();
  if (depth_only_pixel_shader_) return;

  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), system_.rov_state.x(), rov::kAnyCovered);
  a_.EmitRetcZ(t.x());
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (current_shader().writes_color_target(i)) EmitRovColorTarget(i);
  }
}

void DxbcShaderTranslator::EmitRovDeferredDepthStencilWrites() {
  const Reg& s = system_.rov_state;
  const DxbcScratch t(temps_);
  for (uint32_t sample = 0; sample < rov::kSampleCount; ++sample) {
    if (sample) EmitRovSampleStep(sample - 1);
    a_.EmitAnd(t.x(), s.x(), rov::Deferred(sample));
    a_.EmitIfNz(t.x());
    a_.EmitStoreUavTyped(bindings_.EdramUav(), s.y(), 1, system_.depth[sample]);
    a_.EmitEndIf();
  }
}

DxbcRegister DxbcShaderTranslator::RovKeepMask(uint32_t target) {
  const Reg two_targets = bindings_.System(&Sys::yv_edram_rt_keep_mask, target / 2);
  return target % 2 ? two_targets["zw"] : two_targets["xy"];
}

DxbcRegister DxbcShaderTranslator::RovFormatFlags(uint32_t target) {
  return bindings_.System(&Sys::yv_edram_rt_format_flags)[target];
}

DxbcRegister DxbcShaderTranslator::RovBlendControl(uint32_t target) {
  return bindings_.System(&Sys::yv_edram_rt_blend_factors_ops)[target];
}

// Clamps a colour to the range of the target's format, which is NaN where the format has none.
void DxbcShaderTranslator::EmitRovClamp(uint32_t target, const Reg& value) {
  const Reg range = bindings_.System(&Sys::yv_edram_rt_clamp, target);
  a_.EmitMax(value, value, range["xxxy"]);
  a_.EmitMin(value, value, range["zzzw"]);
}

void DxbcShaderTranslator::EmitRovClampIfFixedPoint(uint32_t target, const rov::Half& half,
                                                    const Reg& value) {
  const DxbcScratch t(temps_);
  a_.EmitAnd(t.x(), RovFormatFlags(target), half.is_fixed_point);
  a_.EmitIfNz(t.x());
  EmitRovClamp(target, value.Mask(half.mask));
  a_.EmitEndIf();
}

// The depth buffer's address is no longer needed: that of the colour sample takes its place.
void DxbcShaderTranslator::EmitRovColorTarget(uint32_t target) {
  const Reg& s = system_.rov_state;
  const Reg address = s.y();
  const Reg& color = system_.colors[target];
  const Reg keep = RovKeepMask(target);
  const DxbcScratch packed(temps_);
  const DxbcScratch t(temps_);

  // The target is written unless the draw keeps every bit of it, or the shader has not written it.
  a_.EmitAnd(t.x(), keep.x(), keep.y());
  a_.EmitNot(t.x(), t.x());
  a_.EmitMovc(t.x(), t.x(), s.x(), 0);
  a_.EmitAnd(t.x(), t.x(), rov::ColorWritten(target));
  a_.EmitIfNz(t.x());

  a_.EmitMul(color, color, bindings_.System(&Sys::yv_color_exp_bias)[target]);
  const Reg is_64bpp = t.y();
  a_.EmitAnd(is_64bpp, RovFormatFlags(target), kEdramFormatFlag64bpp);
  a_.EmitMovc(address, is_64bpp, s.w(), s.z());
  a_.EmitIAdd(address, address, bindings_.System(&Sys::yv_edram_rt_base_dwords_scaled)[target]);
  a_.EmitUDiv(dxbc::kNull, address, address, xenos::kEdramTileCount * EdramTileSize());

  // Without blending all samples get the same bits.
  a_.EmitIEq(t.x(), RovBlendControl(target), kNoBlending);
  a_.EmitIfNz(t.x());
  EmitRovClamp(target, color);
  EmitEdramColorEncode(target, color, packed);
  a_.EmitElse();
  EmitRovClampIfFixedPoint(target, rov::kColor, color);
  EmitRovClampIfFixedPoint(target, rov::kAlpha, color);
  a_.EmitMov(packed["xy"], 0);
  a_.EmitEndIf();

  const int32_t row = EdramTileWidth();
  for (uint32_t sample = 0; sample < rov::kSampleCount; ++sample) {
    if (sample % 2) a_.EmitIAdd(address, address, row);
    if (sample == 2) {
      a_.EmitMovc(t.x(), is_64bpp, 2 - row, 1 - row);
      a_.EmitIAdd(address, address, t.x());
    }
    a_.EmitAnd(t.x(), s.x(), rov::Covered(sample));
    a_.EmitIfNz(t.x());
    EmitRovColorSample(target, packed, is_64bpp);
    a_.EmitEndIf();
  }
  a_.EmitEndIf();
}

void DxbcShaderTranslator::EmitRovColorSample(uint32_t target, const Reg& packed,
                                              const Src& is_64bpp) {
  const Reg edram = bindings_.EdramUav();
  const Reg address = system_.rov_state.y();
  const Reg keep = RovKeepMask(target);
  const DxbcScratch t(temps_);
  const Reg stored = t["xy"];
  const Reg high_address = t.w();
  a_.EmitIAdd(high_address, address, 1);

  // The stored colour has to be loaded if bits of it are kept, or if it is blended with.
  a_.EmitOr(t.z(), keep.x(), keep.y());
  a_.EmitMovc(t.z(), t.z(), 0, RovBlendControl(target));
  a_.EmitINe(t.z(), t.z(), kNoBlending);
  a_.EmitIfNz(t.z());
  a_.EmitLdUavTyped(stored.x(), address, 1, edram.x());
  a_.EmitIfNz(is_64bpp);
  a_.EmitLdUavTyped(stored.y(), high_address, 1, edram.x());
  a_.EmitElse();
  a_.EmitMov(stored.y(), 0);
  a_.EmitEndIf();

  const DxbcScratch dest(temps_);
  a_.EmitINe(t.z(), RovBlendControl(target), kNoBlending);
  a_.EmitIfNz(t.z());
  EmitEdramColorDecode(target, stored, dest);
  // The colour first: its factors may be the alpha as it was stored.
  EmitRovBlend(target, rov::kColor, dest);
  EmitRovBlend(target, rov::kAlpha, dest);
  EmitEdramColorEncode(target, dest, packed);
  a_.EmitEndIf();

  a_.EmitAnd(stored, stored, keep);
  a_.EmitNot(dest["xy"], keep);
  a_.EmitAnd(packed["xy"], packed, dest);
  a_.EmitOr(packed["xy"], packed, stored);
  a_.EmitEndIf();

  a_.EmitStoreUavTyped(edram, address, 1, packed.x());
  a_.EmitIfNz(is_64bpp);
  a_.EmitStoreUavTyped(edram, high_address, 1, packed.y());
  a_.EmitEndIf();
}

}  // namespace zub::graphics
