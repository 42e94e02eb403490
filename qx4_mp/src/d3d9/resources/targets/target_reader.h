// Gives the CPU the pixels of a resolved texture. It waits for the device to draw them.
#pragma once

#include <cstdint>
#include <functional>

#include "d3d9/resources/textures/image.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

class TargetReader {
 public:
  explicit TargetReader(IDirect3DDevice9Ex& device) : device_(device) {}

  // Calls `use` with rows of A8R8G8B8. False when they cannot be read.
  bool Read(IDirect3DTexture9& texture, const std::function<void(ConstRows)>& use);

 private:
  IDirect3DDevice9Ex& device_;
  platform::ComPtr<IDirect3DSurface9> staging_;  // kept while the size stays
  uint32_t width_ = 0;
  uint32_t height_ = 0;
};

}  // namespace qx4::d3d9
