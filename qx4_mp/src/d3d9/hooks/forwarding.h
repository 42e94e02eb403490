// What the overrides of the guest's Direct3D library share.
#pragma once

#include <cstdint>

#include "d3d9/renderer/flags.h"
#include "d3d9/renderer/renderer.h"

namespace qx4::d3d9 {

// Whether this renderer draws the game, by the flag's value at the start. A later change does not
// count: the other renderer would neither take over nor give way.
inline bool IsForwarding() {
  static const bool is_forwarding = FLAGS(qx4_d3d9);
  return is_forwarding;
}

// Called before every guest function that may send the device's constants: the renderer would never
// learn of a change whose mark was cleared without a draw.
inline void CaptureDirtyMasks(uint32_t device) {
  if (IsForwarding()) Renderer::Get().CaptureDirtyMasks(device);
}

// Counts a draw as inside or outside the playback of a command buffer.
void CountGuestDraw();

}  // namespace qx4::d3d9
