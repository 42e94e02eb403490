/*
 * Serves flat guest textures from a table, and decodes one again when its layout has changed, or
 * when it is dirty and its retry pause is over. A rebuild reads the guest's bytes, fills a staging
 * texture in system memory, copies that to a new device texture and only then hands it to the
 * entry, so a failure leaves the old image there. Writes and invalidations decode nothing
 * themselves: they mark entries dirty for the next bind. An entry served for enough good frames
 * can be committed, and then ignores ordinary writes. Reading sources and committing textures are
 * shared with volumes and cubes.
 */
#include "d3d9/resources/textures/texture_cache.h"

#include <algorithm>
#include <utility>

#include "d3d9/resources/diagnostics/dumps.h"
#include "d3d9/resources/diagnostics/source_bytes.h"
#include "d3d9/resources/diagnostics/tracked_address.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/level_filling.h"
#include "d3d9/resources/wild_range.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kGoodFramesUntilCommitted = 32;
constexpr uint32_t kLongestRetryPauseLog2 = 6;

// What tells one texture's layout from another's. Neither the byte order nor the pitch is a part of
// it, nor the number of mips by default: surfaces may ask for the same texture with more and with
// fewer.
uint64_t LayoutSignature(const TextureFetchDesc& fetch) {
  const uint32_t last_level = UsesGuestChain(fetch) ? fetch.mip_max_level : 0;
  // Doubling a number leaves its lowest bit free for a flag of 0 or 1: a height of 64 gives 128
  // when linear and 129 when tiled.
  return HashCombine(fetch.base_address, static_cast<uint64_t>(fetch.format) << 32 | fetch.width,
                     HashCombine(fetch.tiled + 2 * HeightOf(fetch), fetch.swizzle),
                     fetch.packed_mips + 2 * last_level);
}

bool IsPaintedByMipSource(MipSource source) {
  // What each value of the flag paints, from 1 on.
  constexpr MipSource kPainted[] = {MipSource::kCpuBuilt, MipSource::kDriver, MipSource::kNone};
  // A flag of 0 wraps around to the largest uint32_t, which the bounds check rejects, so nothing
  // is painted. A flag of 2 becomes index 1, the driver's mips.
  const uint32_t choice = FLAGS(qx4_d3d9_dbg_mipsrc) - 1;
  return choice < std::size(kPainted) && kPainted[choice] == source;
}

// Has to run before Upload and ScheduleRetry, because it judges by the entry's old texture,
// signature and retries. The first reason that fits is the one counted.
void CountRebuild(ResourceProfile::Textures& profile, const TextureCacheEntry& entry,
                  uint64_t signature, size_t source_size) {
  ++profile.rebuilds;
  profile.decoded_bytes += source_size;
  ++(!entry.texture                 ? profile.because_new
     : entry.signature != signature ? profile.because_layout
     : entry.retries                ? profile.because_zero
                                    : profile.because_dirty);
}

void Thaw(TextureCacheEntry& entry) {
  entry.good_frames = 0;
  entry.committed = false;
}

// The mask makes addresses that differ only in their upper bits give the same range, so that
// writes and textures can be compared.
GuestRange RangeOf(uint32_t address, std::span<const uint8_t> bytes) {
  return {address & kPhysicalAddressMask, static_cast<uint32_t>(bytes.size())};
}

}  // namespace

