/*
 * Keeps track of which render target owns which EDRAM tiles, as a list of ranges sorted by tile,
 * without gaps or overlaps. Lookups are therefore binary searches. An assignment splits the ranges
 * at both ends, rewrites those between and merges equal neighbours again.
 */
#include "zub/graphics/pipeline/render_target/tile_ownership.h"

namespace zub::graphics {

std::span<const OwnedTileRange> TileOwnership::RangesIn(uint32_t start, uint32_t end) const {
  return {std::ranges::upper_bound(ranges_, start, {}, &OwnedTileRange::end_tile),
          std::ranges::lower_bound(ranges_, end, {}, &OwnedTileRange::start_tile)};
}

void TileOwnership::Assign(uint32_t start, uint32_t end, RenderTargetKey owner,
                           bool keeps_host_depth) {
  const auto is_owned = [&](const OwnedTileRange& range) { return range.owner == owner; };
  if (std::ranges::all_of(RangesIn(start, end), is_owned)) return;

  // The start is split first: the split at the end can only insert behind it, so this index stays
  // right.
  const size_t first = SplitAt(start);
  const size_t behind = SplitAt(end);
  for (size_t i = first; i < behind; ++i) {
    ranges_[i].owner = owner;
    if (keeps_host_depth) ranges_[i].host_depth[owner.format] = owner;
  }
  MergeEqualNeighbours();
}

size_t TileOwnership::SplitAt(uint32_t tile) {
  const auto range = std::ranges::upper_bound(ranges_, tile, {}, &OwnedTileRange::end_tile);
  const size_t index = range - ranges_.begin();
  // At the end of the last range nothing is found, and the index is the number of ranges.
  if (range == ranges_.end() || range->start_tile == tile) return index;
  OwnedTileRange rest = *range;
  rest.start_tile = range->end_tile = tile;
  ranges_.insert(range + 1, rest);
  return index + 1;
}

// Needs at least one range, since the first is kept without a check.
void TileOwnership::MergeEqualNeighbours() {
  auto kept = ranges_.begin();
  for (auto next = kept + 1; next != ranges_.end(); ++next) {
    if (next->owner == kept->owner && next->host_depth == kept->host_depth) {
      kept->end_tile = next->end_tile;
    } else {
      *++kept = *next;
    }
  }
  ranges_.erase(kept + 1, ranges_.end());
}

}  // namespace zub::graphics
