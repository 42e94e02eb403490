/*
 * Finds the menu row or column under the pointer from geometry in the settings.
 * MapPointerToMenuViewport turns client pixels into fractions of the viewport that
 * FindMenuViewport places in the window, and the two hit tests compare those fractions with evenly
 * spaced items. Nothing is kept here between calls.
 */
#include "mnk/menu_layout.h"

#include <algorithm>
#include <cmath>

#include "zub/input/mnk/flags.h"

namespace zub::input::mnk {
namespace {

// Keeps steps above zero, since At divides by them.
constexpr double kSmallestFraction = 0.001;

double Fraction(double value) { return std::clamp(value, 0.0, 1.0); }

bool IsInBand(double across, double begin, double end) {
  begin = Fraction(begin);
  // An end before the beginning shrinks the band to a line at its beginning, and clamp gets its
  // bounds in order.
  return across >= begin && across <= std::clamp(end, begin, 1.0);
}

// The largest area of this aspect that fits: a window of 1600 by 1000 at 16:9 gives 1600 by 900
// with 50 pixels free above and below.
MenuViewport Centre(SIZE window, double aspect) {
  const double width = std::min<double>(window.cx, window.cy * aspect);
  const double height = std::min<double>(window.cy, window.cx / aspect);
  return {(window.cx - width) / 2, (window.cy - height) / 2, width, height};
}

// Items at even steps along one axis.
struct Items {
  double first;
  double step;
  double tolerance;
  int count;

  // Rounds to the nearest item, then checks the distance to it. With first 0.2, step 0.1 and
  // tolerance 0.04, a point at 0.33 gives floor(1.8) = 1 and lies 0.03 from that item, so it hits;
  // 0.345 also gives 1 but lies 0.045 away, so it misses.
  std::optional<int> At(double along) const {
    if (FLAGS(mnk_menu_hover_clamp_edges)) {
      if (along <= first) return 0;
      if (along >= first + (count - 1) * step) return count - 1;
    }
    const auto index = static_cast<int>(std::floor((along - first) / step + 0.5));
    const bool is_near = std::abs(along - (first + index * step)) <= tolerance;
    return index >= 0 && index < count && is_near ? std::optional(index) : std::nullopt;
  }
};

}  // namespace

std::optional<MenuViewport> FindMenuViewport(const HostCursor& cursor) {
  constexpr double kUsualAspect = 16.0 / 9.0;
  constexpr double kRounding = 1e-6;  // the configuration file rounds the aspect
  const SIZE window = cursor.client_size();
  if (window.cx <= 0 || window.cy <= 0) return std::nullopt;
  if (!FLAGS(mnk_menu_hover_game_viewport)) return Centre(window, double(window.cx) / window.cy);
  // The picture's own shape, unless the setting names one.
  const double aspect = FLAGS(mnk_menu_hover_viewport_aspect);
  // An aspect of 16:9 counts as no choice and falls through to the picture. The lower bound keeps
  // Centre from dividing by zero.
  if (std::abs(aspect - kUsualAspect) > kRounding) return Centre(window, std::max(0.1, aspect));
  const RECT picture = cursor.picture();
  return MenuViewport(picture.left, picture.top, picture.right - picture.left,
                      picture.bottom - picture.top);
}

std::optional<MenuPoint> MapPointerToMenuViewport(const HostCursor& cursor, POINT pointer) {
  const std::optional<MenuViewport> viewport = FindMenuViewport(cursor);
  if (!viewport) return std::nullopt;
  const double x = (pointer.x - viewport->left) / viewport->width;
  const double y = (pointer.y - viewport->top) / viewport->height;
  if (x < 0 || x >= 1 || y < 0 || y >= 1) return std::nullopt;
  // The offset comes after the edge test, so it shifts the point within the menu but cannot push
  // it out.
  return {{x, Fraction(y + FLAGS(mnk_menu_hover_y_offset))}};
}

// At least one, since callers clamp an index to the count less one.
int MenuRowCount() { return std::max(1, FLAGS(mnk_menu_hover_row_count)); }
int MenuColumnCount() { return std::max(1, FLAGS(mnk_menu_carousel_column_count)); }

std::optional<int> HitTestMenuRow(MenuPoint point) {
  if (!IsInBand(point.x, FLAGS(mnk_menu_hover_x_min), FLAGS(mnk_menu_hover_x_max))) {
    return std::nullopt;
  }
  const double step = std::max(kSmallestFraction, FLAGS(mnk_menu_hover_row_step));
  // A deadzone of 0.08 with a step of 0.1 is cut to 0.049 below.
  const double tolerance = std::max(kSmallestFraction, FLAGS(mnk_menu_hover_row_deadzone));
  // A gap stays between two rows, so that the selection does not flutter at their border.
  const Items rows = {Fraction(FLAGS(mnk_menu_hover_first_y)), step,
                      std::min(tolerance, 0.49 * step), MenuRowCount()};
  return rows.At(point.y);
}

std::optional<int> HitTestMenuCarousel(MenuPoint point) {
  if (!FLAGS(mnk_menu_carousel_hover_nav) ||
      !IsInBand(point.y, FLAGS(mnk_menu_carousel_y_min), FLAGS(mnk_menu_carousel_y_max))) {
    return std::nullopt;
  }
  const Items columns = {Fraction(FLAGS(mnk_menu_carousel_first_x)),
                         std::max(kSmallestFraction, FLAGS(mnk_menu_carousel_column_step)),
                         std::max(kSmallestFraction, FLAGS(mnk_menu_carousel_column_deadzone)),
                         MenuColumnCount()};
  return columns.At(point.x);
}

}  // namespace zub::input::mnk
