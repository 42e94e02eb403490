// Finds the host's shaders for a draw that is being recorded, and gathers their constants.
#pragma once

#include <array>
#include <cstdint>

#include "diagnostics/frame_profiler.h"
#include "diagnostics/shader_identities.h"
#include "override_support.h"
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

class ShaderResolver {
 public:
  explicit ShaderResolver(FrameProfiler& profiler) : profiler_(profiler) {}

  // `dirty_masks`: all that the guest has marked since the last call. False when a shader is not in
  // the cache.
  bool ResolveShadersAndConstants(uint32_t device_address, const GuestDevice& device,
                                  const PerStage<uint64_t>& dirty_masks, DrawStateSnapshot& draw,
                                  ConstantArena& arena);
  void ReportCacheMiss(const DrawStateSnapshot& draw, uint32_t target_width,
                       uint32_t target_height);

  // When something else will have written the device's constants before the next draw.
  void ForgetConstants() { last_sources_ = {}; }
  // Between frames: the guest may have put other shaders at the same addresses.
  void ForgetShaders();

  uint64_t cache_misses() const { return cache_misses_; }

 private:
  struct MemoSlot {
    uint64_t key = 0;
    const ShaderRecord* record = nullptr;
  };
  static constexpr uint32_t kMemoBits = 12;
  using ShaderLookupMemo = std::array<MemoSlot, 1 << kMemoBits>;

  // What a stage's constants were made from. Objects with the same microcode can differ in their
  // literals.
  struct ConstantSource {
    bool operator==(const ConstantSource&) const = default;

    const ShaderRecord* record = nullptr;
    uint32_t object = 0;
    uint32_t device = 0;
    uint64_t binding_changes = 0;
  };

  const ShaderRecord* FindShaderRecord(const DrawStateSnapshot::Shader& shader, Stage stage);
  const ShaderRecord* LookUp(const DrawStateSnapshot::Shader& shader, Stage stage);

  FrameProfiler& profiler_;
  ShaderLookupMemo memo_;
  PerStage<ConstantSource> last_sources_;
  ShaderIdentities identities_;
  uint64_t cache_misses_ = 0;
  OncePerKey reported_misses_{32};
};

}  // namespace qx4::d3d9
