// Finds the host's shaders for a draw that is being recorded, and gathers their constants: anew
// when the guest may have changed them, otherwise the draw gets those of the draw before.
#pragma once

#include <array>
#include <cstdint>

#include "diagnostics/constant_probes.h"
#include "diagnostics/frame_profiler.h"
#include "diagnostics/shader_identities.h"
#include "override_support.h"
#include "recording/draw_recording.h"
#include "shaders/guest_constants.h"

namespace qx4::d3d9 {

class ShaderResolver {
 public:
  explicit ShaderResolver(FrameProfiler& profiler) : profiler_(profiler) {}

  // Called before the guest's library clears its marks of changed constants.
  void NoteDirtyMasks(const GuestDevice& device);
  // False when a shader is not in the cache.
  bool ResolveShadersAndConstants(uint32_t device_address, const GuestDevice& device,
                                  DrawStateSnapshot& draw, PerStage<ConstantArena>& arenas);
  void ReportCacheMiss(const DrawStateSnapshot& draw, uint32_t target_width,
                       uint32_t target_height);

  // Called between frames: the guest may have put other shaders at the same addresses.
  void ForgetShaders();

  uint64_t cache_misses() const { return cache_misses_; }

 private:
  struct MemoSlot {
    uint64_t key = 0;
    const ShaderRecord* record = nullptr;
  };
  static constexpr uint32_t kMemoBits = 12;
  using ShaderLookupMemo = std::array<MemoSlot, 1 << kMemoBits>;

  // What a stage's constants are made from. Objects with the same microcode can differ in their
  // literals.
  struct ConstantSource {
    bool operator==(const ConstantSource&) const = default;

    const ShaderRecord* record = nullptr;
    uint32_t object = 0;
    uint32_t device = 0;
    uint64_t binding_changes = 0;
  };
  struct StageConstants {
    ConstantSource source;
    GuestConstantValues gathered;
    ShaderLiterals literals;
  };

  const ShaderRecord* FindShaderRecord(const DrawStateSnapshot::Shader& shader, Stage stage);
  const ShaderRecord* LookUp(const DrawStateSnapshot::Shader& shader, Stage stage);
  void Gather(const GuestDevice& device, const ConstantBindingStore& bindings,
              StageConstants& constants, ConstantArena& arena);

  FrameProfiler& profiler_;
  ShaderLookupMemo memo_;
  PerStage<StageConstants> constants_;
  uint64_t gather_count_ = 0;
  ShaderIdentities identities_;
  ConstantProbes probes_;
  uint64_t cache_misses_ = 0;
  OncePerKey reported_misses_{32};
};

}  // namespace qx4::d3d9
