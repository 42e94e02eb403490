// The largest texture that each surface of the world has shown.
//
// At a distance the engine binds smaller versions, often before it has streamed them in. A surface
// is known by its draw's range of indices, and an image by its texture, which never gets another:
// the memory that it came from soon does.
#pragma once

#include <cstdint>

#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/tracker_state.h"
#include "d3d9/texture_fetch.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

class LargestTextures {
 public:
  LargestTextures(TrackerState& state, IDirect3DBaseTexture9* white_texture)
      : state_(state), white_texture_(white_texture) {}

  IDirect3DBaseTexture9* Prefer(uint64_t draw_key, uint32_t sampler, const TextureFetchDesc& fetch,
                                IDirect3DBaseTexture9* texture);
  void Evict(uint64_t oldest_kept_frame);
  // Forgets surfaces that have not come back. Draws from a ring of indices are a new surface each
  // time, which would keep every picture of a film.
  void EvictPassing();

 private:
  struct Entry {
    platform::ComPtr<IDirect3DBaseTexture9> texture;
    uint32_t area = 0;
    uint64_t last_frame = 0;
    bool came_back = false;  // seen again in another frame
  };

  TrackerState& state_;
  IDirect3DBaseTexture9* const white_texture_;
  SlotTable<Entry> entries_;
};

}  // namespace qx4::d3d9
