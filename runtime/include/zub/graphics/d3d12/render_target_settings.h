#pragma once

#include "zub/graphics/pipeline/render_target/key.h"

namespace zub::graphics::d3d12 {

// How the EDRAM's contents are kept on this device. Chosen once, from the flags and what the device
// can do.
struct RenderTargetSettings {
  // How many samples the host's target has. On a device without 2x, targets of two samples have
  // four, of which the first and the last are used.
  uint32_t HostSampleCount(xenos::MsaaSamples msaa) const {
    return Emulates(msaa) ? 4 : SampleCount(msaa);
  }
  uint32_t HostSampleMask(xenos::MsaaSamples msaa) const {
    return Emulates(msaa) ? 0b1001 : UINT32_MAX;
  }
  bool Emulates(xenos::MsaaSamples msaa) const {
    return msaa == xenos::MsaaSamples::k2X && !msaa_2x_native;
  }

  ResolutionScale scale;
  bool native_stencil_output = false;  // shaders can write the stencil reference
  bool gamma_as_unorm16 = false;       // gamma targets hold linear values in 16 bits
  bool depth_float24_round = false;
  bool depth_float24_convert_in_ps = false;
  bool msaa_2x_native = false;
};

}  // namespace zub::graphics::d3d12
