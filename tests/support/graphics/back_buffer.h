// What a Direct3D 9 device has presented last.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "platform/d3d9.h"

namespace zub::test {

// Copies back buffer 0 into ordinary memory while it is constructed, so the pixels stay readable
// when the device goes on. The path leads through a surface in system memory of the same size and
// format, as GetRenderTargetData demands. Pixels must have 32 bits.
struct BackBuffer {
  explicit BackBuffer(IDirect3DDevice9Ex& device) {
    platform::ComPtr<IDirect3DSurface9> surface, copy;
    device.GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, surface.ReleaseAndGetAddressOf());
    D3DSURFACE_DESC desc;
    surface->GetDesc(&desc);
    width = desc.Width;
    height = desc.Height;
    device.CreateOffscreenPlainSurface(width, height, desc.Format, D3DPOOL_SYSTEMMEM,
                                       copy.ReleaseAndGetAddressOf(), nullptr);
    device.GetRenderTargetData(surface.Get(), copy.Get());
    D3DLOCKED_RECT locked;
    copy->LockRect(&locked, nullptr, D3DLOCK_READONLY);
    pixels.resize(width * height);
    // The pitch of a locked surface can exceed the width in bytes, so each row is copied by itself
    // and the result has no gaps.
    for (uint32_t y = 0; y < height; ++y) {
      std::memcpy(&pixels[y * width], static_cast<uint8_t*>(locked.pBits) + y * locked.Pitch,
                  width * sizeof(D3DCOLOR));
    }
    copy->UnlockRect();
  }

  // 0xRRGGBB.
  uint32_t At(uint32_t x, uint32_t y) const { return pixels[y * width + x] & 0xFFFFFF; }

  uint32_t width, height;
  std::vector<D3DCOLOR> pixels;
};

}  // namespace zub::test
