// What the device's constant registers hold.
//
// A draw brings the guest's values under a number, and the device has them as long as that stays
// the same. The shader decides what is where: the guest's constants, behind them the renderer's own
// (see shader_cache_image.h), and anywhere between them those that it defines. So with another
// shader nothing of a stage is known.
#pragma once

#include <array>
#include <optional>

#include "diagnostics/frame_profiler.h"
#include "platform/d3d9.h"
#include "recording/draw_state.h"

namespace qx4::d3d9 {

class DeviceConstants {
 public:
  DeviceConstants(IDirect3DDevice9Ex& device, FrameProfiler& profiler)
      : device_(device), profiler_(profiler) {}

  // Called for each draw, in this order.
  void UploadConstants(const DrawStateSnapshot::Shader& shader);
  void SetViewportConstants(const std::array<Vector, 2>& correction);
  void SetPixelSupportConstants(const DrawStateSnapshot& draw);

  // Called after somebody else may have set constants.
  void Forget() { known_ = {}; }

 private:
  struct StageConstants {
    const ShaderRecord* record = nullptr;
    uint64_t guest_values = 0;  // the number of the values that the device has
    std::optional<std::array<Vector, 2>> correction_or_alpha_test;
    std::optional<std::array<Vector, kSamplerCount>> texel_sizes;
  };

  void SetPair(StageConstants& known, const std::array<Vector, 2>& pair);
  void SetTexelSizes(StageConstants& known, const DrawStateSnapshot& draw);
  void Set(const ShaderRecord& record, uint32_t constant, const Vector& value);

  IDirect3DDevice9Ex& device_;
  FrameProfiler& profiler_;
  PerStage<StageConstants> known_;
};

}  // namespace qx4::d3d9
