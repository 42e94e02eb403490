// Where the settings say that the title's menus lie in the window: rows one below the other, and a
// carousel of columns.
#pragma once

#include <optional>

#include "mnk/host_cursor.h"
#include "platform/types.h"

namespace zub::input::mnk {

// In pixels of the client area.
struct MenuViewport {
  double left;
  double top;
  double width;
  double height;
};

// From 0 to 1 across the viewport.
struct MenuPoint {
  double x;
  double y;
};

// None for a window without a size.
std::optional<MenuViewport> FindMenuViewport(const HostCursor& cursor);
// None for a pointer beside the viewport.
std::optional<MenuPoint> MapPointerToMenuViewport(const HostCursor& cursor, POINT pointer);

int MenuRowCount();
int MenuColumnCount();
std::optional<int> HitTestMenuRow(MenuPoint point);
std::optional<int> HitTestMenuCarousel(MenuPoint point);

}  // namespace zub::input::mnk
