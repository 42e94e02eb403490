// What comes before and after the guest's program in a vertex or a domain shader.

#include <limits>

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using Sys = SystemConstants;

// A point size that tells the geometry shader to take the draw's own.
constexpr float kNoPointSize = -1.0f;

}  // namespace

void DxbcShaderTranslator::PlanVertexShader() {
  const ShaderModificationBits::Vertex& key = modification_.vertex;
  const uint32_t distances = key.user_clip_plane_count + key.vertex_kill_cull;
  interface_.interpolator_mask = key.interpolator_mask;
  interface_.position = std::popcount(interface_.interpolator_mask);
  interface_.first_distance = interface_.position + 1;
  interface_.point_size = interface_.first_distance + (distances + 3) / 4;

  system_.position = AllocateSystemTemp(dxbc::kAllComponents);
  system_.point = AllocateSystemTemp(0b0100);
  a_.EmitMov(system_.point.x(), kNoPointSize);
}

void DxbcShaderTranslator::StartVertexOrDomainShader() {
  for (uint32_t i = 0; i < register_count_; ++i) a_.EmitMov(GuestRegister(i), 0.0f);
  for (uint32_t i = 0; i < interface_.position; ++i) a_.EmitMov(dxbc::Output(i), 0.0f);

  switch (modification_.vertex.host_vertex_shader_kind) {
    case HostVertexShaderKind::kVertex:
      return EmitVertexIndexLoad();
    case HostVertexShaderKind::kTriangleDomainPerControlPoint:
    case HostVertexShaderKind::kTriangleDomainPerPatch:
    case HostVertexShaderKind::kQuadDomainPerControlPoint:
    case HostVertexShaderKind::kQuadDomainPerPatch:
      return EmitDomainInputs();
    default:
      EmitTranslationError("Unsupported host vertex shader type in StartVertexOrDomainShader",
                           true);
  }
}

// The host reads the guest's index buffer as it is, so the index comes in the guest's byte order.
void DxbcShaderTranslator::EmitVertexIndexLoad() {
  if (!register_count_) return;
  const Reg vertex_id = dxbc::Input(0).x();
  const DxbcScratch t(temps_);
  const Reg index = t.x();

  // A line loop is drawn as a strip with one more vertex, which is the first again.
  a_.EmitINe(index, vertex_id, bindings_.System(&Sys::yv_line_loop_closing_index));
  a_.EmitAnd(index, vertex_id, index);
  EmitEndianSwap(std::array{index}, bindings_.System(&Sys::yv_vertex_index_endian), t.y());
  EmitVertexIndexAdjust(index);
  a_.EmitMov(GuestRegister(0).x(), index);
}

void DxbcShaderTranslator::EmitVertexIndexAdjust(const Reg& index) {
  const Reg range = bindings_.System(&Sys::yv_vertex_index_min_max);
  a_.EmitIAdd(index, index, bindings_.System(&Sys::yv_vertex_index_offset));
  a_.EmitAnd(index, index, xenos::kVertexIndexMask);
  a_.EmitUMax(index, index, range.x());
  a_.EmitUMin(index, index, range.y());
  a_.EmitUtoF(index, index);
}

// The hull shader hands on the indices as floats; a patch's index is that of its only control
// point.
void DxbcShaderTranslator::EmitDomainInputs() {
  if (!register_count_) return;
  const bool has_r1 = register_count_ >= 2;
  const Reg r0 = GuestRegister(0);
  const Reg r1 = GuestRegister(1);
  const auto load_location = [&](const Reg& dest, const Reg& location) {
    interface_.domain_location_used = location.mask;
    a_.EmitMov(dest, location);
  };
  const auto load_index = [&](const Reg& dest, uint32_t control_point) {
    interface_.control_point_index_used = true;
    a_.EmitMov(dest, dxbc::ControlPointInput(control_point, 0).x());
  };

  switch (modification_.vertex.host_vertex_shader_kind) {
    case HostVertexShaderKind::kTriangleDomainPerControlPoint:
      load_location(r0["xyz"], dxbc::kDomainLocation["zyx"]);
      for (uint32_t i = 0; has_r1 && i < 3; ++i) load_index(r1[i], i);
      break;
    case HostVertexShaderKind::kTriangleDomainPerPatch:
      load_location(r0["xyz"], dxbc::kDomainLocation["zyx"]);
      if (has_r1) load_index(r1.x(), 0);
      break;
    case HostVertexShaderKind::kQuadDomainPerControlPoint:
      load_location(r0["xy"], dxbc::kDomainLocation["xy"]);
      load_index(r0.z(), 0);
      for (uint32_t i = 0; has_r1 && i < 3; ++i) load_index(r1[i], i + 1);
      break;
    default:
      load_location(r0["yz"], dxbc::kDomainLocation["xxy"]);
      load_index(r0.x(), 0);
  }
}

void DxbcShaderTranslator::EmitVertexShaderEpilogue() {
  const ShaderModificationBits::Vertex& key = modification_.vertex;
  const Reg& position = system_.position;
  const DxbcScratch t(temps_);
  const auto distance = [&](uint32_t i) {
    return dxbc::Output(interface_.first_distance + i / 4)[i % 4];
  };

  // The guest may have done parts of the perspective division, which the host will do again.
  EmitIfSystemFlag(kSysFlagWNotReciprocal, t.x(), false);
  a_.EmitDiv(position.w(), 1.0f, position.w());
  a_.EmitEndIf();
  EmitIfSystemFlag(kSysFlagXyDividedByW, t.x());
  a_.EmitMul(position["xy"], position, position.w());
  a_.EmitEndIf();
  EmitIfSystemFlag(kSysFlagZDividedByW, t.x());
  a_.EmitMul(position.z(), position.z(), position.w());
  a_.EmitEndIf();

  for (uint32_t i = 0; i < key.user_clip_plane_count; ++i) {
    a_.EmitDp4(distance(i), position, bindings_.System(&Sys::yv_user_clip_planes, i));
  }

  // The part of the guest's viewport transform that the host's viewport cannot do.
  a_.EmitMul(position["xyz"], position, bindings_.System(&Sys::yv_ndc_scale));
  a_.EmitMad(position["xyz"], bindings_.System(&Sys::yv_ndc_offset), position.w(), position);

  // A negative cull distance drops a primitive when all its vertices have one, NaN when any has.
  const Reg kill_distance = distance(key.user_clip_plane_count);
  if (current_shader().writes_kill_vertex()) {
    const Reg is_killed = t.x();
    a_.EmitAnd(is_killed, system_.point.z(), 0x7FFFFFFF);
    if (key.vertex_kill_cull) {
      a_.EmitMovc(kill_distance, is_killed, -1.0f, 0.0f);
    } else {
      a_.EmitMovc(position.w(), is_killed, std::numeric_limits<float>::quiet_NaN(), position.w());
    }
  } else if (key.vertex_kill_cull) {
    a_.EmitMov(kill_distance, 0.0f);
  }

  a_.EmitMov(dxbc::Output(interface_.position), position);
  if (key.output_point_size) a_.EmitMov(dxbc::Output(interface_.point_size).x(), system_.point.x());
}

}  // namespace zub::graphics
