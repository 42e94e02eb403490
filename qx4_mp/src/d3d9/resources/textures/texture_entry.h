// What the texture cache keeps of a texture, and what it shows of a decode to those who watch.
#pragma once

#include <cstdint>
#include <span>

#include "d3d9/resources/memory_mirror.h"
#include "d3d9/resources/textures/decode_plan.h"
#include "zub/core/bits.h"

namespace qx4::d3d9 {

struct TextureCacheEntry {
  bool Holds(uint64_t layout) const { return texture && signature == layout; }

  // These three change together, and only in TextureCache::Commit. A new image gets a new texture,
  // because others keep the old texture for the image that it shows.
  platform::ComPtr<IDirect3DBaseTexture9> texture;
  uint64_t signature = 0;  // of the guest's layout
  MipSource mip_source = MipSource::kNone;

  uint32_t bytes = 0;  // an estimate
  uint64_t last_bound_frame = 0;

  // Volumes and cubes are checked by this hash, and use none of the members below.
  uint64_t content_hash = 0;

  GuestRange source;
  GuestRange chain;  // empty unless the mips are the guest's
  uint32_t decoded_mip_address = 0;
  bool dirty = false;
  bool partial = false;      // a page of the source was all zero
  uint32_t good_frames = 0;  // in which the texture was served
  bool committed = false;    // true after enough good frames
  // A source that has not arrived is read again and again, with ever longer pauses.
  uint32_t retries = 0;
  uint64_t retry_frame = 0;
};

// A flat texture on its way from guest memory to the device.
struct Decode {
  // The bytes of the base level, with the padding of its rows, while the level is locked.
  std::span<const uint8_t> base_bytes() const {
    const bool is_blocks = plan.host.cpu_decoder == CpuDecoder::kNone;
    return {base.data, base.pitch * (is_blocks ? plan.base.blocks_y : plan.base.height)};
  }
  uint32_t first_page() const { return (fetch.base_address & kPhysicalAddressMask) / kPageSize; }
  uint32_t page_count() const { return zub::DivideRoundingUp(source.size(), kPageSize); }

  const TextureFetchDesc& fetch;
  uint32_t sampler;
  DecodePlan plan;
  std::span<const uint8_t> source;
  std::span<const uint8_t> chain_source;
  uint32_t empty_pages = 0;  // of the source
  platform::ComPtr<IDirect3DTexture9> staging;
  ConstRows base{};
  bool came_to_nothing = false;
};

}  // namespace qx4::d3d9
