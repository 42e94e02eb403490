// What lies under the pointer. Lengths are in the units of the game's menus, 640 by 480.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "game_layout.h"
#include "overrides/internal_resolution.h"

namespace qx4 {

struct Point {
  float x, y;
};

struct Rect {
  float x, y, width, height;

  bool IsValid() const;
  bool Contains(Point point, float margin_x, float margin_y) const;
  Point center() const { return {x + width / 2, y + height / 2}; }
};

// Where an item may lie: its rectangle moved by its alignment, and as the item has it.
std::array<Rect, 2> HitRects(const game::Item& item);

// Nothing tells in which units an item's rectangle is given. So the pointer is tried in those of
// the menus, of the game's own picture and of the internal resolution. An earlier point wins.
using HoverPoints = std::array<Point, 3>;
HoverPoints MakeHoverPoints(Point pointer, Size internal_resolution);

struct Pointer {
  HoverPoints points;
  float padding;  // around every rectangle
};

// How well the pointer hits an item. Of two hits the lesser one is better, by the first of these in
// which they differ: inside before beside, the pointer's likelier place, the smaller item, the
// nearer centre.
struct Hit {
  bool is_only_near;
  size_t point;
  float area;
  float distance;

  auto operator<=>(const Hit&) const = default;
};

// With `accepts_near`, a band around the item counts, too.
std::optional<Hit> HitItem(const Rect& rect, const Pointer& pointer, bool accepts_near);

struct ListRows {
  int32_t count;    // at least 1
  int32_t visible;  // at least 1
  int32_t first;    // the first row that is visible
  float height;     // as the game says, which is not always so
};

std::optional<int32_t> ResolveListBoxHoverRow(std::span<const Rect> rects, const Pointer& pointer,
                                              const ListRows& rows);

// The game does not say how it draws a feeder's `count` rows, two or more, so their height is a
// guess.
std::optional<int32_t> ResolveFeederHoverRow(std::span<const Rect> rects, const Pointer& pointer,
                                             int32_t count);

}  // namespace qx4
