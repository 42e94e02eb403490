/*
 * Logs, once per pixel shader object, the microcode hashes and sizes of a draw's two shaders and
 * whether each has a record, with reported_ remembering which objects were logged.
 */
#include "diagnostics/shader_identities.h"

#include "shaders/shader_cache.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

// The number of reports is limited, but the selected material is always reported.
void ShaderIdentities::ReportIfNew(const DrawStateSnapshot& draw,
                                   const PerStage<const ShaderRecord*>& records) {
  const auto& [vs, ps] = draw.shaders;
  const uint32_t selected = FLAGS(qx4_d3d9_dbg_blend_ps);
  const bool is_wanted =
      selected ? ps.object == selected : reported_.size() < FLAGS(qx4_d3d9_dbg_shaderid_n);
  // The insert comes last, so an object turned away by the limit or the selection is not marked as
  // reported and can still be logged later.
  if (!ps.object || !is_wanted || !reported_.insert(ps.object).second) return;

  const GuestMicrocode pixel = GuestShader(ps.object, kPixelStage).Microcode(ps.variant);
  const GuestMicrocode vertex = GuestShader(vs.object, kVertexStage).Microcode(vs.variant);
  ZUB_INFO(Gpu,
           "qx4_d3d9: SHADERID ps={:08X} ucode_hash={:016X} dwords={} sm3={} | vs={:08X} "
           "ucode_hash={:016X} dwords={} sm3={}",
           ps.object, GuestMicrocodeHash(pixel), pixel.bytes.size() / 4,
           records[kPixelStage] != nullptr, vs.object, GuestMicrocodeHash(vertex),
           vertex.bytes.size() / 4, records[kVertexStage] != nullptr);
}

}  // namespace qx4::d3d9
