/*
 * Translates the guest's blend, cull, colour, sampler and viewport settings into Direct3D 9
 * values. The functions keep no state and touch no device: tables indexed by the guest's numbers
 * serve the enumerations, and arithmetic the rest. ComputeViewport splits the guest's transform
 * into a device viewport inside the target and a correction that the vertex shader applies in clip
 * space.
 */
#include "execution/state_mapping.h"

#include <algorithm>
#include <cmath>

#include "zub/graphics/pipeline/texture/anisotropy.h"

namespace qx4::d3d9 {
namespace {

// Blend factors by the guest's number.
constexpr D3DBLEND kBlendFactors[] = {D3DBLEND_ZERO,        D3DBLEND_ONE,
                                      D3DBLEND_ONE,         D3DBLEND_ONE,
                                      D3DBLEND_SRCCOLOR,    D3DBLEND_INVSRCCOLOR,
                                      D3DBLEND_SRCALPHA,    D3DBLEND_INVSRCALPHA,
                                      D3DBLEND_DESTCOLOR,   D3DBLEND_INVDESTCOLOR,
                                      D3DBLEND_DESTALPHA,   D3DBLEND_INVDESTALPHA,
                                      D3DBLEND_BLENDFACTOR, D3DBLEND_INVBLENDFACTOR,
                                      D3DBLEND_BLENDFACTOR, D3DBLEND_INVBLENDFACTOR,
                                      D3DBLEND_SRCALPHASAT};
// The guest has reverse subtract last, Direct3D before the minimum, so a plain cast would mix them
// up. The order of the entries is the guest's numbering.
constexpr D3DBLENDOP kBlendOps[] = {D3DBLENDOP_ADD, D3DBLENDOP_SUBTRACT, D3DBLENDOP_MIN,
                                    D3DBLENDOP_MAX, D3DBLENDOP_REVSUBTRACT};
// Direct3D 9 has five address modes for the guest's eight numbers, so 4 and 5 share the modes of 2
// and 3, and 7 that of 6.
constexpr D3DTEXTUREADDRESS kAddressModes[] = {
    D3DTADDRESS_WRAP,  D3DTADDRESS_MIRROR,     D3DTADDRESS_CLAMP,  D3DTADDRESS_MIRRORONCE,
    D3DTADDRESS_CLAMP, D3DTADDRESS_MIRRORONCE, D3DTADDRESS_BORDER, D3DTADDRESS_BORDER};

// The value limited to 0 and `high`; 0 for what is not a number.
float Limit(float value, float high) { return value > 0 ? std::min(value, high) : 0; }

D3DTEXTUREFILTERTYPE MapFilter(xenos::TextureFilter filter) {
  return filter == xenos::TextureFilter::kPoint ? D3DTEXF_POINT : D3DTEXF_LINEAR;
}

// The guest's number is a power of two plus one step: 3 gives 1 << 2 = 4 samples. Off and numbers
// beyond the last known step give 1, which MapSampler takes as no anisotropy.
uint32_t AnisotropyOf(xenos::AnisoFilter filter) {
  if (filter == xenos::AnisoFilter::kDisabled || filter > xenos::AnisoFilter::kMax16To1) return 1;
  return 1u << (static_cast<uint32_t>(filter) - 1);
}

struct Axis {
  float start, length;  // of the viewport
  float scale, offset;
};

// Fits one axis into the target and returns what the clamping took away. Scale 400 and offset 300
// on a target of 640 would span -100 to 700, so the viewport is 0 to 640, with scale 800 / 640 =
// 1.25 and offset (300 - 320) * 2 / 640 = -0.0625. Clip position 1 then lands on 320 + 320 *
// 1.1875 = 700, as the guest meant.
Axis FitAxis(float scale, float offset, float target_size, bool whole_target) {
  const float start = whole_target ? 0 : Limit(offset - std::abs(scale), target_size);
  const float end = whole_target ? target_size : Limit(offset + std::abs(scale), target_size);
  const float length = end - start;
  // An empty axis must not reach the divisions below.
  if (length <= 0) return {start, 0, 1, 0};
  return {start, length, scale * 2 / length, (offset - (start + length / 2)) * 2 / length};
}

}  // namespace

D3DBLEND MapBlendFactor(xenos::BlendFactor factor) {
  const auto index = static_cast<uint32_t>(factor);
  return index < std::size(kBlendFactors) ? kBlendFactors[index] : D3DBLEND_ONE;
}

D3DBLENDOP MapBlendOp(xenos::BlendOp op) {
  const auto index = static_cast<uint32_t>(op);
  return index < std::size(kBlendOps) ? kBlendOps[index] : D3DBLENDOP_ADD;
}

D3DCULL MapCullMode(reg::SetupModeControl control) {
  // Direct3D names the winding to drop, the guest the face: with clockwise fronts, the backs are
  // counter-clockwise.
  if (control.cull_back) return control.front_is_clockwise ? D3DCULL_CCW : D3DCULL_CW;
  if (control.cull_front) return control.front_is_clockwise ? D3DCULL_CW : D3DCULL_CCW;
  return D3DCULL_NONE;
}

D3DCOLOR PackColor(const Vector& color) {
  // Limiting first keeps a channel within its byte, and the half rounds: 0.5 becomes 128.
  const auto channel = [&](int i) { return static_cast<DWORD>(Limit(color[i], 1) * 255 + 0.5f); };
  return D3DCOLOR_ARGB(channel(3), channel(0), channel(1), channel(2));
}

SamplerStates MapSampler(const TextureFetchDesc& fetch, uint32_t device_max_anisotropy,
                         bool honors_base_map) {
  const xenos::AnisoFilter anisotropy =
      zub::graphics::ChooseAnisotropy({.mag = fetch.mag_filter,
                                       .min = fetch.min_filter,
                                       .mip = fetch.mip_filter,
                                       .anisotropy = fetch.aniso_filter,
                                       .has_mips = fetch.mip_max_level > fetch.mip_min_level});
  SamplerStates states = {
      .address_u = kAddressModes[static_cast<uint32_t>(fetch.clamp_x)],
      .address_v = kAddressModes[static_cast<uint32_t>(fetch.clamp_y)],
      .address_w = kAddressModes[static_cast<uint32_t>(fetch.clamp_z)],
      .mag_filter = MapFilter(fetch.mag_filter),
      .min_filter = MapFilter(fetch.min_filter),
      .mip_filter = MapFilter(fetch.mip_filter),
      .max_anisotropy = std::min(AnisotropyOf(anisotropy), device_max_anisotropy),
      .srgb = fetch.gamma};
  // The base map test has to come after this, or anisotropy would turn the mips on again.
  if (states.max_anisotropy > 1) {
    states.min_filter = D3DTEXF_ANISOTROPIC;
    states.mip_filter = D3DTEXF_LINEAR;
  }
  if (honors_base_map && fetch.mip_filter == xenos::TextureFilter::kBaseMap) {
    states.mip_filter = D3DTEXF_NONE;
  }
  return states;
}

HostViewport ComputeViewport(const ViewportTransform& transform, uint32_t target_width,
                             uint32_t target_height) {
  const auto& [scale, offset, in_shader] = transform;
  const Axis x = FitAxis(scale[0], offset[0], target_width, in_shader);
  // A usual guest transform with scale -360 and offset 360 on a height of 720 gives y.scale -1,
  // and the negation below makes it 1, so the shader changes nothing.
  const Axis y = FitAxis(scale[1], offset[1], target_height, in_shader);
  // Pixels count downwards and clip space upwards, so y changes its sign.
  return {.viewport = {.X = static_cast<DWORD>(x.start),
                       .Y = static_cast<DWORD>(y.start),
                       .Width = static_cast<DWORD>(x.length),
                       .Height = static_cast<DWORD>(y.length),
                       .MinZ = Limit(offset[2], 1),
                       .MaxZ = Limit(offset[2] + scale[2], 1)},
          .correction = {Vector{x.scale, -y.scale, in_shader ? scale[2] : 1, 0},
                         Vector{x.offset, -y.offset, in_shader ? offset[2] : 0, 0}}};
}

}  // namespace qx4::d3d9
