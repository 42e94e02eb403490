// Where the settings say that the title's menus lie in the window: rows one below the other, and a
// carousel of columns.
#pragma once

#include <optional>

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

// Where the window shows the picture. None for a window without a size.
std::optional<MenuViewport> MenuViewportOf(SIZE client_size);
// None beside the viewport.
std::optional<MenuPoint> MapPointerToMenuViewport(SIZE client_size, POINT pointer);

int MenuRowCount();
int MenuColumnCount();
std::optional<int> HitTestMenuRow(MenuPoint point);
std::optional<int> HitTestMenuCarousel(MenuPoint point);

}  // namespace zub::input::mnk
