// Guest textures that were decoded from memory, by their address and sampler.
//
// Serving a flat texture reads none of its texels: it is decoded again when a write watch has
// fired. Volumes and cubes are few, and are hashed once in each frame instead.
#pragma once

#include <cstdint>
#include <span>

#include "d3d9/resources/diagnostics/decode_reports.h"
#include "d3d9/resources/format_support.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/textures/texture_entry.h"
#include "d3d9/timing.h"

namespace qx4::d3d9 {

// Adds the time of its scope to the profile's lookups, less what the uploads in it took.
class LookupTimer {
 public:
  explicit LookupTimer(TrackerState& state)
      : profile_(state.profile.textures),
        upload_ns_before_(profile_.upload_ns),
        timer_(state.profiling, profile_.lookup_ns) {}
  ~LookupTimer() { profile_.lookup_ns -= profile_.upload_ns - upload_ns_before_; }

 private:
  ResourceProfile::Textures& profile_;
  const uint64_t upload_ns_before_;
  const ScopedNsTimer timer_;
};

class TextureCache {
 public:
  TextureCache(IDirect3DDevice9Ex& device, TrackerState& state, MemoryMirror& mirror,
               FormatSupport& format_support, IDirect3DBaseTexture9* white_texture)
      : device_(device),
        state_(state),
        mirror_(mirror),
        format_support_(format_support),
        white_texture_(white_texture),
        reports_(state, mirror) {}

  IDirect3DBaseTexture9* GetTexture(const TextureFetchDesc& fetch, uint32_t sampler);
  IDirect3DBaseTexture9* GetVolumeTexture(const TextureFetchDesc& fetch, uint32_t sampler);
  IDirect3DBaseTexture9* GetCubeTexture(const TextureFetchDesc& fetch, uint32_t sampler);

  void ApplyWrites(const GuestWrites& writes);
  // For what has changed unseen, or since the frame began.
  void Invalidate(GuestRange range);
  void Evict(uint64_t oldest_kept_frame);

  SlotTable<TextureCacheEntry>& entries() { return entries_; }

 private:
  // Flat textures.
  void CountGoodFrame(TextureCacheEntry& entry) const;
  IDirect3DBaseTexture9* WhiteOr(const TextureCacheEntry& entry, bool is_white) const;
  bool Rebuild(TextureCacheEntry& entry, uint64_t signature, const TextureFetchDesc& fetch,
               uint32_t sampler, const HostTextureFormat& host);
  bool ReadSources(Decode& decode);
  bool Stage(TextureCacheEntry& entry, Decode& decode);
  bool Upload(TextureCacheEntry& entry, uint64_t signature, const Decode& decode);
  platform::ComPtr<IDirect3DTexture9> Create(const Decode& decode, D3DPOOL pool);
  void ScheduleRetry(TextureCacheEntry& entry, bool is_wanted) const;
  void RedecodeAll();

  // Volumes and cubes.
  IDirect3DBaseTexture9* ServeByHash(uint64_t key, uint64_t signature,
                                     const TextureFetchDesc& fetch, uint64_t source_size,
                                     auto upload);
  bool UploadVolume(TextureCacheEntry& entry, uint64_t signature, const TextureFetchDesc& fetch,
                    const DecodePlan& plan, const uint8_t* source);
  bool UploadCube(TextureCacheEntry& entry, uint64_t signature, const TextureFetchDesc& fetch,
                  const DecodePlan& plan, const uint8_t* source);

  // Both kinds.
  std::span<const uint8_t> ReadSource(uint32_t address, uint64_t size);
  // Fills a new texture with the staged texels, and gives it to the entry. On a failure the entry
  // keeps what it has.
  bool Commit(TextureCacheEntry& entry, uint64_t signature, const DecodePlan& plan,
              IDirect3DBaseTexture9& staging, platform::ComPtr<IDirect3DBaseTexture9> texture);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  MemoryMirror& mirror_;
  FormatSupport& format_support_;
  IDirect3DBaseTexture9* const white_texture_;
  DecodeReports reports_;
  SlotTable<TextureCacheEntry> entries_;
};

}  // namespace qx4::d3d9
