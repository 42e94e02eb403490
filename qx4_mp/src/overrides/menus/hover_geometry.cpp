/*
 * Works out by arithmetic alone which item or list row the pointer means. The pointer comes as
 * three points, in menu units, native pixels and internal pixels, and the tests try them in that
 * order. HitItem rates a single rectangle. The two Resolve functions first locate the list with
 * FindPlace, then divide the pointer's depth in it by a row height.
 */
#include "overrides/menus/hover_geometry.h"

#include <algorithm>
#include <cmath>

#include "zub/title/input_bridge.h"

namespace qx4 {
namespace {

using zub::input::mnk::kMenuHeight;
using zub::input::mnk::kMenuWidth;

// The share of the screen at which each alignment has its origin.
constexpr float kOrigins[] = {0, 0, 0.5f, 1, 0, 0, 0, 0.5f, 0, 0.5f, 1};

// One table serves both axes. An alignment beyond its end counts as 0, the left or top edge.
float Origin(uint8_t alignment) {
  return alignment < std::size(kOrigins) ? kOrigins[alignment] : 0;
}

Rect ToRect(const game::ItemRect& rect) { return {rect.x, rect.y, rect.width, rect.height}; }

// A length that follows another, between limits.
struct Reach {
  float share, least, most;

  // With kBesideItem a width of 100 reaches 90, a width of 30 is raised to 48, and one of 300 is
  // held at 180.
  float Of(float length) const { return std::clamp(share * length, least, most); }
};

constexpr Reach kBesideItem = {0.9f, 48, 180};
constexpr Reach kAroundItemMiddle = {0.75f, 7, 20};
// Makes sideways distance count little: 100 units to the side weigh about as much as 12 up or
// down.
constexpr float kSidewaysWeight = 0.015f;

struct ListShape {
  Reach beside;
  float least_size;
};

constexpr ListShape kListBoxShape = {{1.25f, 96, 260}, 0};
constexpr ListShape kFeederShape = {{0.65f, 32, 160}, 8};

struct PlaceInList {
  float depth;  // of the pointer, below the list's top
  float height;
};

// A point inside any rectangle wins over all that are only beside one.
std::optional<PlaceInList> FindPlace(std::span<const Rect> rects, const Pointer& pointer,
                                     const ListShape& shape) {
  // The first pass uses the padding on all sides, the second widens only the left and right
  // margins. Within a pass an earlier point beats a later one, whichever rectangle it falls in.
  for (const bool is_wide : {false, true}) {
    for (const Point point : pointer.points) {
      for (const Rect& rect : rects) {
        if (!rect.IsValid() || std::min(rect.width, rect.height) < shape.least_size) continue;
        const float margin = is_wide ? shape.beside.Of(rect.width) : pointer.padding;
        if (rect.Contains(point, margin, pointer.padding)) {
          return PlaceInList{point.y - rect.y, rect.height};
        }
      }
    }
  }
  return std::nullopt;
}

// Rows of 24 put a depth of 50 in row 2. A depth of -3, possible because padding reaches above the
// list, floors to -1 and gives no row. The range is tested before the cast, so the cast cannot
// overflow.
std::optional<int32_t> RowAt(float depth, float row_height, int32_t rows) {
  const float row = std::floor(depth / row_height);
  if (!(row >= 0 && row < rows)) return std::nullopt;  // a row that is no number fails, too
  return static_cast<int32_t>(row);
}

}  // namespace

bool Rect::IsValid() const {
  return std::isfinite(x) && std::isfinite(y) && std::isfinite(width) && std::isfinite(height) &&
         width > 0 && height > 0;
}

// The edges belong to the rectangle. With negative margins it can vanish: one 20 wide contains
// nothing at a margin of -16.
bool Rect::Contains(Point point, float margin_x, float margin_y) const {
  return point.x >= x - margin_x && point.x <= x + width + margin_x && point.y >= y - margin_y &&
         point.y <= y + height + margin_y;
}

// Only the first rectangle is moved to its alignment's origin; the second is taken as it stands.
// Neither is checked for validity here.
std::array<Rect, 2> HitRects(const game::Item& item) {
  Rect aligned = ToRect(item.rect);
  aligned.x += Origin(item.horizontal_alignment) * kMenuWidth;
  aligned.y += Origin(item.vertical_alignment) * kMenuHeight;
  return {aligned, ToRect(item.second_rect)};
}

// The middle of the menu area becomes 640,360 in native pixels and 960,540 at an internal
// 1920x1080.
HoverPoints MakeHoverPoints(Point pointer, Size internal_resolution) {
  const auto in = [&](Size size) {
    return Point{pointer.x / kMenuWidth * size.width, pointer.y / kMenuHeight * size.height};
  };
  return {pointer, in(kNativeSize), in(internal_resolution)};
}

std::optional<Hit> HitItem(const Rect& rect, const Pointer& pointer, bool accepts_near) {
  // Has no height, so the vertical reach is measured from the item's middle, not from its edges:
  // an item 20 high accepts 15 above and below.
  const Rect middle_line = {rect.x, rect.center().y, rect.width, 0};
  std::optional<Hit> near;
  for (size_t i = 0; i < pointer.points.size(); ++i) {
    const Point point = pointer.points[i];
    const float dx = point.x - rect.center().x;
    const float dy = point.y - rect.center().y;
    if (rect.Contains(point, pointer.padding, pointer.padding)) {
      // A direct hit ends the search even when an earlier point was already near, and carries the
      // area and the plain squared distance from the middle.
      return Hit{false, i, rect.width * rect.height, dx * dx + dy * dy};
    }
    if (accepts_near && !near &&
        middle_line.Contains(point, kBesideItem.Of(rect.width),
                             kAroundItemMiddle.Of(rect.height))) {
      // Only the first near point is kept, with 0 for the area and the weighted distance.
      near = Hit{true, i, 0, dy * dy + kSidewaysWeight * (dx * dx)};
    }
  }
  return near;
}

// Expects at least one row and one visible row. With rows 20 high, the first shown being 5, a
// depth of 50 is the third visible row and gives row 7.
std::optional<int32_t> ResolveListBoxHoverRow(std::span<const Rect> rects, const Pointer& pointer,
                                              const ListRows& rows) {
  constexpr float kOverhang = 8;
  const auto place = FindPlace(rects, pointer, kListBoxShape);
  if (!place) return std::nullopt;
  // A row height of 1 or less, or one exceeding the list by more than the overhang, is not
  // believed; the list's height is then split evenly among the visible rows.
  const bool is_plausible = rows.height > 1 && rows.height <= place->height + kOverhang;
  const float row_height = is_plausible ? rows.height : place->height / rows.visible;
  const auto row = RowAt(place->depth, row_height, rows.visible);
  if (!row) return std::nullopt;
  const int32_t last = rows.count - 1;
  const int32_t first = std::clamp(rows.first, 0, last);
  // Below the last row the last one is chosen: with 30 rows and the first shown at 28, visible row
  // 5 gives 29.
  return first + std::min(*row, last - first);
}

// Counts rows from the list's top, since no scroll position comes in. Expects a count of at least
// 1.
std::optional<int32_t> ResolveFeederHoverRow(std::span<const Rect> rects, const Pointer& pointer,
                                             int32_t count) {
  constexpr int32_t kMostWithoutScrolling = 18;
  constexpr int32_t kMostVisible = 24;
  constexpr float kLeastRowHeight = 12;
  constexpr float kUsualRowHeight = 24;
  constexpr float kMostRowHeight = 44;
  const auto place = FindPlace(rects, pointer, kFeederShape);
  if (!place) return std::nullopt;
  int32_t rows = count;
  const float even_height = place->height / count;
  // Rows too many or too flat to fit at once are taken to be about 24 high: 30 rows in a height of
  // 480 become 20 visible ones, and 10 rows in 96 become 4.
  if (count > kMostWithoutScrolling || even_height < kLeastRowHeight ||
      even_height > kMostRowHeight) {
    rows = static_cast<int32_t>(std::clamp<float>(std::round(place->height / kUsualRowHeight), 1,
                                                  std::min(count, kMostVisible)));
  }
  return RowAt(place->depth, place->height / rows, rows);
}

}  // namespace qx4
