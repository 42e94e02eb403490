// What all parts of the resource tracker share. It lasts as long as the process.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "d3d9/resources/diagnostics/newcomers.h"
#include "d3d9/resources/resource_profile.h"

namespace qx4::d3d9 {

// Counters since the process began. diagnostics/statistics.cpp says what each means.
struct ResourceStats {
  uint64_t uploads, rebuilds, evicted, failures, unsupported;
  uint64_t unfrozen_writes, dma_invalidations;
  uint64_t resolve_served, resolve_rejected_stale;
  uint64_t src_repeating, src_high_entropy, placeholder_binds;
  uint64_t small_decodes, packed_decodes, offsets_applied;
  uint64_t mip_guest, mip_built, mip_auto, mip_basemap;
  uint64_t mip_skipped_no_chain, mip_skipped_fmt, mip_relocs;
};

// Whether somebody has chosen a material to look at, and whether the draw at hand has it.
struct MaterialFilter {
  bool armed = false;
  bool match = false;
};

struct TrackerState {
  // Room for untiled texels, good until the next call.
  uint8_t* DetileScratch(size_t size) {
    if (detile_scratch.size() < size) detile_scratch.resize(size);
    return detile_scratch.data();
  }

  uint64_t frame = 0;
  std::vector<uint8_t> detile_scratch;

  ResourceStats stats{};
  bool profiling = false;
  ResourceProfile profile;

  // Where the engine points textures that it has not streamed in yet.
  std::atomic<uint32_t> default_pixels_address = 0;
  MaterialFilter material_filter;
  TextureNewcomers newcomers;
  uint32_t dump_budget_frames = 0;  // how long a dump has been asked for
};

}  // namespace qx4::d3d9
