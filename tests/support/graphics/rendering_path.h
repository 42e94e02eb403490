// The ways in which the console's GPU draws on the real device. Drivers may lack what some of them
// take; the back end does without then.
#pragma once

#include <cstdint>
#include <string>

#include "../set_flag.h"
#include "test_device.h"

namespace zub::test {

struct RenderingPath {
  // Asks the device alone: a test that is going to be skipped need not start the console for it.
  bool IsOffered() const {
    if (!bindless && !ordered && scale == 1) return true;
    const D3D12_FEATURE_DATA_D3D12_OPTIONS options = test_device::TestDevice().Options();
    return (!bindless || options.ResourceBindingTier >= D3D12_RESOURCE_BINDING_TIER_2) &&
           (!ordered || options.ROVsSupported) &&
           (scale == 1 || options.TiledResourcesTier >= D3D12_TILED_RESOURCES_TIER_1);
  }

  Flags ToFlags() const {
    return {{"d3d12_bindless", bindless ? "true" : "false"},
            {"render_target_path_d3d12", ordered ? "rov" : "rtv"},
            {"resolution_scale", std::to_string(scale)}};
  }

  bool bindless = false;
  bool ordered = false;
  uint32_t scale = 1;
};

}  // namespace zub::test