// The entry keeps the reference to the texture it returns, so the caller gets a borrowed pointer,
// or null if a rebuild fails. Two samplers with the same address have separate entries and
// separate decodes.
IDirect3DBaseTexture9* TextureCache::GetTexture(const TextureFetchDesc& fetch, uint32_t sampler) {
  TextureCacheEntry& entry = entries_.FindOrInsert(HashCombine(fetch.base_address, sampler));
  const uint64_t signature = LayoutSignature(fetch);
  const bool has_layout = entry.Holds(signature);
  const bool is_tracked = IsTracked(fetch.base_address);
  if (is_tracked && entry.texture && !has_layout) {
    ReportTrackedLayoutChange(state_.frame, fetch, sampler);
  }
  // This must come before last_bound_frame is updated below: later binds in the same frame then
  // add nothing to the count.
  if (has_layout && entry.last_bound_frame != state_.frame) CountGoodFrame(entry);
  if (IsDumpWanted()) ForceDecodeForDump(state_, fetch, entry);
  // The entry's ranges cover the chain at its old address, so writes to a chain that has moved
  // would go unnoticed without this check.
  if (entry.mip_source == MipSource::kGuestChain &&
      entry.decoded_mip_address != fetch.mip_address) {
    entry.dirty = true;
    ++state_.stats.mip_relocs;
  }

  // A dirty entry still shows its old image during its pause. A changed layout does not wait,
  // since the old image is of another texture.
  if (has_layout && (!entry.dirty || state_.frame < entry.retry_frame)) {
    entry.last_bound_frame = state_.frame;
    if (is_tracked) ReportTrackedHit(state_.frame, entry);
    return WhiteOr(entry, is_tracked || IsPaintedByMipSource(entry.mip_source));
  }

  const HostTextureFormat host = ChooseHostTextureFormat(fetch);
  if (!host.supported()) {
    // Warns at the 1st, 101st and 201st bind and so on, counted over all unsupported formats
    // together.
    if (state_.stats.unsupported++ % 100 == 0) {
      ZUB_WARN(Gpu, "qx4_d3d9: unsupported Xenos texture format {} (sampler {})", fetch.format,
               sampler);
    }
    return white_texture_;
  }
  entry.last_bound_frame = state_.frame;
  return Rebuild(entry, signature, fetch, sampler, host) ? WhiteOr(entry, is_tracked) : nullptr;
}

void TextureCache::CountGoodFrame(TextureCacheEntry& entry) const {
  if (entry.committed || entry.partial) return;
  // The count goes on while the flag is off, so an entry that already has 32 good frames is
  // committed at its next one after the flag is turned on.
  entry.committed =
      ++entry.good_frames >= kGoodFramesUntilCommitted && FLAGS(qx4_d3d9_commit_textures);
}

IDirect3DBaseTexture9* TextureCache::WhiteOr(const TextureCacheEntry& entry, bool is_white) const {
  return is_white && white_texture_ ? white_texture_ : entry.texture.Get();
}

bool TextureCache::Rebuild(TextureCacheEntry& entry, uint64_t signature,
                           const TextureFetchDesc& fetch, uint32_t sampler,
                           const HostTextureFormat& host) {
  ResourceProfile::Textures& profile = state_.profile.textures;
  const ScopedNsTimer timer(state_.profiling, profile.upload_ns);
  Decode decode{
      fetch, sampler,
      PlanDecode(fetch, host, format_support_.SupportsAutoMips(host.format), state_.stats)};
  if (!ReadSources(decode)) return false;
  if (state_.profiling) CountRebuild(profile, entry, signature, decode.source.size());
  if (entry.texture && !entry.Holds(signature)) {
    // The good frames were earned by the old layout. The new one starts from zero and heeds writes
    // again.
    Thaw(entry);
    ++state_.stats.rebuilds;
  }
  if (!Stage(entry, decode)) return false;
  if (!Upload(entry, signature, decode)) {
    ++state_.stats.failures;
    return false;
  }

  ++state_.stats.uploads;
  // Recorded only after the upload has succeeded: until then the ranges belong to the image that
  // the entry still holds.
  entry.source = RangeOf(fetch.base_address, decode.source);
  entry.chain = RangeOf(fetch.mip_address, decode.chain_source);
  entry.decoded_mip_address = fetch.mip_address;
  entry.partial = decode.empty_pages != 0;
  // Reads the `partial` that was just set. Without the flag, empty pages alone leave the entry
  // clean, but it gathers no good frames.
  ScheduleRetry(entry, decode.came_to_nothing || (entry.partial && FLAGS(qx4_d3d9_retry_partial)));
  if (FLAGS(qx4_d3d9_dbg_decode_log)) ReportDecodeGeometry(decode);
  return true;
}

