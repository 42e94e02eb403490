// What comes before the guest's program in a pixel shader.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {

using dxbc::kAllComponents;

// Whether the shader asks for tests before it runs. The host would not do that by itself for a
// shader that may discard, as any with an alpha test may.
bool DxbcShaderTranslator::IsEarlyDepthStencilForced() const {
  const Shader& shader = current_shader();
  return is_pixel_shader() &&
         modification_.pixel.depth_stencil_mode == DepthStencilMode::kEarlyHint &&
         !configuration_.rov_edram && !shader.kills_pixels() && !shader.writes_depth() &&
         !shader.memexport_eM_written();
}

bool DxbcShaderTranslator::ConvertsDepthToFloat24() const {
  const DepthStencilMode mode = modification_.pixel.depth_stencil_mode;
  return !configuration_.rov_edram && (mode == DepthStencilMode::kFloat24Truncating ||
                                       mode == DepthStencilMode::kFloat24Rounding);
}

// Each sample has a depth of its own to convert, unless the shader gives one to all.
bool DxbcShaderTranslator::IsShadedPerSample() const {
  return ConvertsDepthToFloat24() && !current_shader().writes_depth();
}

bool DxbcShaderTranslator::ExportsFromFirstSample() const {
  return IsShadedPerSample() && current_shader().memexport_eM_written();
}

// Truncation never raises the depth, and a host that knows it can still reject pixels early.
bool DxbcShaderTranslator::OutputsDepthLessEqual() const {
  return IsShadedPerSample() &&
         modification_.pixel.depth_stencil_mode == DepthStencilMode::kFloat24Truncating;
}

bool DxbcShaderTranslator::TestsAlpha() const {
  return current_shader().writes_color_target(0) && !IsEarlyDepthStencilForced();
}

DxbcRegister DxbcShaderTranslator::PositionInput(uint32_t components) {
  interface_.position_used |= components;
  return dxbc::Input(interface_.position);
}

DxbcRegister DxbcShaderTranslator::FrontFaceInput() {
  interface_.front_face_used = true;
  return dxbc::Input(interface_.front_face).x();
}

void DxbcShaderTranslator::PlanPixelShader() {
  const Shader& shader = current_shader();
  interface_.interpolator_mask = modification_.pixel.interpolator_mask;
  interface_.point_coordinates = std::popcount(interface_.interpolator_mask);
  interface_.position = interface_.point_coordinates + modification_.pixel.param_gen_point;
  interface_.front_face = interface_.position + 1;

  if (configuration_.rov_edram) system_.rov_state = AllocateSystemTemp();
  if (shader.writes_depth()) {
    system_.depth = AllocateSystemTemp(0b0001);
  } else if (configuration_.rov_edram) {
    system_.depth = AllocateSystemTemp(IsRovDepthStencilEarly() ? kAllComponents : 0);
  }
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (shader.writes_color_target(i)) system_.colors[i] = AllocateSystemTemp(kAllComponents);
  }
}

void DxbcShaderTranslator::EmitPixelShaderPrologue() {
  if (configuration_.rov_edram) {
    EmitRovPrologue();
    if (IsRovDepthStencilEarly()) {
      EmitRovDepthStencilTest();
    } else if (!current_shader().writes_depth()) {
      // Derivatives can be had only while the pixels of a quad are together.
      a_.EmitDerivRtxCoarse(system_.depth.x(), PositionInput(0b0100).z());
      a_.EmitDerivRtyCoarse(system_.depth.y(), PositionInput(0b0100).z());
    }
  }

  const ShaderModificationBits::Pixel& key = modification_.pixel;
  for (uint32_t i = 0; i < register_count_; ++i) {
    if (key.param_gen_enable && key.param_gen_register == i) {
      EmitParameterGeneration(i);
    } else if (i < kUcodeInterpolatorCount && interface_.interpolator_mask >> i & 1) {
      a_.EmitMov(GuestRegister(i), dxbc::Input(CountInterpolatorsBelow(i)));
    } else {
      a_.EmitMov(GuestRegister(i), 0.0f);
    }
  }
  if (current_shader().memexport_eM_written()) EmitMemoryExportRestriction();
}

// The pixel's position in xy, and a point's own coordinates in zw. The signs say more: x that the
// face is a back face, y that the primitive is a point, z that it is a line.
void DxbcShaderTranslator::EmitParameterGeneration(uint32_t guest_register) {
  const auto [scale_x, scale_y] = configuration_.scale;
  const DxbcScratch p(temps_);

  a_.EmitRoundNi(p["xy"], PositionInput(0b0011));
  if (const uint32_t scaled = configuration_.scaled_axes()) {
    a_.EmitMul(p.Mask(scaled), p, {1.0f / scale_x, 1.0f / scale_y});
  }
  if (modification_.pixel.param_gen_point) {
    a_.EmitMov(p.x(), Abs(p.x()));
    a_.EmitMov(p.y(), -Abs(p.y()));
    a_.EmitMov(Saturate(p["zw"]), dxbc::Input(interface_.point_coordinates)["xxxy"]);
  } else {
    a_.EmitMov(p["xy"], Abs(p));
    EmitIfSystemFlag(kSysFlagPrimitivePolygonal, p.z());
    a_.EmitMovc(p.x(), FrontFaceInput(), p.x(), -p.x());
    a_.EmitEndIf();
    a_.EmitUBfe(p.z(), 1, std::countr_zero(kSysFlagPrimitiveLine), SystemFlags());
    a_.EmitIShl(p.z(), p.z(), 31);
    a_.EmitMov(p.w(), 0.0f);
  }
  a_.EmitMov(GuestRegister(guest_register), p);
}

// Of all the host's invocations for one pixel of the guest, only one may export.
void DxbcShaderTranslator::EmitMemoryExportRestriction() {
  const auto [scale_x, scale_y] = configuration_.scale;
  const Reg may_export = system_.export_state.x();
  const DxbcScratch t(temps_);

  if (const uint32_t scaled = configuration_.scaled_axes()) {
    a_.EmitFtoU(t.Mask(scaled), PositionInput(scaled));
    a_.EmitUDiv(dxbc::kNull, t.Mask(scaled), t, {scale_x, scale_y});
    a_.EmitIEq(t.Mask(scaled), t, {scale_x / 2, scale_y / 2});
    if (scale_x > 1) a_.EmitAnd(may_export, may_export, t.x());
    if (scale_y > 1) a_.EmitAnd(may_export, may_export, t.y());
  }
  if (ExportsFromFirstSample()) {
    a_.EmitFirstBitLo(t.x(), dxbc::kInputCoverage);
    a_.EmitIEq(t.x(), dxbc::Input(interface_.front_face).y(), t.x());
    a_.EmitAnd(may_export, may_export, t.x());
  }
}

}  // namespace zub::graphics
