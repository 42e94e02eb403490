// A frame that the guest wants shown.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/d3d12.h"
#include "zub/graphics/xenos.h"
#include "zub/ui/d3d12/d3d12_presenter.h"

namespace zub::graphics::d3d12 {

struct Swap {
  uint64_t index = 0;
  bool is_probed = false;
  uint32_t packet_address = 0;
  ui::PixelSize packet_size;

  // The front buffer, which rests as a resource of non-pixel shaders.
  ID3D12Resource* texture = nullptr;
  D3D12_SHADER_RESOURCE_VIEW_DESC view{};
  xenos::TextureFormat format{};
  ui::PixelSize unscaled_size;
  ui::PixelSize texture_size;  // of the picture: the resource may be larger

  ui::PixelSize output_size;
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
inline constexpr DXGI_FORMAT kGuestOutputFormat = ui::d3d12::D3D12Presenter::kGuestOutputFormat;
inline constexpr D3D12_RESOURCE_STATES kGuestOutputState =
    ui::d3d12::D3D12Presenter::kGuestOutputState;
inline constexpr D3D12_RESOURCE_STATES kSwapTextureState =
    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

}  // namespace zub::graphics::d3d12
