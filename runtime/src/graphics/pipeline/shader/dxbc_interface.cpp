// The signatures by which the host links a translation to the stages around it, and the
// declarations at the head of its code. Both follow from what the code has used, so they are
// written last.
//
// A signature lists all that the modification names, whether this shader reads it or not: it has to
// fit that of the other stage.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using dxbc::ComponentType;
using dxbc::Interpolation;
using dxbc::kAllComponents;
using dxbc::ProgramType;
using dxbc::SystemValue;

constexpr uint32_t kNoRegister = dxbc::SignatureElement::kNoRegister;

// What a domain shader declares about the patches it takes. With a kind per patch there is one
// control point, with a kind per control point there is one for each corner.
struct Domain {
  dxbc::TessellatorDomain shape;
  uint32_t control_points;
};

// The host's tessellator has no lines of the guest's kind.
std::optional<Domain> FindDomain(HostVertexShaderKind kind) {
  // A kind that is not listed gives no value, even one for which `IsDomainShaderKind` holds, so a
  // caller has to expect nothing and report it.
  switch (kind) {
    case HostVertexShaderKind::kTriangleDomainPerControlPoint:
      return Domain{dxbc::TessellatorDomain::kTriangle, 3};
    case HostVertexShaderKind::kTriangleDomainPerPatch:
      return Domain{dxbc::TessellatorDomain::kTriangle, 1};
    case HostVertexShaderKind::kQuadDomainPerControlPoint:
      return Domain{dxbc::TessellatorDomain::kQuad, 4};
    case HostVertexShaderKind::kQuadDomainPerPatch:
      return Domain{dxbc::TessellatorDomain::kQuad, 1};
    default:
      return std::nullopt;
  }
}

}  // namespace

ProgramType DxbcShaderTranslator::GetProgramType() const {
  if (is_pixel_shader()) return ProgramType::kPixel;
  return IsDomainShaderKind(modification_.vertex.host_vertex_shader_kind) ? ProgramType::kDomain
                                                                          : ProgramType::kVertex;
}

// How many interpolators come before this one, which is the number of its register.
uint32_t DxbcShaderTranslator::CountInterpolatorsBelow(uint32_t interpolator) const {
  // The mask keeps only the bits below this one. With interpolators 0, 1 and 3 in use (0b1011),
  // number 3 gives 0b1011 & 0b0111 = 0b0011, so register 2. Number 0 gives an empty mask and
  // register 0.
  return std::popcount(interface_.interpolator_mask & ((1u << interpolator) - 1));
}

// Serves as the outputs of the vertex or domain shader and as the inputs of the pixel shader. Both
// pack the interpolators in the same way, so the stages fit as long as their masks are equal. For
// 0b1011 the elements are TEXCOORD0 to TEXCOORD2, and the last of them carries interpolator 3.
dxbc::Signature DxbcShaderTranslator::DescribeInterpolators() const {
  dxbc::Signature elements;
  for (uint32_t i = 0; i < kUcodeInterpolatorCount; ++i) {
    if (!(interface_.interpolator_mask >> i & 1)) continue;
    const uint32_t number = CountInterpolatorsBelow(i);
    // An interpolator at or beyond `register_count_` has no guest register to go to. It stays in
    // the list to fit the other stage, but as unread, which has to agree with the loop in
    // `DeclarePixelShaderInterface`.
    elements.push_back({.semantic = "TEXCOORD",
                        .index = number,
                        .register_number = number,
                        .read_mask = i < register_count_ ? kAllComponents : 0});
  }
  return elements;
}

// The user clip planes are either all clip distances or all cull distances, and `vertex_kill_cull`
// adds to the latter. Three planes and a `vertex_kill_cull` of 1 give 3 clip and 1 cull distances,
// or with `user_clip_plane_cull` 0 and 4.
dxbc::Signature DxbcShaderTranslator::DescribeDistances() const {
  const ShaderModificationBits::Vertex& key = modification_.vertex;
  const uint32_t clip_count = key.user_clip_plane_cull ? 0 : key.user_clip_plane_count;
  const uint32_t cull_count = key.user_clip_plane_count - clip_count + key.vertex_kill_cull;
  return dxbc::DistanceElements(interface_.first_distance, clip_count, cull_count);
}

