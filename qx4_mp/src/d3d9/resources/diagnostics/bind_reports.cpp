/*
 * Looks at a texture at the moment a draw binds it and passes it on to the diagnostics that care.
 * The checks are independent of one another, so one bind can add to the statistics, the newcomers
 * and the log at once. Nothing here changes the texture or its cache entry.
 */
#include "d3d9/resources/diagnostics/bind_reports.h"

#include "d3d9/resources/diagnostics/source_bytes.h"
#include "d3d9/resources/diagnostics/tracked_address.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// Reports a texture whose base level the guest does not sample. By default no other level is
// decoded.
void ReportUnusedBase(const TextureFetchDesc& fetch, uint32_t sampler) {
  static OncePerKey once(40);
  if (!once.Take(fetch.base_address)) return;
  ZUB_INFO(Gpu,
           "qx4_d3d9: MIPBASE base={:08X} nz={}/4096 | mip={:08X} nz={}/4096 | {}x{} fmt={} "
           "mip_min={} mip_max={} sampler={}",
           fetch.base_address, CountLiveNonZero(fetch.base_address, kPageSize), fetch.mip_address,
           CountLiveNonZero(fetch.mip_address, kPageSize), fetch.width, fetch.height, fetch.format,
           fetch.mip_min_level, fetch.mip_max_level, sampler);
}

}  // namespace

void ReportBind(TrackerState& state, const TextureFetchDesc& fetch, uint32_t sampler) {
  // A minimum level above zero means that sampling starts below the base level.
  if (fetch.mip_min_level) ReportUnusedBase(fetch, sampler);
  if (state.newcomers.is_active()) state.newcomers.Record(fetch, sampler, state.frame);
  // Zero means that no placeholder address is set, and the test for it keeps a bind from being
  // compared with zero. The result counts as 0 or 1.
  const uint32_t placeholder = state.default_pixels_address.load(std::memory_order_relaxed);
  state.stats.placeholder_binds += placeholder && IsSameMemory(placeholder, fetch.base_address);
  if (IsTracked(fetch.base_address)) ReportTrackedBind(state.frame, fetch, sampler);
}

}  // namespace qx4::d3d9
