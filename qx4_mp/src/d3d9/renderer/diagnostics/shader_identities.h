// Tells which microcode the guest's shader objects have, while draws are recorded.
#pragma once

#include <cstdint>
#include <unordered_set>

#include "d3d9/renderer/flags.h"
#include "recording/draw_state.h"

namespace qx4::d3d9 {

class ShaderIdentities {
 public:
  void Report(const DrawStateSnapshot& draw, const PerStage<const ShaderRecord*>& records) {
    if (FLAGS(qx4_d3d9_dbg_shaderid_n) || FLAGS(qx4_d3d9_dbg_blend_ps)) ReportIfNew(draw, records);
  }

 private:
  void ReportIfNew(const DrawStateSnapshot& draw, const PerStage<const ShaderRecord*>& records);

  std::unordered_set<uint32_t> reported_;
};

}  // namespace qx4::d3d9
