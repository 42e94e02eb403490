// A frame that the guest wants shown.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/d3d12.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics::d3d12 {

struct Swap {
  struct Size {
    uint32_t width = 0;
    uint32_t height = 0;

    bool operator==(const Size&) const = default;
  };

  uint64_t index = 0;
  bool is_probed = false;
  uint32_t packet_address = 0;
  Size packet_size;

  // The front buffer, which rests as a resource of non-pixel shaders.
  ID3D12Resource* texture = nullptr;
  D3D12_SHADER_RESOURCE_VIEW_DESC view{};
  xenos::TextureFormat format{};
  Size unscaled_size;

  Size output_size;
};

// The width or height that the packet asks for, in the texture's pixels, which may be scaled. Any
// of the three may be 0 for unknown.
constexpr uint32_t ComputeOutputExtent(uint32_t texture, uint32_t packet, uint32_t unscaled) {
  const uint32_t wanted = packet ? packet : unscaled;
  if (texture == 0) return wanted;
  if (wanted == 0) return texture;
  if (unscaled == 0) return std::min(wanted, texture);
  const uint64_t scaled =
      (uint64_t{std::min(wanted, unscaled)} * texture + unscaled / 2) / unscaled;
  return static_cast<uint32_t>(std::clamp<uint64_t>(scaled, 1, texture));
}

// The presenter's image.
inline constexpr DXGI_FORMAT kGuestOutputFormat = DXGI_FORMAT_R10G10B10A2_UNORM;
inline constexpr D3D12_RESOURCE_STATES kGuestOutputState =
    D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
inline constexpr D3D12_RESOURCE_STATES kSwapTextureState =
    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

}  // namespace zub::graphics::d3d12
