// Reports of the constants that shaders get, while draws are recorded.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_set>
#include <utility>

#include "d3d9/renderer/flags.h"
#include "shaders/guest_constants.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

// The flags are read for every call, so reports can be turned on while the game runs. One instance
// has to be kept across draws, because its members are what stops the repeats.
class ConstantProbes {
 public:
  void Report(const ShaderRecord& record, GuestConstants& constants,
              std::span<const Vector> resolved) {
    if (FLAGS(qx4_d3d9_dbg_literals)) ReportLiterals(record, constants);
    if (FLAGS(qx4_d3d9_dbg_const_obj) == constants.literals().shader_object()) {
      ReportConstant(record, resolved);
    }
  }

 private:
  void ReportLiterals(const ShaderRecord& record, GuestConstants& constants);
  void ReportConstant(const ShaderRecord& record, std::span<const Vector> resolved);

  std::unordered_set<uint32_t> objects_with_reported_literals_;
  // Starts as {0, 0}, so that selection counts as reported from the beginning.
  std::pair<uint32_t, uint32_t> reported_constant_;  // shader object and register
};

}  // namespace qx4::d3d9
