// Which render target holds the current contents of each tile of the EDRAM.
//
// Ranges cover all tiles without gaps, and neighbours always differ. There are a few dozen at most,
// so they are kept in an array, which a draw changes without allocating.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "zub/graphics/pipeline/render_target/key.h"

namespace zub::graphics {

struct OwnedTileRange {
  bool operator==(const OwnedTileRange&) const = default;

  uint32_t start_tile;
  uint32_t end_tile;
  RenderTargetKey owner;
  // By depth format: the last target here that had more precise depth than the guest can see.
  // Later owners leave it, so that depth which comes back unchanged loses nothing.
  std::array<RenderTargetKey, 2> host_depth;
};

class TileOwnership {
 public:
  TileOwnership() { Reset(); }

  // Gives all tiles to one owner, or to none.
  void Reset(RenderTargetKey owner = {}) { ranges_.assign(1, {0, xenos::kEdramTileCount, owner}); }

  std::span<const OwnedTileRange> ranges() const { return ranges_; }

  // The ranges that have tiles from `start` to before `end`. The first and the last may reach
  // further.
  std::span<const OwnedTileRange> RangesIn(uint32_t start, uint32_t end) const;

  void Assign(uint32_t start, uint32_t end, RenderTargetKey owner, bool keeps_host_depth);

 private:
  // Makes a range begin at the tile, and gives its index.
  size_t SplitAt(uint32_t tile);
  void MergeEqualNeighbours();

  std::vector<OwnedTileRange> ranges_;
};

// Calls `visit(start, end)` for the tiles up to the EDRAM's end, and for those that wrap to its
// beginning. No tile comes twice.
template <class Visitor>
void ForEachUnwrappedRun(uint32_t start, uint32_t length, Visitor visit) {
  const uint32_t end = start + length;
  if (length && start < xenos::kEdramTileCount) visit(start, std::min(end, xenos::kEdramTileCount));
  if (start && end > xenos::kEdramTileCount) {
    visit(0u, std::min(start, end - xenos::kEdramTileCount));
  }
}

}  // namespace zub::graphics
