// Runs of EDRAM tiles as rectangles: a run begins and ends anywhere in a row.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "zub/graphics/pipeline/render_target/key.h"
#include "zub/graphics/resolve_info.h"

namespace zub::graphics {

template <class Rect, size_t kCapacity>
class RectList {
 public:
  using value_type = Rect;
  using const_iterator = const Rect*;

  void push_back(const Rect& rect) { rects_[size_++] = rect; }

  const Rect* begin() const { return rects_.data(); }
  const Rect* end() const { return rects_.data() + size_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

 private:
  std::array<Rect, kCapacity> rects_;
  size_t size_ = 0;
};

// A rectangle in the guest's pixels.
struct PixelRect {
  uint32_t right() const { return x + width; }
  uint32_t bottom() const { return y + height; }
  bool empty() const { return !width || !height; }

  bool operator==(const PixelRect&) const = default;

  uint32_t x;
  uint32_t y;
  uint32_t width;
  uint32_t height;
};

// What is left of `rect` above the cutout, left of it, right of it and below it.
RectList<PixelRect, 4> SubtractRect(const PixelRect& rect, const PixelRect& cutout);

// The pixels of a target in the tiles from `first_tile` to before `end_tile`, without the cutout.
RectList<PixelRect, 12> SplitTileRangeIntoRects(uint32_t first_tile, uint32_t end_tile,
                                                RenderTargetKey target,
                                                const PixelRect& cutout = {});

// Rows of tiles. Numbers go on counting behind the last tile of the EDRAM.
struct TileSpan {
  bool operator==(const TileSpan&) const = default;

  uint32_t first_tile;
  uint32_t row_length;
  uint32_t rows;
  uint32_t pitch;
};

// The tiles that a resolve copies.
TileSpan GetResolveEdramTileSpan(const draw_util::ResolveInfo& info);

// A run of tiles inside a span, in rows and columns from the span's first tile.
struct SpanRun {
  bool operator==(const SpanRun&) const = default;

  uint32_t first_row;
  uint32_t row_count;
  uint32_t first_column;  // in the first row
  uint32_t end_column;    // in the last
};

struct ResolveSpanRect {
  bool operator==(const ResolveSpanRect&) const = default;

  uint32_t offset_tiles;  // from the span's first
  uint32_t width_tiles;
  uint32_t rows;
};

RectList<ResolveSpanRect, 3> CollectResolveSpanRects(const TileSpan& span, const SpanRun& run);

struct HostDepthStoreDispatch {
  uint32_t rectangle;  // the shader's constant
  uint32_t groups_x;
  uint32_t groups_y;
};

// The dispatch for a rectangle in multiples of eight pixels.
HostDepthStoreDispatch ComputeHostDepthStoreDispatch(const PixelRect& rect, xenos::MsaaSamples msaa,
                                                     ResolutionScale scale);

}  // namespace zub::graphics
