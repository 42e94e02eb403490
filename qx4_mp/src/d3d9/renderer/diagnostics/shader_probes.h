// Looking into the cache's shaders while the game runs: dumps, reports of constants, and pixel
// shaders that show something else than their colour.
//
// Flags select a shader by the low half of its microcode's hash, which is the same in every run.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "d3d9/renderer/flags.h"
#include "shaders/guest_constants.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

class ShaderProbes {
 public:
  // Before a shader is first made.
  static void DumpIfSelected(const ShaderRecord& record);
  static void DisplayRegisterIfSelected(uint64_t hash, std::span<uint32_t> tokens);

  // Makes the pixel shaders anew whose selection has changed.
  void PollDebugRebuild(IDirect3DDevice9Ex& device,
                        std::unordered_map<uint64_t, ShaderRecord>& records);

  void ReportConstants(const ShaderRecord& record, GuestConstants& constants,
                       std::span<const Vector> resolved) {
    if (FLAGS(qx4_d3d9_dbg_literals)) ReportLiterals(record, constants);
    if (FLAGS(qx4_d3d9_dbg_const_obj) == constants.literals().shader_object()) {
      ReportConstant(record, resolved);
    }
  }

 private:
  struct Selection {
    static Selection FromFlags();
    bool operator==(const Selection&) const = default;

    uint32_t dumped = 0;
    uint32_t probed = 0;
    uint32_t solid = 0;
    uint32_t forced_side = 0;
    uint32_t truncate_at = 0;
    DisplayedRegister displayed;
  };

  // Returns whether the tokens were rewritten.
  bool Rebuild(IDirect3DDevice9Ex& device, ShaderRecord& record) const;
  void ReportLiterals(const ShaderRecord& record, GuestConstants& constants);
  void ReportConstant(const ShaderRecord& record, std::span<const Vector> resolved);

  Selection selection_;
  uint32_t last_solid_ = 0;
  std::unordered_set<uint32_t> objects_with_reported_literals_;
  std::pair<uint32_t, uint32_t> reported_constant_;  // object and register
};

}  // namespace qx4::d3d9
