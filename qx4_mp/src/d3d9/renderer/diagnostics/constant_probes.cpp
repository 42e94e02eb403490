/*
 * Writes to the log which values a shader's constants have and where they come from. One report
 * goes through the upper constants of a shader and tells for each whether the literal table
 * supplies it. The other follows a single constant, chosen by flags, to the values resolved for
 * the host. Both run for draws that are being recorded, so each remembers what it has reported and
 * stays silent on repeats.
 */
#include "diagnostics/constant_probes.h"

#include <fmt/ranges.h>

#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr PerStage<const char*> kStageNames = {"vs", "ps"};
// Where the game's compiler puts a shader's literals.
constexpr uint32_t kFirstUsualLiteral = 252;

}  // namespace

void ConstantProbes::ReportLiterals(const ShaderRecord& record, GuestConstants& constants) {
  const uint32_t object = constants.literals().shader_object();
  const GuestShader shader(object, record.stage());
  // The flag is also the limit on objects: with 2, the first two shaders are reported and a third
  // finds the set full. The insertion comes last, so an object that fails the earlier tests takes
  // up no place.
  if (!shader || objects_with_reported_literals_.size() >= FLAGS(qx4_d3d9_dbg_literals) ||
      !objects_with_reported_literals_.insert(object).second) {
    return;
  }
  const char* const stage = kStageNames[record.stage()];
  for (uint32_t constant = kFirstUsualLiteral; constant < kConstantCount; ++constant) {
    const Vector value = constants.Read(constant);
    ZUB_INFO(
        Gpu, "qx4_d3d9: LITERAL {} obj={:08X} c{} = {}  source={}", stage, object, constant,
        fmt::join(value, " "),
        constants.literals().Find(constant) ? "shader literal table" : "SHADOW/RING (likely zero)");
  }
  ZUB_INFO(Gpu,
           "qx4_d3d9: LITERAL {} obj={:08X} literal_count={} file_base={} def_offset={:#x} "
           "physical={:08X} remapCount={}",
           stage, object, constants.literals().range_count(), kConstantCount * record.stage(),
           shader.description().literal_table_offset.value(), shader.base_address(),
           record.entry->remap_count);
}

void ConstantProbes::ReportConstant(const ShaderRecord& record, std::span<const Vector> resolved) {
  const std::pair wanted = {FLAGS(qx4_d3d9_dbg_const_obj), FLAGS(qx4_d3d9_dbg_const_reg)};
  // Stores the new selection and returns the old one, so a selection is reported for the first
  // matching draw only. A change of either flag brings a new report.
  if (std::exchange(reported_constant_, wanted) == wanted) return;
  const auto [object, constant] = wanted;
  const char* const stage = kStageNames[record.stage()];
  const bool is_defined = record.Defines(constant);
  // The register comes from a flag and can be any number, so it is checked before it serves as an
  // index into the resolved values.
  if (constant >= resolved.size()) {
    ZUB_INFO(
        Gpu,
        "qx4_d3d9: CONSTPROBE {} obj={:08X} host c{} is OUTSIDE the uploaded window (count={}, "
        "remapCount={}, def={}) -- the shader reads whatever is left there",
        stage, object, constant, resolved.size(), record.entry->remap_count, is_defined);
    return;
  }
  ZUB_INFO(Gpu,
           "qx4_d3d9: CONSTPROBE {} obj={:08X} host c{} = {} | guest c{} remapCount={} def={} ({})",
           stage, object, constant, fmt::join(resolved[constant], " "), record.remap[constant],
           record.entry->remap_count, is_defined,
           is_defined ? "SHADER-SUPPLIED def, our upload skips it" : "uploaded by us");
}

}  // namespace qx4::d3d9
