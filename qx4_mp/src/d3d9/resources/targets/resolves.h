// What the guest has resolved, by the address of its destination.
//
// The pixels stay on the device: a draw that samples the address is given the texture that they
// were copied to. That ends when the guest writes to the memory, or reads it as something else: it
// has put another texture there.
#pragma once

#include <cstdint>

#include "d3d9/resources/memory_mirror.h"
#include "d3d9/resources/requests.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/targets/depth_blit.h"
#include "d3d9/resources/textures/texture_cache.h"
#include "d3d9/resources/tracker_state.h"
#include "d3d9/texture_fetch.h"

namespace qx4::d3d9 {

struct ResolveEntry {
  platform::ComPtr<IDirect3DTexture9> texture;
  uint32_t width = 0;
  uint32_t height = 0;
  D3DFORMAT format = D3DFMT_UNKNOWN;
  xenos::TextureFormat guest_format{};
  GuestRange memory;
  uint64_t writes_before = 0;   // noted by the mirror when the guest asked for the last resolve
  bool is_overwritten = false;  // by the guest, since that resolve
};

struct ResolvedColor {
  IDirect3DTexture9* texture = nullptr;
  RECT area{};  // what the resolve has changed
};

class Resolves {
 public:
  Resolves(IDirect3DDevice9Ex& device, TrackerState& state, MemoryMirror& mirror,
           TextureCache& textures)
      : device_(device), state_(state), mirror_(mirror), textures_(textures), depth_blit_(device) {}

  // When the guest asks for a resolve, which may be executed later, by another thread. Returns its
  // `writes_before`.
  uint64_t Watch(const TextureFetchDesc& destination);

  // From the device's target 0. Around the area the texture keeps its texels.
  ResolvedColor CopyColor(const TextureFetchDesc& destination, const ResolveArea& area,
                          uint64_t writes_before);
  void CopyDepth(const TextureFetchDesc& destination, const ResolveArea& area,
                 uint64_t writes_before, IDirect3DTexture9& depth);

  IDirect3DTexture9* FindTexture(uint32_t address);
  // The texture that stands for a fetch. Null when the fetch is to be decoded from memory.
  IDirect3DTexture9* Serve(const TextureFetchDesc& fetch);

  void ApplyWrites(const GuestWrites& writes);
  void Invalidate(GuestRange range);

  size_t size() const { return entries_.size(); }

 private:
  ResolveEntry& FindOrAddResolveEntry(uint32_t address);
  // Readies the entry for new pixels. True when its texture was replaced, be it by none.
  bool Renew(ResolveEntry& entry, const TextureFetchDesc& destination, uint64_t writes_before,
             D3DFORMAT format);
  void CopyGuestTexels(const TextureFetchDesc& destination, IDirect3DSurface9& target);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  MemoryMirror& mirror_;
  TextureCache& textures_;
  DepthBlit depth_blit_;
  SlotTable<ResolveEntry> entries_;
};

}  // namespace qx4::d3d9
