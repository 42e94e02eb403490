/*
 * Logs what becomes of one guest address, from writes and resolves that reach it to the binds and
 * decodes that read it. The poll and the resolve report check the flag themselves; the others rely
 * on their caller to have matched the address. Reports of binds, cache hits and served resolves
 * print at most once in a frame, and the poll only when its count changes. What they remember for
 * that lives in statics inside the functions, shared by all calls. A decode that finds nothing but
 * zeros goes on to search the memory around the address.
 */
#include "d3d9/resources/diagnostics/tracked_address.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "d3d9/resources/diagnostics/source_bytes.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// The log texts spell this number out as /8192, so the two have to change together.
constexpr uint32_t kCountedBytes = 8192;

// The address as it was entered, with 0 for off. It is not masked, so code that compares or
// computes with it applies kPhysicalAddressMask first.
uint32_t Tracked() { return FLAGS(qx4_d3d9_dbg_track_addr); }

// Lets the first call of a frame through and refuses the rest: Take(7) is true, a second Take(7)
// false, Take(8) true again. Each report owns one, so that a BIND line does not use up the turn of
// a CACHED line.
class OncePerFrame {
 public:
  bool Take(uint64_t frame) { return std::exchange(last_frame_, frame) != frame; }

 private:
  // A value that no real frame has, so that frame 0 gets its line too.
  uint64_t last_frame_ = UINT64_MAX;
};

// Looks for data around a source that is all zero: the game may have put it beside the address.
void SweepForPopulatedPage(uint32_t base_address) {
  // Signed, because the sweep starts below the address.
  constexpr int32_t kReach = 1 << 20;
  // A page with fewer non-zero bytes than this still counts as empty, so a few stray bytes do not
  // end the sweep.
  constexpr uint32_t kPopulatedBytes = 64;
  for (int32_t offset = -kReach; offset < kReach; offset += kPageSize) {
    // Near the start of memory this wraps around: 0x1000 less 1 MiB becomes 0xFFF01000. The
    // comparison with kPhysicalMemorySize then skips it, and has to come before the count.
    const uint32_t address = (base_address & kPhysicalAddressMask) + offset;
    if (address >= kPhysicalMemorySize || CountLiveNonZero(address, kPageSize) < kPopulatedBytes) {
      continue;
    }
    ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} SWEEP nearest populated page at offset {} ({:08X})",
             Tracked(), offset, address);
    return;
  }
  ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} SWEEP no populated page within +/-1 MB", Tracked());
}

}  // namespace

void PollTrackedAddress(uint64_t frame) {
  if (!Tracked()) return;
  // Empty until the first poll. An empty optional equals no count, so the first poll prints even
  // when it finds 0 bytes.
  static std::optional<uint32_t> previous;
  const uint32_t count = CountLiveNonZero(Tracked(), kCountedBytes);
  if (count == previous) return;
  ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} POLL frame={} nonzero={}/8192 (was {})", Tracked(), frame,
           count, previous.value_or(0));
  previous = count;
}

// Prints both addresses, since they may differ in the bits that IsTracked ignores.
void ReportTrackedResolve(const TextureFetchDesc& destination) {
  if (!IsTracked(destination.base_address)) return;
  ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} RESOLVE dest={:08X} {}x{}", Tracked(),
           destination.base_address, destination.width, destination.height);
}

// Takes as its window the range of a cached texture that starts exactly at the address, or one
// page if there is none. Each pending write that overlaps the window gets a line.
void ReportTrackedWrites(uint64_t frame, const GuestWrites& writes,
                         SlotTable<TextureCacheEntry>& entries) {
  const uint32_t address = Tracked() & kPhysicalAddressMask;
  uint32_t watched_length = 0;
  entries.ForEach([&](uint64_t, const TextureCacheEntry& entry) {
    // The first entry with a length wins. Entries are compared with the masked address, so theirs
    // must be physical too.
    if (!watched_length && entry.source.address == address) watched_length = entry.source.length;
  });
  const GuestRange window{address, watched_length ? watched_length : kPageSize};
  for (const PendingWrite& write : writes.list) {
    if (!write.Overlaps(window)) continue;
    // The offset is that of the first byte hit within the window. For a window at 0x5000, a write
    // from 0x5100 shows +256, and one that begins earlier, at 0x4F00, shows +0.
    ZUB_INFO(
        Gpu,
        "qx4_d3d9: TRACK {:08X} WRITE frame={} range={:08X}+{} (+{} into a {} byte window, {})",
        Tracked(), frame, write.address, write.length, std::max(write.address, address) - address,
        window.length,
        watched_length ? "the entry's real watch_size" : "ASSUMED 1 page, no entry found");
  }
  // Asks about the first byte alone: a write that touches only the rest of the assumed page is no
  // sign of an unwatched texture.
  if (!watched_length && writes.HasWriteSince(0, {address, 1})) {
    ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} WRITE with NO cache entry watching it (frame {})",
             Tracked(), frame);
  }
}

