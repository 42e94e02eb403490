// Copies depth into a colour target, which only a draw can do.
#pragma once

#include "platform/d3d9.h"

namespace qx4::d3d9 {

struct CopyRectangles {
  RECT source;
  RECT destination;
};

class DepthBlit {
 public:
  explicit DepthBlit(IDirect3DDevice9Ex& device) : device_(device) {}

  // Makes the shader at the first call. False when that has failed.
  bool EnsureDepthBlit();

  // Leaves the device's targets and sRGB writes as they were, and most other states changed.
  void Copy(IDirect3DTexture9& depth, IDirect3DSurface9& target, const CopyRectangles& rectangles,
            bool clears_target);

 private:
  void SetStates(IDirect3DTexture9& depth);
  void DrawQuad(IDirect3DTexture9& depth, const CopyRectangles& rectangles);

  IDirect3DDevice9Ex& device_;
  platform::ComPtr<IDirect3DPixelShader9> shader_;
  bool attempted_ = false;
};

}  // namespace qx4::d3d9