void DxbcShaderTranslator::WriteInputSignature() {
  dxbc::Signature& inputs = parts_.inputs;
  if (parts_.type == ProgramType::kVertex) {
    // The comparison becomes the read mask: x if there are guest registers, else nothing.
    // `DeclareVertexShaderInterface` declares the input on the same condition.
    inputs = {{"SV_VertexID", 0, SystemValue::kVertexId, ComponentType::kUint, 0, 0b0001,
               register_count_ != 0}};
    return;
  }
  if (parts_.type == ProgramType::kDomain) {
    inputs = {{"YVVERTEXID", 0, SystemValue::kNone, ComponentType::kFloat, 0, 0b0001,
               interface_.control_point_index_used}};
    return;
  }

  // The assignment drops whatever the list held, and the elements after it are appended. The
  // interpolators take the lowest registers, as they do in the stage before.
  inputs = DescribeInterpolators();
  if (modification_.pixel.param_gen_point) {
    inputs.push_back({"YVSPRITETEXCOORD", 0, SystemValue::kNone, ComponentType::kFloat,
                      interface_.point_coordinates, 0b0011, 0b0011});
  }
  inputs.push_back({"SV_Position", 0, SystemValue::kPosition, ComponentType::kFloat,
                    interface_.position, kAllComponents, interface_.position_used});
  inputs.push_back({"SV_IsFrontFace", 0, SystemValue::kIsFrontFace, ComponentType::kUint,
                    interface_.front_face, 0b0001, interface_.front_face_used});
  // The sample index shares the register of the front face flag, which has x while this has y. The
  // declaration builds its mask from the same layout.
  if (ExportsFromFirstSample()) {
    inputs.push_back({"SV_SampleIndex", 0, SystemValue::kSampleIndex, ComponentType::kUint,
                      interface_.front_face, 0b0010, 0b0010});
  }
}

void DxbcShaderTranslator::WritePatchConstantSignature() {
  dxbc::Signature& constants = parts_.patch_constants;
  // Cleared before any return, so other program types and an unsupported kind leave the list
  // empty.
  constants.clear();
  if (parts_.type != ProgramType::kDomain) return;
  const std::optional<Domain> domain = FindDomain(modification_.vertex.host_vertex_shader_kind);
  if (!domain) {
    return EmitTranslationError(
        "Unsupported host vertex shader type in WritePatchConstantSignature", true);
  }

  // The semantic index starts from 0 at each call, while the register goes on from the size of the
  // list. For a triangle the edges get registers 0 to 2 and the inside 3; for a quad they get 0 to
  // 3, and 4 and 5. Each factor has the x of its own register.
  const auto add = [&](std::string_view semantic, SystemValue value, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
      const auto number = static_cast<uint32_t>(constants.size());
      constants.push_back({semantic, i, value, ComponentType::kFloat, number, 0b0001});
    }
  };
  if (domain->shape == dxbc::TessellatorDomain::kTriangle) {
    add("SV_TessFactor", SystemValue::kTriangleEdgeFactor, 3);
    add("SV_InsideTessFactor", SystemValue::kTriangleInsideFactor, 1);
  } else {
    add("SV_TessFactor", SystemValue::kQuadEdgeFactor, 4);
    add("SV_InsideTessFactor", SystemValue::kQuadInsideFactor, 2);
  }
}

void DxbcShaderTranslator::WriteOutputSignature() {
  dxbc::Signature& outputs = parts_.outputs;
  if (is_vertex_shader()) {
    outputs = DescribeInterpolators();
    outputs.push_back(
        {"SV_Position", 0, SystemValue::kPosition, ComponentType::kFloat, interface_.position});
    for (const dxbc::SignatureElement& distances : DescribeDistances())
      outputs.push_back(distances);
    if (modification_.vertex.output_point_size) {
      outputs.push_back(
          {.semantic = "YVPSIZE", .register_number = interface_.point_size, .mask = 0b0001});
    }
    return;
  }

  outputs.clear();
  const dxbc::SignatureElement coverage = {"SV_Coverage",        0,           SystemValue::kNone,
                                           ComponentType::kUint, kNoRegister, 0b0001};
  // Here coverage is the sole output, whatever colors or depth the guest's shader writes.
  // `DeclarePixelShaderInterface` stops at the same point.
  if (configuration_.rov_edram) {
    outputs.push_back(coverage);
    return;
  }
  // Unlike interpolators, targets are not packed: a shader that writes 0 and 2 has registers 0 and
  // 2, and none for 1.
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (!current_shader().writes_color_target(i)) continue;
    outputs.push_back({.semantic = "SV_Target", .index = i, .register_number = i});
  }
  if (TestsAlpha()) outputs.push_back(coverage);
  // The conversion needs a depth output even if the guest's shader writes no depth. The choice of
  // semantic has to match the register that is declared for it.
  if (current_shader().writes_depth() || ConvertsDepthToFloat24()) {
    outputs.push_back(
        {.semantic = OutputsDepthLessEqual() ? "SV_DepthLessEqual" : "SV_Depth", .mask = 0b0001});
  }
}

