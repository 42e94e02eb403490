// The guest's states as Direct3D 9 has them.
#pragma once

#include <array>
#include <cstdint>

#include "platform/d3d9.h"
#include "recording/draw_state.h"

namespace qx4::d3d9 {

D3DBLEND MapBlendFactor(xenos::BlendFactor factor);
D3DBLENDOP MapBlendOp(xenos::BlendOp op);
D3DCULL MapCullMode(reg::SetupModeControl control);
constexpr D3DCMPFUNC MapCompareFunction(xenos::CompareFunction function) {
  return static_cast<D3DCMPFUNC>(D3DCMP_NEVER + static_cast<uint32_t>(function));
}
D3DCOLOR PackColor(const Vector& color);

struct SamplerStates {
  D3DTEXTUREADDRESS address_u, address_v, address_w;
  D3DTEXTUREFILTERTYPE mag_filter, min_filter, mip_filter;
  uint32_t max_anisotropy;
  bool srgb;
  uint32_t max_mip_level = 0;
};
SamplerStates MapSampler(const TextureFetchDesc& fetch, uint32_t device_max_anisotropy,
                         bool honors_base_map);

// The device's viewport has whole pixels and lies inside the target. What the guest's transform
// does beyond that is left to the vertex shader.
struct HostViewport {
  D3DVIEWPORT9 viewport;             // may be empty
  std::array<Vector, 2> correction;  // scale and offset, in clip space
};
HostViewport ComputeViewport(const ViewportTransform& transform, uint32_t target_width,
                             uint32_t target_height);

}  // namespace qx4::d3d9
