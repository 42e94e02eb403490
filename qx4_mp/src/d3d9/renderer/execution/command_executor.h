// Turns records into calls of the device.
//
// It belongs to the thread that executes: the draw worker while that has records, otherwise the
// guest's thread that holds the renderer's lock.
#pragma once

#include <array>
#include <cstdint>

#include "diagnostics/draw_aids.h"
#include "diagnostics/frame_profiler.h"
#include "diagnostics/picker.h"
#include "execution/device_constants.h"
#include "execution/device_state.h"
#include "execution/render_targets.h"
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

class CommandExecutor {
 public:
  CommandExecutor(IDirect3DDevice9Ex& device, Extent output_size, uint32_t max_anisotropy,
                  FrameProfiler& profiler);

  void BeginFrame();
  void ExecuteCommand(const DrawRecording& recording, size_t record);
  // Leaves the frame's picture in the back buffer.
  void EndFrame();
  // Called after somebody else has used the device.
  void InvalidateStateCache();

  Picker& picker() { return picker_; }
  uint64_t draws_executed() const { return draws_executed_; }

 private:
  // The draw that the bound textures were chosen for: another one like it need not look for its
  // own.
  struct TextureBindingMemo {
    uint32_t sampler_mask = 0;
    uint64_t draw_key = 0;
    std::array<TextureFetchWords, kSamplerCount> fetch;
  };

  void ExecuteDraw(const DrawStateSnapshot& draw);
  void DrawVertices(const DrawStateSnapshot& draw);
  void DrawUserData(const DrawStateSnapshot& draw, const UserData& data);
  void ExecuteResolve(const ResolveCommand& command);

  void ApplyViewport(const DrawStateSnapshot& draw);
  bool ApplyShaders(const DrawStateSnapshot& draw);
  const VertexLayout* ApplyVertexLayout(const DrawStateSnapshot& draw);
  void Apply(const VertexLayout& layout);
  // Returns how many vertices all streams have.
  uint32_t BindVertexStreams(const DrawStateSnapshot& draw, ItemRange drawn);
  bool HasTexturesOf(const DrawStateSnapshot& draw) const;
  void BindTextures(const DrawStateSnapshot& draw);
  void BindTexture(const DrawStateSnapshot& draw, uint32_t sampler);
  // False when a debugging aid hides the draw.
  bool ApplyRenderStates(const DrawStateSnapshot& draw);
  template <class Call>
  HRESULT IssueDraw(const DrawStateSnapshot& draw, Primitives primitives, Call call);

  IDirect3DDevice9Ex& device_;
  const uint32_t max_anisotropy_;
  FrameProfiler& profiler_;
  ResourceTracker& tracker_ = ResourceTracker::Get();
  DeviceState state_;
  RenderTargets targets_;
  DeviceConstants constants_;
  DrawAids aids_;
  Picker picker_;

  std::array<Vector, 2> viewport_correction_{};
  uint32_t sampler_usage_ = 0;
  TextureBindingMemo bound_textures_;
  uint64_t draws_executed_ = 0;
  uint64_t failed_draws_ = 0;
};

// Logs a draw that is left out, once for each reason. A reason has to be a literal.
void ReportDroppedDraw(const char* reason);

}  // namespace qx4::d3d9