bool TextureCache::ReadSources(Decode& decode) {
  const DecodePlan& plan = decode.plan;
  decode.source = ReadSource(decode.fetch.base_address, plan.base.size());
  if (plan.chain_bytes) {
    decode.chain_source = ReadSource(decode.fetch.mip_address, plan.chain_bytes);
  }
  decode.empty_pages = CountEmptyPages(decode.source);
  // Without a chain both sizes are 0 and the check passes. A chain that cannot be read comes back
  // empty and fails the whole rebuild.
  return !decode.source.empty() && decode.chain_source.size() == plan.chain_bytes;
}

bool TextureCache::Stage(TextureCacheEntry& entry, Decode& decode) {
  const DecodePlan& plan = decode.plan;
  ResourceProfile::Textures& profile = state_.profile.textures;
  Stopwatch stopwatch(state_.profiling);
  decode.staging = Create(decode, D3DPOOL_SYSTEMMEM);
  if (!decode.staging) return false;
  const StagedImage image{decode.staging.Get()};
  // Stays locked until Stage returns, as decode.base points into it and the mips are built from
  // it. It is unlocked before Upload copies the staging texture, and decode.base must not be read
  // from then on.
  const LockedLevel base(image, 0);
  if (!base) return false;
  stopwatch.Lap(profile.stage_ns);

  FillLevel(base.rows(), decode.source.data(), plan.base, plan, state_);
  decode.base = base.rows();
  decode.came_to_nothing = DecodedToNothing(decode.base, plan);
  reports_.Report(decode, entry);
  const LevelObserver observer =
      IsDumpWanted() ? DumpDecode(state_, mirror_, reports_, decode) : nullptr;
  stopwatch.Lap(profile.decode_ns);

  if (plan.mip_source == MipSource::kCpuBuilt) BuildMipChain(image, plan, decode.base, observer);
  if (plan.mip_source == MipSource::kGuestChain) {
    FillGuestChain(image, plan, decode.chain_source.data(), state_, observer);
  }
  const uint32_t base_size = decode.base_bytes().size();
  // Each level has about a quarter of the texels of the one before, and 1/4 + 1/16 + ... comes to
  // 1/3: a base of 16384 bytes is counted as 21845.
  entry.bytes = plan.levels > 1 ? base_size + base_size / 3 : base_size;
  stopwatch.Lap(profile.mipgen_ns);
  return true;
}

bool TextureCache::Upload(TextureCacheEntry& entry, uint64_t signature, const Decode& decode) {
  const ScopedNsTimer timer(state_.profiling, state_.profile.textures.commit_ns);
  const auto texture = Create(decode, D3DPOOL_DEFAULT);
  if (!texture) return false;
  if (Commit(entry, signature, decode.plan, *decode.staging, texture.Get())) return true;
  ZUB_ERROR(Gpu, "qx4_d3d9: UpdateTexture({}x{}, fmt {}) failed", decode.fetch.width,
            decode.fetch.height, decode.fetch.format);
  return false;
}

