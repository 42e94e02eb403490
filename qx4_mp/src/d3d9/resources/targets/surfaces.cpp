/*
 * Finds or creates the host surface for a guest colour or depth target. Both kinds live in one map
 * under a key of placement and size, so a key holds one kind at a time, and a request for the
 * other kind replaces the entry. The returned pointers are owned by the map and last until that
 * happens or a depth surface has to grow.
 */
#include "d3d9/resources/targets/surfaces.h"

#include <algorithm>
#include <bit>

#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

SurfaceKey KeyOf(const GuestSurface& surface) {
  reg::ColorInfo placement = surface.info;
  // With the format cleared, targets that differ in nothing else get the same key. Placement bits
  // 0x200 and size bits 0x500 give 0x0000020000000500.
  placement.format = {};
  return uint64_t{std::bit_cast<uint32_t>(placement)} << 32 |
         std::bit_cast<uint32_t>(surface.size.value());
}

}  // namespace

IDirect3DSurface9* Surfaces::GetColor(const SurfaceDesc& guest, uint32_t index) {
  const GuestSurface& object = guest.object;
  if (!object.has_valid_size()) return nullptr;
  const SurfaceKey key = KeyOf(object);
  SurfaceEntry& entry = entries_[key];
  if (entry.surface && !entry.depth) return entry.surface.Get();

  entry = {.width = object.width(), .height = object.height()};
  // With no borrower yet, value_or yields this key and the test passes. Afterwards the same key
  // alone can get the back buffer, even if its entry was replaced by depth in between.
  if (index == 0 && entry.width == back_buffer_.width && entry.height == back_buffer_.height &&
      back_buffer_borrower_.value_or(key) == key) {
    back_buffer_borrower_ = key;
    entry.surface = back_buffer_.surface;
  } else if (CreateWithTexture(entry, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8)) {
    ZUB_INFO(Gpu, "qx4_d3d9: created colour target {}x{} for guest surface 0x{:08X}", entry.width,
             entry.height, guest.address);
  } else {
    ZUB_ERROR(Gpu, "qx4_d3d9: render target CreateTexture({}x{}) failed", entry.width,
              entry.height);
  }
  return entry.surface.Get();
}

IDirect3DSurface9* Surfaces::GetDepth(const SurfaceDesc& guest, uint32_t color_width,
                                      uint32_t color_height) {
  const GuestSurface& object = guest.object;
  if (!object.has_valid_size()) return nullptr;
  const uint32_t width = object.width();
  // The host needs depth for all of the colour target, where the guest needs it for what it draws.
  const uint32_t height =
      width < color_width ? object.height() : std::max(object.height(), color_height);
  SurfaceEntry& entry = entries_[KeyOf(object)];
  // A surface that is taller than needed is kept; a shorter one is replaced, and its contents are
  // lost.
  if (entry.surface && entry.depth && entry.height >= height) return entry.surface.Get();

  entry = {.width = width, .height = height, .depth = true};
  // If INTZ is missing or its creation fails, a plain surface without a texture takes its place,
  // and FindDepthTexture then returns null.
  if (has_intz_ && CreateWithTexture(entry, D3DUSAGE_DEPTHSTENCIL, D3DFMT_INTZ)) {
    ZUB_INFO(Gpu, "qx4_d3d9: created INTZ depth target {}x{} for guest surface 0x{:08X}", width,
             height, guest.address);
  } else if (FAILED(device_.CreateDepthStencilSurface(
                 width, height, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, TRUE,
                 entry.surface.ReleaseAndGetAddressOf(), nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: depth target {}x{} failed", width, height);
  }
  return entry.surface.Get();
}

IDirect3DTexture9* Surfaces::FindDepthTexture(const SurfaceDesc& guest) {
  const auto found = entries_.find(KeyOf(guest.object));
  return found != entries_.end() && found->second.depth ? found->second.texture.Get() : nullptr;
}

bool Surfaces::CreateWithTexture(SurfaceEntry& entry, DWORD usage, D3DFORMAT format) {
  // The entry gets the texture after its surface is there, so a failure leaves both null and the
  // next request tries again.
  platform::ComPtr<IDirect3DTexture9> texture;
  if (FAILED(device_.CreateTexture(entry.width, entry.height, 1, usage, format, D3DPOOL_DEFAULT,
                                   texture.ReleaseAndGetAddressOf(), nullptr)) ||
      FAILED(texture->GetSurfaceLevel(0, entry.surface.ReleaseAndGetAddressOf()))) {
    return false;
  }
  entry.texture = std::move(texture);
  return true;
}

}  // namespace qx4::d3d9
