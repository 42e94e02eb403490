// What is drawn into: binds, clears and resolves.
#pragma once

#include <cstdint>

#include "execution/device_state.h"
#include "override_support.h"
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

struct Extent {
  bool operator==(const Extent&) const = default;

  uint32_t width = 0;
  uint32_t height = 0;
};

class RenderTargets {
 public:
  RenderTargets(IDirect3DDevice9Ex& device, DeviceState& state, Extent output_size);

  void Bind(const RenderTargetCommand& command);
  void Bind(const DepthStencilCommand& command);
  void Clear(const ClearCommand& command);
  // Changes the device's state without telling DeviceState.
  void ResolveCopy(const ResolveCommand& command);
  void ResolveClear(const ResolveCommand& command);
  // Puts the picture that the guest has last resolved for the display into the back buffer.
  void ShowFrontBuffer();

  // The surface that is bound as colour target 0, and its size.
  uint32_t color_surface() const { return color_surface_; }
  Extent size() const { return size_; }

 private:
  void ClearDevice(const D3DRECT* rect, DWORD flags, const ClearValues& values);

  IDirect3DDevice9Ex& device_;
  DeviceState& state_;
  ResourceTracker& tracker_ = ResourceTracker::Get();
  const Extent output_size_;
  const Extent guest_display_size_;
  Extent size_;
  uint32_t color_surface_ = 0;
  SurfaceDesc depth_surface_;
  uint32_t front_buffer_address_ = 0;
  OncePerKey reported_destinations_{512};
};

}  // namespace qx4::d3d9