// Names the first write in the list that meets the entry's memory, then stops, as one is enough to
// explain the dirtying. A write that meets both ranges is put down to the source.
void ReportTrackedDirtying(uint64_t frame, const GuestWrites& writes,
                           const TextureCacheEntry& entry) {
  for (const PendingWrite& write : writes.list) {
    const bool hits_source = write.Overlaps(entry.source);
    if (!hits_source && !write.Overlaps(entry.chain)) continue;
    const GuestRange hit = hits_source ? entry.source : entry.chain;
    ZUB_INFO(Gpu, "qx4_d3d9: TRACK {:08X} DIRTIED frame={} by write {:08X}+{} ({} {}+{})",
             Tracked(), frame, write.address, write.length, hits_source ? "watch" : "MIP watch",
             hit.address, hit.length);
    return;
  }
}

void ReportTrackedBind(uint64_t frame, const TextureFetchDesc& fetch, uint32_t sampler) {
  static OncePerFrame once;
  // Comes before the two counts over guest memory, so further binds in the same frame do not pay
  // for them. Only the frame's first sampler is shown.
  if (!once.Take(frame)) return;
  ZUB_INFO(Gpu,
           "qx4_d3d9: TRACK {:08X} BIND frame={} sampler={} {}x{} fmt={} dim={} mip_min={} "
           "mip_max={} mip_filter={} lod_bias={} packed={} base_nonzero={}/8192 "
           "mip_address={:08X} mip_nonzero={}/8192",
           Tracked(), frame, sampler, fetch.width, fetch.height, fetch.format, fetch.dimension,
           fetch.mip_min_level, fetch.mip_max_level, fetch.mip_filter, fetch.lod_bias,
           fetch.packed_mips, CountLiveNonZero(fetch.base_address, kCountedBytes),
           fetch.mip_address, CountLiveNonZero(fetch.mip_address, kCountedBytes));
}

void ReportTrackedServe(uint64_t frame, uint32_t width, uint32_t height) {
  static OncePerFrame once;
  if (!once.Take(frame)) return;
  ZUB_INFO(Gpu,
           "qx4_d3d9: TRACK {:08X} SERVED FROM RESOLVE MAP frame={} ({}x{}) -- this is a render "
           "target, not a CPU-decoded texture",
           Tracked(), frame, width, height);
}

// Has no limit per frame: each call prints.
void ReportTrackedLayoutChange(uint64_t frame, const TextureFetchDesc& fetch, uint32_t sampler) {
  ZUB_INFO(Gpu,
           "qx4_d3d9: TRACK {:08X} LAYOUT CHANGED frame={} sampler={} {}x{} fmt={} -- the pool "
           "handed this address to a different texture",
           Tracked(), frame, sampler, fetch.width, fetch.height, fetch.format);
}

void ReportTrackedHit(uint64_t frame, const TextureCacheEntry& entry) {
  static OncePerFrame once;
  if (!once.Take(frame)) return;
  // Indexed by the value of mip_source, so the order must follow the enum's, and a fifth value
  // would need a name here.
  constexpr const char* kMipSourceNames[] = {"NO CHAIN", "cpu-built", "driver auto", "guest chain"};
  const auto mip_source = static_cast<uint32_t>(entry.mip_source);
  ZUB_INFO(Gpu,
           "qx4_d3d9: TRACK {:08X} CACHED frame={} dirty={} committed={} retry_frame={} "
           "layout_ok=1 good_frames={} mip_source={} ({})",
           Tracked(), frame, entry.dirty, entry.committed, entry.retry_frame, entry.good_frames,
           mip_source, kMipSourceNames[mip_source]);
}

void ReportTrackedDecode(uint64_t frame, const Decode& decode, const TextureCacheEntry& entry) {
  const TextureFetchDesc& fetch = decode.fetch;
  // Counts the bytes that the decode was given, whereas the sweep below reads live memory. The two
  // can disagree when the source is a snapshot.
  const uint32_t non_zero = CountNonZero(decode.source);
  ZUB_INFO(Gpu,
           "qx4_d3d9: TRACK {:08X} DECODE frame={} fmt={} {}x{} bytes={} nonzero={}/{} "
           "emptypages={}/{} dirty={} committed={}",
           Tracked(), frame, fetch.format, fetch.width, fetch.height, decode.source.size(),
           non_zero, decode.source.size(), decode.empty_pages, decode.page_count(), entry.dirty,
           entry.committed);
  // Up to 2 MiB are searched, so this is kept for sources without a single non-zero byte.
  if (!non_zero) SweepForPopulatedPage(fetch.base_address);
}

}  // namespace qx4::d3d9
