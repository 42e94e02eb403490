// Looking into the cache's shaders while the game runs: dumps, and pixel shaders that show
// something else than their colour.
//
// Flags select a shader by the low half of its microcode's hash, which is the same in every run.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>

#include "d3d9/renderer/flags.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

class ShaderProbes {
 public:
  // These two are called before a shader is first made.
  static void DumpIfSelected(const ShaderRecord& record);
  static void DisplayRegisterIfSelected(uint64_t hash, std::span<uint32_t> tokens);

  // Makes the pixel shaders anew whose selection has changed.
  void PollDebugRebuild(IDirect3DDevice9Ex& device,
                        std::unordered_map<uint64_t, ShaderRecord>& records);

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

  Selection selection_;
  uint32_t last_solid_ = 0;
};

}  // namespace qx4::d3d9
