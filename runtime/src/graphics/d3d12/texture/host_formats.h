// How the host keeps each of the guest's texture formats, and which shader brings the data there.
#pragma once

#include <cstdint>

#include "platform/d3d12.h"
#include "zub/graphics/pipeline/texture/key.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

// Messages name them by these numbers.
enum class LoadShaderIndex : uint8_t {
  k8 = 0,  // plain copies, by the bits of a block
  k16 = 1,
  k32 = 2,
  k64 = 3,
  k128 = 4,
  k1555 = 5,
  k565 = 6,
  k655 = 7,
  k4444 = 8,
  kCrYCbY = 10,
  kCrYCbYToRgba8 = 11,
  kYCrYCb = 12,
  kYCrYCbToRgba8 = 13,
  k111110 = 14,
  k111110Signed = 15,
  k101111 = 16,
  k101111Signed = 17,
  kDxt1ToRgba8 = 24,
  kDxt3ToRgba8 = 25,
  kDxt5ToRgba8 = 26,
  kDxnToRg8 = 27,
  kDxt3A = 28,
  kDxt3AAs1111 = 29,
  kDxt5AToR8 = 31,
  kCtx1 = 32,
  kDepthUnorm = 33,
  kDepthFloat = 34,
  kNone = 35,
};

// How the host keeps one texture.
struct HostFormat {
  DXGI_FORMAT resource = DXGI_FORMAT_UNKNOWN;  // unknown: the host cannot have it
  DXGI_FORMAT unsigned_view = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT signed_view = DXGI_FORMAT_UNKNOWN;
  LoadShaderIndex load_shader = LoadShaderIndex::kNone;
  bool keeps_blocks = false;  // of several texels
};

HostFormat HostFormatOf(const TextureKey& key, const ui::d3d12::D3D12Provider& provider);

// Whether signed values need a load of their own, and not just another view.
bool NeedsSignedCopy(xenos::TextureFormat format);
uint32_t HostSwizzleOf(xenos::TextureFormat format);

}  // namespace zub::graphics::d3d12
