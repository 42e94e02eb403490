// The render targets by their keys, and how tiles change hands.

#include "zub/graphics/pipeline/render_target/cache.h"

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/log.h"

ZUB_FLAG_BOOL(snorm16_render_target_full_range, true, "GPU",
              "Use full range for SNORM16 render targets");
ZUB_FLAG_BOOL(direct_host_resolve, true, "GPU",
              "Resolve from host render targets directly to shared memory when possible");

namespace zub::graphics {

using xenos::ColorTargetFormat;

RenderTargetCache::RenderTargetCache(const RegisterFile& register_file,
                                     const GuestMemoryReader& memory_reader, ResolutionScale scale)
    : register_file_(register_file),
      scale_(scale),
      draw_extent_estimator_(register_file, memory_reader) {}

// The height is in guest pixels and always whole tiles. It is the number of rows that the EDRAM
// fills at this pitch, a last partial row included, unless the host's limit is lower; that limit
// is divided by the vertical scale first, because the host target is that much taller. A pitch of
// zero gives zero and never reaches the division.
uint32_t RenderTargetCache::ComputeRenderTargetHeight(uint32_t pitch_tiles,
                                                      xenos::MsaaSamples msaa) const {
  if (!pitch_tiles) return 0;
  const uint32_t tile_height = TileHeightPixels(msaa);
  const uint32_t most = std::min(MaxHostRenderTargetHeight() / scale_.y, xenos::kMaxCoordinate);
  const uint32_t edram_rows = DivideRoundingUp(xenos::kEdramTileCount, pitch_tiles);
  return std::min(edram_rows, most / tile_height) * tile_height;
}

// The result goes into render target keys. Formats that can share one host resource must come out
// equal here, or the same tiles would change hands between two targets for nothing.
uint32_t RenderTargetCache::ColorResourceFormat(ColorTargetFormat format) const {
  if (!is_host_path()) {
    // On the ROV path only the size of a sample matters.
    format = Is64Bpp(format) ? ColorTargetFormat::k_16_16_16_16 : ColorTargetFormat::k_8_8_8_8;
  } else if (format == ColorTargetFormat::k_8_8_8_8_GAMMA) {
    format = GammaRenderTargetResourceFormat();
  } else if (format == ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10) {
    format = ColorTargetFormat::k_2_10_10_10;
  } else if (format == ColorTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16) {
    format = ColorTargetFormat::k_2_10_10_10_FLOAT;
  }
  return static_cast<uint32_t>(format);
}

RenderTargetCache::RenderTarget* RenderTargetCache::GetOrCreateRenderTarget(RenderTargetKey key) {
  // A failed creation leaves a null entry behind. Later calls find it and return null without
  // trying again, until DropUnownedRenderTargets or DiscardAllRenderTargets removes it.
  const auto [entry, is_new] = render_targets_.try_emplace(key.word());
  if (!is_new) return entry->second.get();

  entry->second = CreateRenderTarget(key);
  const std::string target = fmt::format(
      "{}x{} {}xMSAA {} render target with guest format {} at EDRAM base {}", key.width(),
      ComputeRenderTargetHeight(key.pitch_tiles, key.msaa), SampleCount(key.msaa),
      key.depth ? "depth" : "color", uint32_t{key.format}, uint32_t{key.base_tile});
  if (entry->second) {
    ZUB_DEBUG(Gpu, "Created a {}", target);
  } else {
    ZUB_ERROR(Gpu, "Failed to create a {}", target);
  }
  return entry->second.get();
}

// Never creates anything. Null means either that the key is unknown or that its creation failed.
RenderTargetCache::RenderTarget* RenderTargetCache::FindRenderTarget(RenderTargetKey key) const {
  const auto entry = render_targets_.find(key.word());
  return entry == render_targets_.end() ? nullptr : entry->second.get();
}

// Makes the target the owner of length tiles, counted from offset tiles behind its base. A range
// that passes the EDRAM's last tile goes on at tile 0 as a second run. Callers that pass no list
// get the tiles without learning whose contents were in them.
void RenderTargetCache::TakeOwnership(RenderTargetKey target, uint32_t offset, uint32_t length,
                                      std::vector<OwnershipTransfer>* transfers) {
  const bool keeps_host_depth =
      target.depth && is_host_path() && HostDepthEncodingDiffers(target.sample_format().depth());
  const uint32_t first_tile = (target.base_tile + offset) % xenos::kEdramTileCount;
  ForEachUnwrappedRun(first_tile, length, [&](uint32_t start, uint32_t end) {
    // The transfers must be collected before Assign, which replaces the very owners that they name
    // as sources.
    if (transfers) CollectTransfers(target, start, end, keeps_host_depth, *transfers);
    ownership_.Assign(start, end, target, keeps_host_depth);
  });
}

// Appends what has to be copied into the target for one run of tiles. Tiles without an owner, or
// already owned by the target, need no copy.
void RenderTargetCache::CollectTransfers(RenderTargetKey target, uint32_t start, uint32_t end,
                                         bool keeps_host_depth,
                                         std::vector<OwnershipTransfer>& transfers) const {
  for (const OwnedTileRange& range : ownership_.RangesIn(start, end)) {
    if (!range.owner || range.owner == target) continue;
    OwnershipTransfer transfer{std::max(range.start_tile, start), std::min(range.end_tile, end),
                               FindRenderTarget(range.owner), nullptr};
    // The second source is set only if the latest host depth in this format is in another target
    // than the owner. When the owner holds it itself, the pointer stays null.
    if (keeps_host_depth && range.host_depth[target.format] != range.owner) {
      transfer.host_depth_source = FindRenderTarget(range.host_depth[target.format]);
    }
    OwnershipTransfer* last = transfers.empty() ? nullptr : &transfers.back();
    // Ranges with one owner can still be separate because their host depths differ, even in the
    // format that does not matter here. Tiles 0 to 10 and 10 to 20 from the same sources become
    // one transfer of 0 to 20.
    if (last && last->end_tile == transfer.start_tile && last->source == transfer.source &&
        last->host_depth_source == transfer.host_depth_source) {
      last->end_tile = transfer.end_tile;
    } else {
      transfers.push_back(transfer);
    }
  }
}

// Drops the transfers whose pixels all lie within the rectangle. One that sticks out anywhere
// stays with its whole tile range, and the rectangle is kept beside it in the destination.
void RenderTargetCache::SetOverwritten(Destination& destination, const PixelRect& rect) {
  destination.overwritten = rect;
  std::erase_if(destination.transfers, [&](const OwnershipTransfer& transfer) {
    return SplitTileRangeIntoRects(transfer.start_tile, transfer.end_tile,
                                   destination.render_target->key(), rect)
        .empty();
  });
}

void RenderTargetCache::CollectResolveSpanOwners(TileSpan span,
                                                 std::vector<ResolveSpanOwner>& owners) const {
  owners.clear();
  // A zero pitch makes the row length zero too, so this return also guards the divisions below.
  const uint32_t row_length = std::min(span.row_length, span.pitch);
  if (!row_length || !span.rows) return;

  // Tiles are counted from the span's first.
  const auto add = [&](RenderTargetKey owner, uint32_t first, uint32_t last) {
    // Both ends are inclusive. The columns from row_length up to the pitch are gaps that the span
    // does not read. With a pitch of 10 and a row length of 4, tiles 6 to 12 start in the gap of
    // row 0 and so become row 1, columns 0 to 3.
    SpanRun run{.first_row = first / span.pitch,
                .first_column = first % span.pitch,
                .end_column = std::min(last % span.pitch + 1, row_length)};
    if (run.first_column >= row_length) {
      ++run.first_row;
      run.first_column = 0;
    }
    // A run that lies wholly in a gap ends up with no rows: tiles 6 to 8 of the same example move
    // on to row 1 but end in row 0, which gives 0 + 1 - 1.
    run.row_count = last / span.pitch + 1 - run.first_row;
    if (run.row_count) owners.push_back({FindRenderTarget(owner), run});
  };

  const uint32_t first_tile = span.first_tile % xenos::kEdramTileCount;
  // The last row ends at its row length, not at the pitch: 3 rows of 4 tiles at a pitch of 10
  // reach over 24 tiles.
  const uint32_t length = span.pitch * (span.rows - 1) + row_length;
  ForEachUnwrappedRun(first_tile, length, [&](uint32_t start, uint32_t end) {
    const auto ranges = ownership_.RangesIn(start, end);
    for (auto range = ranges.begin(); range != ranges.end(); ++range) {
      if (!range->owner) continue;
      // Taken before the loop below moves on to the last neighbour of the same owner, whose start
      // would be too late.
      const uint32_t first = std::max(range->start_tile, start);
      // Neighbours may differ in nothing but their host depth.
      while (range + 1 != ranges.end() && range[1].owner == range->owner) ++range;
      // Behind the EDRAM's end, first is smaller than first_tile and the unsigned difference
      // wraps. The modulus puts that right as long as the tile count is a power of two.
      const uint32_t offset = (first - first_tile) % xenos::kEdramTileCount;
      add(range->owner, offset, offset + std::min(range->end_tile, end) - first - 1);
    }
  });
}

// The height is chosen so that rows of 16 tiles take in the whole EDRAM. If the host cannot make a
// target that large at the current scale, or creation fails, the result is null and the owners
// stay as they were.
RenderTargetCache::RenderTarget* RenderTargetCache::PrepareEdramSnapshotRenderTarget(
    ColorTargetFormat format) {
  constexpr uint32_t kPitchTiles = 16;
  constexpr uint32_t kHeight =
      xenos::kEdramTileCount / kPitchTiles * xenos::kEdramTileHeightSamples;
  const RenderTargetKey key{.pitch_tiles = kPitchTiles, .format = ColorResourceFormat(format)};
  if (MaxHostRenderTargetWidth() < key.width() * scale_.x ||
      MaxHostRenderTargetHeight() < kHeight * scale_.y) {
    return nullptr;
  }
  RenderTarget* target = GetOrCreateRenderTarget(key);
  if (target) ownership_.Reset(key);
  return target;
}

// A target without tiles of its own is still needed while a range names it as the holder of its
// host depth, because CollectTransfers looks it up by that key. Null entries go as well, so a
// creation that failed can be tried again.
void RenderTargetCache::DropUnownedRenderTargets() {
  const auto is_named = [&](RenderTargetKey key) {
    return std::ranges::any_of(ownership_.ranges(), [&](const OwnedTileRange& range) {
      return range.owner == key || range.host_depth[0] == key || range.host_depth[1] == key;
    });
  };
  const size_t dropped = std::erase_if(render_targets_, [&](const auto& entry) {
    return !entry.second || !is_named(entry.second->key());
  });
  // A target stays bound after it has lost its tiles, so a dropped one may be among the bound ones.
  if (dropped) ForgetBoundRenderTargets();
}

// The pointers in the bound and last used targets are let go before the map destroys what they
// point to.
void RenderTargetCache::DiscardAllRenderTargets() {
  ForgetBoundRenderTargets();
  ownership_.Reset();
  render_targets_.clear();
}

// Clearing last_used_ also throws away the transfers gathered there, since their sources may be
// among the targets that are going.
void RenderTargetCache::ForgetBoundRenderTargets() {
  last_used_ = {};
  bound_ = {};
  bound_valid_ = false;
}

}  // namespace zub::graphics
