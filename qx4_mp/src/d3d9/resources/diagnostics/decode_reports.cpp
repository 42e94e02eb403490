/*
 * Examines a decode once its source and base level are at hand, and logs what looks suspicious.
 * `Report` gathers statistics and a history for each texture identity, while the flags limit how
 * many of the detailed warnings are written. The history has to be recorded before `HistoryOf` is
 * asked for it, since the lookup there throws for an unknown texture. The geometry report stands
 * apart and keeps its own record of addresses.
 */
#include "d3d9/resources/diagnostics/decode_reports.h"

#include "d3d9/resources/diagnostics/source_bytes.h"
#include "d3d9/resources/diagnostics/tracked_address.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/slot_table.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

// Width and format are shifted into the upper half so that they do not overlap height and swizzle:
// 256x128 and 128x256 give different values. The mip address and the mip levels are left out, so
// fetches that differ only in those share one history.
uint64_t TextureIdentityHash(const TextureFetchDesc& fetch) {
  uint64_t hash = fetch.base_address * kGoldenRatio;
  hash = (hash ^ (uint64_t{fetch.width} << 32 | fetch.height)) * kGoldenRatio;
  hash = (hash ^ (static_cast<uint64_t>(fetch.format) << 32 | fetch.swizzle)) * kGoldenRatio;
  hash = (hash ^ (static_cast<uint64_t>(fetch.endian) << 8 | fetch.tiled)) * kGoldenRatio;
  return hash ^ fetch.pitch;
}

void DecodeReports::Report(const Decode& decode, const TextureCacheEntry& entry) {
  Classify(decode);
  RecordHistory(decode);
  // The empty pages are tested first, so that a complete source does not use up the budget.
  if (decode.empty_pages && TakeFromBudget(FLAGS(qx4_d3d9_dbg_partial_src))) {
    ReportPartialSource(decode);
  }
  if (IsTracked(decode.fetch.base_address)) ReportTrackedDecode(state_.frame, decode, entry);
}

// The statistics count every decode, and the budget limits only the warnings. A source that is
// both repeating and of high entropy adds to both counters but is logged as repeating.
void DecodeReports::Classify(const Decode& decode) {
  const SourceClass source = ClassifySource(decode.source);
  state_.stats.src_repeating += source.is_repeating();
  state_.stats.src_high_entropy += source.is_high_entropy();
  if (!source.is_repeating() && !source.is_high_entropy()) return;
  if (!TakeFromBudget(FLAGS(qx4_d3d9_dbg_classify))) return;
  const TextureFetchDesc& fetch = decode.fetch;
  ZUB_WARN(Gpu, "qx4_d3d9: SRCCLASS {:08X} {}x{} fmt={} -> {} (period={} distinct={}/256)",
           fetch.base_address, fetch.width, fetch.height, fetch.format,
           source.is_repeating() ? "REPEATING (placeholder-like)" : "HIGH-ENTROPY (garbage-like)",
           source.period, source.distinct_values);
}

void DecodeReports::RecordHistory(const Decode& decode) {
  const TextureFetchDesc& fetch = decode.fetch;
  // Samples one byte in 257. The offsets 0, 257, 514 fall on columns 0, 1, 2 of rows of 256 bytes,
  // so the samples do not stay in one column. A change that lies between samples goes unnoticed.
  const uint64_t hash = SampleHash(decode.base_bytes(), 257);
  uint32_t page_writes = 0;
  for (uint32_t i = 0; i < decode.page_count(); ++i) {
    page_writes += mirror_.WritesToPage(decode.first_page() + i);
  }

  DecodeHistory& history = histories_[TextureIdentityHash(fetch)];
  // `changes` goes up at each differing decode, but only the first change is logged: the hashes A,
  // B, A give two changes and one warning. The comparison is with the previous decode, not with
  // the first one.
  if (history.decodes++ == 0) {
    history.first_hash = hash;
    history.first_frame = state_.frame;
  } else if (history.last_hash != hash && history.changes++ == 0) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: DECODECHANGE {:08X} {}x{} fmt={} frame {} -> {} | hash {:016X} -> {:016X} "
             "| page writes {} -> {}",
             fetch.base_address, fetch.width, fetch.height, fetch.format, history.last_frame,
             state_.frame, history.last_hash, hash, history.page_writes, page_writes);
  }
  // Updated only after the warning, which prints the old values beside the new ones.
  history.last_hash = hash;
  history.last_frame = state_.frame;
  history.page_writes = page_writes;
}

// The hash here samples every 64th byte, so it can't be compared with those of the history, which
// use another step.
void DecodeReports::ReportPartialSource(const Decode& decode) const {
  const TextureFetchDesc& fetch = decode.fetch;
  ZUB_WARN(Gpu,
           "qx4_d3d9: PARTIALSRC {:08X} fmt={} {}x{} EMPTY {}/{} pages -- decoded hash {:016X} "
           "(frame {})",
           fetch.base_address, fetch.format, fetch.width, fetch.height, decode.empty_pages,
           decode.page_count(), SampleHash(decode.base_bytes(), 64), state_.frame);
}

void ReportDecodeGeometry(const Decode& decode) {
  constexpr uint32_t kSmallestSide = 256;
  const TextureFetchDesc& fetch = decode.fetch;
  static OncePerKey once(SIZE_MAX);
  // Tested before the address is taken, so that a small texture does not mark its address as
  // reported.
  if (fetch.width < kSmallestSide || fetch.height < kSmallestSide) return;
  if (!once.Take(fetch.base_address)) return;
  ZUB_INFO(Gpu,
           "qx4_d3d9: DECODEGEO {:08X} align4k={} align32k={} {}x{} fmt={} tiled={} pitchpx={} "
           "blockpitch={}x{} swizzle={:#05X} endian={} mip={}..{} packed={} bytes={} "
           "mipaddr={:08X}",
           fetch.base_address, fetch.base_address & 0xFFF, fetch.base_address & 0x7FFF, fetch.width,
           fetch.height, fetch.format, uint32_t{fetch.tiled}, fetch.pitch, decode.plan.base.pitch,
           decode.plan.base.rows, fetch.swizzle, fetch.endian, fetch.mip_min_level,
           fetch.mip_max_level, fetch.packed_mips, decode.source.size(), fetch.mip_address);
}

}  // namespace qx4::d3d9
