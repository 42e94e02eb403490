// The tracker's account of itself, since the process began.
#include <algorithm>

#include "d3d9/resources/device_resources.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/resource_tracker.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// Two kinds of figures share these lines: the sizes are what the caches hold at this moment, while
// the fields of stats are running counters. So uploads can keep rising while textures stays the
// same.
void LogCaches(DeviceResources& resources) {
  const TrackerState& state = resources.state;
  const ResourceStats& stats = state.stats;
  ZUB_INFO(Gpu,
           "qx4_d3d9: cache frame={} textures={} vb={} ib={} resolves={} | uploads={} rebuilds={} "
           "evicted={} failures={} unsupported={} | driver texmem={} MiB",
           state.frame, resources.textures.entries().size(), resources.vertex_buffers.size(),
           resources.index_buffers.size(), resources.resolves.size(), stats.uploads, stats.rebuilds,
           stats.evicted, stats.failures, stats.unsupported,
           resources.device.GetAvailableTextureMem() >> 20);
  ZUB_INFO(Gpu,
           "qx4_d3d9: DMAINVALIDATE {} cached textures re-decoded after a mirrored GPU copy (zero "
           "here means the mirror was landing bytes nobody ever re-read)",
           stats.dma_invalidations);
  ZUB_INFO(Gpu, "qx4_d3d9: RESOLVEMAP served={} rejected_stale={} (entries={})",
           stats.resolve_served, stats.resolve_rejected_stale, resources.resolves.size());
}

void LogSources(const TrackerState& state) {
  const ResourceStats& stats = state.stats;
  ZUB_INFO(Gpu,
           "qx4_d3d9: SRCCLASS repeating(placeholder-like)={} high-entropy(garbage-like)={} -- two "
           "DIFFERENT failures; a fix that moves only one is not the whole bug",
           stats.src_repeating, stats.src_high_entropy);
  ZUB_INFO(Gpu,
           "qx4_d3d9: PLACEHOLDER binds={} (textures bound at the engine's not-resident buffer "
           "{:08X}); a config that streams properly drives this toward zero",
           stats.placeholder_binds, state.default_pixels_address.load());
  ZUB_INFO(Gpu,
           "qx4_d3d9: mipgen guest={} built={} auto={} basemap(level0 only)={} skipped(no chain "
           "declared)={} skipped(fmt)={} mip_relocs={}",
           stats.mip_guest, stats.mip_built, stats.mip_auto, stats.mip_basemap,
           stats.mip_skipped_no_chain, stats.mip_skipped_fmt, stats.mip_relocs);
}

// Adds up the sizes by walking every cached texture and vertex buffer, so its cost grows with the
// caches.
void LogMemory(DeviceResources& resources) {
  // Zeroed first because the result of the call is not looked at: if it fails, the line shows 0
  // MiB. The size passed along tells Windows that this is the longer structure, the one with
  // PrivateUsage.
  PROCESS_MEMORY_COUNTERS_EX process{};
  GetProcessMemoryInfo(GetCurrentProcess(), &process, sizeof(process));
  // 64 bits wide, because entries that each fit in 32 bits can add up to more than 4 GiB.
  uint64_t texture_bytes = 0;
  resources.textures.entries().ForEach(
      [&](uint64_t, const TextureCacheEntry& entry) { texture_bytes += entry.bytes; });
  uint64_t vertex_bytes = 0;
  uint32_t largest_buffer = 0;
  resources.vertex_buffers.ForEachBuffer([&](uint32_t bytes) {
    vertex_bytes += bytes;
    largest_buffer = std::max(largest_buffer, bytes);
  });
  // The shifts round down, so 1900 KiB shows as 1 MiB and 900 KiB as 0. For the mirror the
  // multiplication binds before the shift: 512 pages of 4 KB give 2 MiB.
  ZUB_INFO(Gpu,
           "qx4_d3d9: MEM private={} MiB working={} MiB | tex_cache={} MiB vb_cache={} MiB "
           "(largest vb {} KiB) | writes_pending={} detile_scratch={} KiB mirror_valid={} MiB",
           process.PrivateUsage >> 20, process.WorkingSetSize >> 20, texture_bytes >> 20,
           vertex_bytes >> 20, largest_buffer >> 10, resources.mirror.CountPendingWrites(),
           resources.state.detile_scratch.size() >> 10,
           resources.mirror.CountMirroredPages() * kPageSize >> 20);
}

void LogPackedMips(const ResourceStats& stats) {
  // Tests the furthest stage first, so the verdict names how far any decode has come. With 5 small
  // decodes, 3 packed ones and no offset applied it is INERT; without the 3 packed ones it is NOT
  // ARMED. small_decodes is printed as context and does not decide.
  const char* const verdict =
      stats.offsets_applied  ? "ARMED -- level 0 is being read from a shifted sub-tile origin"
      : stats.packed_decodes ? "INERT -- packed textures seen but the offset resolved to (0,0)"
                             : "NOT ARMED -- no decode declared a packed mip tail";
  ZUB_INFO(Gpu,
           "qx4_d3d9: packedmip enabled={:d} small_decodes={} packed_decodes={} "
           "offsets_applied={} ({})",
           FLAGS(qx4_d3d9_packed_mip_offset), stats.small_decodes, stats.packed_decodes,
           stats.offsets_applied, verdict);
}

void LogFreeze(const ResourceStats& stats) {
  const bool commits = FLAGS(qx4_d3d9_commit_textures);
  // With the freeze on, the count has no say. With it off, a count of 0 means that the run has not
  // put the question to the test, and a single write is enough for ARMED.
  const char* const verdict = commits ? "expected 0 while frozen"
                              : stats.unfrozen_writes
                                  ? "ARMED -- frozen textures are honouring writes"
                                  : "NOT ARMED -- no frozen entry saw a write, test is void";
  ZUB_INFO(Gpu, "qx4_d3d9: commit freeze={} unfrozen_writes={} ({})", commits ? "on" : "OFF",
           stats.unfrozen_writes, verdict);
}

}  // namespace

// Without resources_ nothing is logged, not even the lines that need only the state. state_ is
// used without a test of its own, so it has to exist whenever resources_ does.
void ResourceTracker::LogCacheStats() {
  if (!resources_) return;
  LogCaches(*resources_);
  LogSources(*state_);
  LogMemory(*resources_);
  LogPackedMips(state_->stats);
  LogFreeze(state_->stats);
}

}  // namespace qx4::d3d9
