/*
 * Turns runs of EDRAM tiles into rectangles. A run that starts or ends within a row is cut into at
 * most three rectangles of tiles; for a render target these are scaled to pixels, and the part
 * that will be overwritten is cut out of each. An empty result means that nothing of the run is
 * left to copy. The dispatch size for storing host depth is worked out here too.
 */
#include "zub/graphics/pipeline/render_target/tile_rects.h"

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::graphics {

// The bands above and below the cutout take the full width, and the pieces beside it only its
// height, so none overlap. Cutting 40x50 at (20, 30) out of 100x100 at the origin leaves 100x30,
// 20x50, 40x50 and 100x20. A cutout that misses, or is empty, leaves the rectangle whole.
RectList<PixelRect, 4> SubtractRect(const PixelRect& rect, const PixelRect& cutout) {
  RectList<PixelRect, 4> rest;
  const uint32_t left = std::max(rect.x, cutout.x);
  const uint32_t top = std::max(rect.y, cutout.y);
  const uint32_t right = std::min(rect.right(), cutout.right());
  const uint32_t bottom = std::min(rect.bottom(), cutout.bottom());
  if (left >= right || top >= bottom) {
    rest.push_back(rect);
    return rest;
  }
  for (const PixelRect& piece : {PixelRect{rect.x, rect.y, rect.width, top - rect.y},
                                 PixelRect{rect.x, top, left - rect.x, bottom - top},
                                 PixelRect{right, top, rect.right() - right, bottom - top},
                                 PixelRect{rect.x, bottom, rect.width, rect.bottom() - bottom}}) {
    if (!piece.empty()) rest.push_back(piece);
  }
  return rest;
}

// Twelve is the most there can be: three rectangles of tiles with four pieces each.
RectList<PixelRect, 12> SplitTileRangeIntoRects(uint32_t first_tile, uint32_t end_tile,
                                                RenderTargetKey target, const PixelRect& cutout) {
  RectList<PixelRect, 12> rects;
  if (first_tile == end_tile) return rects;

  const uint32_t pitch = target.row_tiles();
  // Counted from the target's base, which may lie behind first_tile when the target goes round the
  // EDRAM's end.
  const uint32_t start = (first_tile - target.base_tile) % xenos::kEdramTileCount;
  const uint32_t last = start + (end_tile - first_tile) - 1;
  const SpanRun run{.first_row = start / pitch,
                    .row_count = last / pitch - start / pitch + 1,
                    .first_column = start % pitch,
                    .end_column = last % pitch + 1};
  const uint32_t width = TileWidthPixels(target.msaa, target.is_64bpp());
  const uint32_t height = TileHeightPixels(target.msaa);
  // The span's row count is left out because CollectResolveSpanRects looks only at the row length
  // and pitch.
  for (const auto& tiles : CollectResolveSpanRects({.row_length = pitch, .pitch = pitch}, run)) {
    const PixelRect pixels{tiles.offset_tiles % pitch * width, tiles.offset_tiles / pitch * height,
                           tiles.width_tiles * width, tiles.rows * height};
    for (const PixelRect& piece : SubtractRect(pixels, cutout)) rects.push_back(piece);
  }
  return rects;
}

TileSpan GetResolveEdramTileSpan(const draw_util::ResolveInfo& info) {
  const draw_util::ResolveEdramInfo edram = info.source_edram();
  const auto tiles = ComputeResolveEdramTileSpan(edram, info.coordinates, info.height_div_8);
  return {tiles.first_tile, tiles.row_length_tiles, tiles.rows, edram.pitch_tiles};
}

// Gives a partial first row, the full rows as one block, and a partial last row, leaving out what
// is not there. At a pitch and row length of 10, four rows from column 6 to end column 3 give
// columns 6 to 10 of row 0, all of rows 1 and 2, and columns 0 to 3 of row 3.
RectList<ResolveSpanRect, 3> CollectResolveSpanRects(const TileSpan& span, const SpanRun& run) {
  RectList<ResolveSpanRect, 3> rects;
  const uint32_t row_length = std::min(span.row_length, span.pitch);
  const auto add = [&](uint32_t row, uint32_t rows, uint32_t column, uint32_t end_column) {
    rects.push_back({row * span.pitch + column, end_column - column, rows});
  };
  // A single row can be cut at both ends, which the code below would turn into two rectangles.
  if (run.row_count == 1) {
    add(run.first_row, 1, run.first_column, run.end_column);
    return rects;
  }
  const uint32_t last_row = run.first_row + run.row_count - 1;
  const uint32_t first_full = run.first_row + (run.first_column != 0);
  const uint32_t end_full = last_row + (run.end_column == row_length);
  if (run.first_column) add(run.first_row, 1, run.first_column, row_length);
  if (first_full < end_full) add(first_full, end_full - first_full, 0, row_length);
  if (run.end_column != row_length) add(last_row, 1, 0, run.end_column);
  return rects;
}

// The position and size must be multiples of 8 and the width at least 8, or the packed width would
// wrap. The x and y eighths take ten bits each, with the width's eighths less one above them: x
// 16, y 8 and width 64 pack as 2, 1 and 7. The height is told only by the number of groups.
HostDepthStoreDispatch ComputeHostDepthStoreDispatch(const PixelRect& rect, xenos::MsaaSamples msaa,
                                                     ResolutionScale scale) {
  constexpr uint32_t kGroupWidth = 64;  // in samples
  constexpr uint32_t kGroupHeight = 8;
  const uint32_t columns = rect.width * scale.x << SampleColumnsLog2(msaa);
  const uint32_t rows = rect.height * scale.y << SampleRowsLog2(msaa);
  return {.rectangle = rect.x / 8 | rect.y / 8 << 10 | (rect.width / 8 - 1) << 20,
          .groups_x = DivideRoundingUp(columns, kGroupWidth),
          .groups_y = rows / kGroupHeight};
}

}  // namespace zub::graphics
