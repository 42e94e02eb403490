// A level of a staging texture, locked for a scope.
#pragma once

#include <cstdint>

#include "d3d9/resources/textures/image.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

// What has levels: a texture, or else a face of a cube.
struct StagedImage {
  IDirect3DTexture9* texture = nullptr;
  IDirect3DCubeTexture9* cube = nullptr;
  D3DCUBEMAP_FACES face{};
};

class LockedLevel {
 public:
  LockedLevel(StagedImage image, uint32_t level)
      : image_(image),
        level_(level),
        result_(image.texture ? image.texture->LockRect(level, &locked_, nullptr, 0)
                              : image.cube->LockRect(image.face, level, &locked_, nullptr, 0)) {}
  ~LockedLevel() {
    if (FAILED(result_)) return;
    image_.texture ? image_.texture->UnlockRect(level_)
                   : image_.cube->UnlockRect(image_.face, level_);
  }
  LockedLevel(const LockedLevel&) = delete;

  explicit operator bool() const { return SUCCEEDED(result_); }
  HRESULT result() const { return result_; }
  Rows rows() const {
    return {static_cast<uint8_t*>(locked_.pBits), static_cast<size_t>(locked_.Pitch)};
  }

 private:
  const StagedImage image_;
  const uint32_t level_;
  D3DLOCKED_RECT locked_{};
  const HRESULT result_;
};

}  // namespace qx4::d3d9
