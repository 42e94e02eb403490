// The host's surfaces for the guest's colour and depth targets.
//
// Guest objects that name the same part of the EDRAM in the same size share one, whatever their
// colour format: the title draws into a target and into its gamma twin in turn.
#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "d3d9/resources/requests.h"

namespace qx4::d3d9 {

using SurfaceKey = uint64_t;

struct SurfaceEntry {
  // The texture whose level the surface is. Null for the back buffer, and for depth that cannot be
  // sampled.
  platform::ComPtr<IDirect3DTexture9> texture;
  platform::ComPtr<IDirect3DSurface9> surface;
  uint32_t width = 0;
  uint32_t height = 0;
  bool depth = false;
};

class Surfaces {
 public:
  Surfaces(IDirect3DDevice9Ex& device, bool has_intz) : device_(device), has_intz_(has_intz) {}

  void SetBackBuffer(IDirect3DSurface9* surface, uint32_t width, uint32_t height) {
    back_buffer_ = {.surface = surface, .width = width, .height = height};
  }

  IDirect3DSurface9* GetColor(const SurfaceDesc& guest, uint32_t index);
  IDirect3DSurface9* GetDepth(const SurfaceDesc& guest, uint32_t color_width,
                              uint32_t color_height);
  IDirect3DTexture9* FindDepthTexture(const SurfaceDesc& guest);

 private:
  bool CreateWithTexture(SurfaceEntry& entry, DWORD usage, D3DFORMAT format);

  IDirect3DDevice9Ex& device_;
  const bool has_intz_;
  std::unordered_map<SurfaceKey, SurfaceEntry> entries_;
  // The device's back buffer serves the first guest surface of its size that becomes target 0.
  SurfaceEntry back_buffer_;
  std::optional<SurfaceKey> back_buffer_borrower_;
};

}  // namespace qx4::d3d9
