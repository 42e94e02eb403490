// All that the renderer has while it has a device, and the course of a frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "diagnostics/frame_profiler.h"
#include "execution/command_executor.h"
#include "execution/draw_worker.h"
#include "output_window.h"
#include "recording/draw_recording.h"
#include "recording/shader_resolver.h"
#include "renderer.h"

namespace qx4::d3d9 {

// Geometry that a draw's call brings along, at virtual addresses.
struct UserVertices {
  uint32_t address;
  uint32_t count;
  uint32_t stride;
};

struct UserIndices {
  uint32_t address;
  uint32_t index_size;
};

class Renderer::Session {
 public:
  // Null when the device cannot be made. A session is made and destroyed on the UI thread.
  static std::unique_ptr<Session> Open(std::unique_ptr<OutputWindow> output);
  ~Session();

  void BeginFrame();
  void CaptureDirtyMasks(const GuestDevice& device);
  void DrawIndexed(uint32_t device, const DrawRange& range);
  void DrawVertices(uint32_t device, const DrawRange& range);
  void DrawUserVertices(uint32_t device, const DrawRange& range, const UserVertices& vertices,
                        const std::optional<UserIndices>& indices);
  void Record(const CommandRecord& record);
  void RecordTarget(const RenderTargetCommand& command);
  void RecordResolve(ResolveCommand command);
  void CountSubmittedDraw() { ++draws_submitted_; }
  void Present();

  // Afterwards the caller may use the device, the executor and the tracker.
  void WaitForWorker();

  IDirect3DDevice9Ex* device() const { return device_.Get(); }

 private:
  Session(std::unique_ptr<OutputWindow> output, platform::ComPtr<IDirect3DDevice9Ex> device,
          uint32_t max_anisotropy);

  // complete(draw, number of its snapshot) answers the record, or none when it cannot be drawn.
  template <class Complete>
  void RecordDraw(uint32_t device_address, const DrawRange& range, Complete complete);
  void ResolveShaders(uint32_t device_address, const GuestDevice& device, DrawStateSnapshot& draw);
  std::optional<UserData> TakeUserData(const DrawStateSnapshot& draw, const UserVertices& vertices,
                                       const std::optional<UserIndices>& indices);
  void MakeRoom();
  void DispatchRecord(const CommandRecord& record);
  void ResetFrame();

  const std::unique_ptr<OutputWindow> output_;
  const platform::ComPtr<IDirect3DDevice9Ex> device_;
  FrameProfiler profiler_;
  DrawRecording recording_;
  ShaderResolver shaders_;
  CommandExecutor executor_;
  DrawWorker worker_;

  bool async_this_frame_ = false;
  Extent recorded_target_size_;  // for messages: the executor may be far behind
  uint64_t draws_submitted_ = 0;
  uint64_t frames_presented_ = 0;
};

}  // namespace qx4::d3d9