// Reads what the signatures and the body have left behind, so it has to come after both:
// `parts_.type` and `parts_.outputs` must be set, and a temp allocated later would be missing from
// the count.
void DxbcShaderTranslator::WriteShaderCode() {
  DxbcCodeWriter a(parts_.declarations, parts_.statistics);
  if (parts_.type == ProgramType::kDomain) DeclareDomain(a);
  a.EmitDclGlobalFlags(IsEarlyDepthStencilForced() ? dxbc::kGlobalForceEarlyDepthStencil : 0);
  bindings_.Declare(a, current_shader().constant_register_map());
  is_vertex_shader() ? DeclareVertexShaderInterface(a) : DeclarePixelShaderInterface(a);
  if (temps_.count()) a.EmitDclTemps(temps_.count());
  // Guest registers that are addressed dynamically stand in an indexable array, which is declared
  // apart from the plain temps.
  if (current_shader().uses_register_dynamic_addressing())
    a.EmitDclIndexableTemp(0, register_count_, 4);
}

void DxbcShaderTranslator::DeclareDomain(DxbcCodeWriter& a) {
  std::optional<Domain> domain = FindDomain(modification_.vertex.host_vertex_shader_kind);
  if (!domain) {
    EmitTranslationError("Unsupported host vertex shader type in WriteShaderCode", true);
    // Stands in after the error, because the two declarations below need some domain to read.
    domain = {dxbc::TessellatorDomain::kTriangle, 1};
  }
  a.EmitDclInputControlPointCount(domain->control_points);
  a.EmitDclTessellatorDomain(domain->shape);
}

void DxbcShaderTranslator::DeclareVertexShaderInterface(DxbcCodeWriter& a) {
  if (parts_.type == ProgramType::kVertex && register_count_) {
    a.EmitDclInputSgv(dxbc::Input(0).x(), SystemValue::kVertexId);
  }
  // The value is both the condition and the mask, so only the components that the code has read
  // are declared.
  if (interface_.domain_location_used) {
    a.EmitDclInput(dxbc::kDomainLocation.Mask(interface_.domain_location_used));
  }
  if (interface_.control_point_index_used) {
    const Domain domain = *FindDomain(modification_.vertex.host_vertex_shader_kind);
    a.EmitDclInput(dxbc::ControlPointInput(domain.control_points, 0).x());
  }

  // Takes the outputs from the finished signature, so the two cannot differ. The pixel shader
  // repeats the conditions instead, and there a change to one has to be made in the other.
  a.EmitDclOutputs(parts_.outputs);
}

void DxbcShaderTranslator::DeclarePixelShaderInterface(DxbcCodeWriter& a) {
  const ShaderModificationBits::Pixel& key = modification_.pixel;
  // Stops at the guest's registers, where the signature goes on. With a mask of 0b1011 and two
  // registers the signature lists three elements, but only inputs 0 and 1 are declared.
  for (uint32_t i = 0; i < std::min(register_count_, kUcodeInterpolatorCount); ++i) {
    if (!(interface_.interpolator_mask >> i & 1)) continue;
    // The centroid bit goes by the guest's number of the interpolator, the input register by the
    // packed one.
    a.EmitDclInputPs(
        key.centroid_mask >> i & 1 ? Interpolation::kLinearCentroid : Interpolation::kLinear,
        dxbc::Input(CountInterpolatorsBelow(i)));
  }
  if (key.param_gen_point) {
    a.EmitDclInputPs(Interpolation::kLinear, dxbc::Input(interface_.point_coordinates)["xy"]);
  }
  if (interface_.position_used) {
    // The position is in screen space, so it is interpolated without perspective, and at the
    // sample itself when each sample is shaded.
    a.EmitDclInputPsSiv(IsShadedPerSample() ? Interpolation::kLinearNoPerspectiveSample
                                            : Interpolation::kLinearNoPerspective,
                        dxbc::Input(interface_.position).Mask(interface_.position_used),
                        SystemValue::kPosition);
  }
  // The shift binds tighter than the or: the front face flag is bit 0 (x) and the sample index bit
  // 1 (y). Both together give 0b0011, and one declaration covers them since they share a register.
  if (const uint32_t mask = interface_.front_face_used | ExportsFromFirstSample() << 1) {
    a.EmitDclInputPsSgv(dxbc::Input(interface_.front_face).Mask(mask), SystemValue::kIsFrontFace);
  }
  // Coverage as an input is a register of its own kind, and has no element in the input signature.
  if (configuration_.rov_edram || ExportsFromFirstSample()) a.EmitDclInput(dxbc::kInputCoverage);
  if (configuration_.rov_edram) return a.EmitDclOutput(dxbc::kOutputCoverage);

  // From here on the conditions are those of `WriteOutputSignature`, in the same order.
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (current_shader().writes_color_target(i)) a.EmitDclOutput(dxbc::Output(i));
  }
  if (TestsAlpha()) a.EmitDclOutput(dxbc::kOutputCoverage);
  if (current_shader().writes_depth() || ConvertsDepthToFloat24()) {
    a.EmitDclOutput(OutputsDepthLessEqual() ? dxbc::kOutputDepthLessEqual : dxbc::kOutputDepth);
  }
}

}  // namespace zub::graphics