// UpdateTexture needs a source in system memory and a target in the default pool, so both come
// from here with the same size and format. The result is empty after a failure, and callers must
// check it.
platform::ComPtr<IDirect3DTexture9> TextureCache::Create(const Decode& decode, D3DPOOL pool) {
  const DecodePlan& plan = decode.plan;
  const bool is_staging = pool == D3DPOOL_SYSTEMMEM;
  platform::ComPtr<IDirect3DTexture9> texture;
  if (FAILED(device_.CreateTexture(plan.base.width, plan.base.height,
                                   is_staging ? plan.levels : plan.device_levels(),
                                   is_staging ? 0 : plan.usage(), plan.host.format, pool,
                                   texture.ReleaseAndGetAddressOf(), nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: {}CreateTexture({}x{}, fmt {}) failed", is_staging ? "staging " : "",
              decode.fetch.width, decode.fetch.height, decode.fetch.format);
  }
  return texture;
}

void TextureCache::ScheduleRetry(TextureCacheEntry& entry, bool is_wanted) const {
  entry.dirty = is_wanted;
  if (!is_wanted) {
    entry.retries = 0;
    entry.retry_frame = 0;
    return;
  }
  Thaw(entry);
  // The pauses are 2, 4, 8, 16, 32 and then always 64 frames. After a first empty decode in frame
  // 100, frame 101 serves the old image and frame 102 decodes again.
  entry.retry_frame = state_.frame + (1 << std::min(++entry.retries, kLongestRetryPauseLog2));
}

// What all kinds share

std::span<const uint8_t> TextureCache::ReadSource(uint32_t address, uint64_t size) {
  const std::span<const uint8_t> source = FLAGS(qx4_d3d9_texture_mirror)
                                              ? mirror_.MirrorRead(address, size)
                                              : mirror_.LiveRead(address, size);
  if (source.empty()) ReportWildRange("texture", address, size);
  return source;
}

bool TextureCache::Commit(TextureCacheEntry& entry, uint64_t signature, const DecodePlan& plan,
                          IDirect3DBaseTexture9& staging,
                          platform::ComPtr<IDirect3DBaseTexture9> texture) {
  // Nothing in the entry changes before the copy has succeeded, so its texture, signature and mip
  // source always match.
  if (FAILED(device_.UpdateTexture(&staging, texture.Get()))) return false;
  if (plan.mip_source == MipSource::kDriver) {
    // The filter is set first because the generation uses it. Both calls must precede the move
    // below, which empties `texture`.
    texture->SetAutoGenFilterType(D3DTEXF_LINEAR);
    texture->GenerateMipSubLevels();
  }
  entry.texture = std::move(texture);
  entry.signature = signature;
  entry.mip_source = plan.mip_source;
  return true;
}

// Changes of guest memory, and age

void TextureCache::ApplyWrites(const GuestWrites& writes) {
  if (FLAGS(qx4_d3d9_dbg_track_addr)) ReportTrackedWrites(state_.frame, writes, entries_);
  // The exchange resets the flag, so one request redecodes once and not in every call.
  if (std::exchange(FLAGS(qx4_d3d9_dbg_redecode_all), false)) RedecodeAll();
  const bool freezes = FLAGS(qx4_d3d9_commit_textures) && !FLAGS(qx4_d3d9_writes_always_invalidate);
  entries_.ForEach([&](uint64_t, TextureCacheEntry& entry) {
    // A committed entry is then refreshed only by other means, such as an invalidation, a new
    // layout or a moved mip chain.
    if (entry.committed && freezes) return;
    state_.stats.unfrozen_writes += entry.committed;
    if (!writes.MayTouch(entry.source) && !writes.MayTouch(entry.chain)) return;
    // The retry frame is left alone, so a write does not cut short a pause that is under way.
    entry.dirty = true;
    if (IsTracked(entry.source.address)) ReportTrackedDirtying(state_.frame, writes, entry);
  });
}

void TextureCache::RedecodeAll() {
  entries_.ForEach([](uint64_t, TextureCacheEntry& entry) {
    Thaw(entry);
    entry.dirty = true;
    entry.retries = 0;
    entry.retry_frame = 0;
  });
  mirror_.ClearPageBits();
  ZUB_INFO(Gpu, "qx4_d3d9: REDECODE forced {} cached textures to re-decode from current memory",
           entries_.size());
}

// Unlike ApplyWrites, this also dirties committed entries and ends a pause, so the next bind
// decodes at once. The retry count stays, and another empty decode goes on with the longer pauses.
void TextureCache::Invalidate(GuestRange range) {
  mirror_.Forget(range);
  entries_.ForEach([&](uint64_t, TextureCacheEntry& entry) {
    if (!entry.source.Overlaps(range) && !entry.chain.Overlaps(range)) return;
    entry.dirty = true;
    entry.retry_frame = 0;
    ++state_.stats.dma_invalidations;
  });
}

void TextureCache::Evict(uint64_t oldest_kept_frame) {
  // With 100 as the oldest kept frame, an entry last bound in frame 99 goes and one bound in frame
  // 100 stays.
  state_.stats.evicted += entries_.EraseIf(
      [&](const TextureCacheEntry& entry) { return entry.last_bound_frame < oldest_kept_frame; });
}

}  // namespace qx4::d3d9
