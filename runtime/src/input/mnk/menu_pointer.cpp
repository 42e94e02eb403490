/*
 * Tracks the point that menus are steered with, in client pixels, and gathers its movement in
 * `motion` until navigation uses it up. The settings choose between the host's cursor, read at
 * events and polls, and a virtual cursor moved by raw counts and held inside the viewport. Both
 * end up in position_, which InMenu maps into the menu unless the pointer is put aside.
 */
#include "mnk/menu_pointer.h"

#include <algorithm>
#include <cmath>

#include "zub/input/mnk/flags.h"

namespace zub::input::mnk {

void MenuPointer::Reset() {
  position_.reset();
  virtual_cursor_.reset();
  motion = {};
}

void MenuPointer::OnCursorAt(POINT position, POINT moved) {
  if (FLAGS(mnk_menu_virtual_cursor)) return InitVirtualCursor();
  // Track measures from this position, so motion reported by an event is not counted again at the
  // poll.
  position_ = position;
  AddMotion(moved);
}

bool MenuPointer::Track() {
  if (!FLAGS(mnk_menu_virtual_cursor)) return TrackOsCursor();
  // Places the cursor again in each poll, which pulls it back inside when the viewport has
  // changed.
  InitVirtualCursor();
  WarpOsCursorToVirtualCursor();
  return true;
}

std::optional<MenuPoint> MenuPointer::InMenu() const {
  if (!position_ || is_aside_) return std::nullopt;
  return MapPointerToMenuViewport(cursor_, *position_);
}

// Rows follow either the position or the motion.
void MenuPointer::AddMotion(POINT moved) {
  // Zero motion must not end the state of being put aside, since polls come here with a still
  // mouse too.
  if (moved.x || moved.y) TakeUp();
  motion.x += moved.x;
  if (!FLAGS(mnk_menu_hover_nav)) motion.y += moved.y;
}

bool MenuPointer::TrackOsCursor() {
  const std::optional<POINT> now = cursor_.position();
  if (!now) motion = {};
  // Without an earlier position there is no motion, so entering the window is not taken for a long
  // stroke.
  if (now && position_) AddMotion({now->x - position_->x, now->y - position_->y});
  position_ = now;
  return now.has_value();
}

void MenuPointer::PlaceVirtualCursor(VirtualCursor wanted, const MenuViewport& viewport) {
  // The last allowed pixel is begin + size - 1: in a viewport 1600 wide from 0 that is 1599, which
  // still maps below 1 and so counts as inside.
  const auto within = [](double value, double begin, double size) {
    return std::clamp(value, begin, begin + std::max(size - 1, 0.0));
  };
  virtual_cursor_ = {within(wanted.x, viewport.left, viewport.width),
                     within(wanted.y, viewport.top, viewport.height)};
  position_ = {static_cast<LONG>(std::lround(virtual_cursor_->x)),
               static_cast<LONG>(std::lround(virtual_cursor_->y))};
}

// The virtual cursor starts where the host's is, else in the middle of the viewport.
void MenuPointer::InitVirtualCursor() {
  const std::optional<MenuViewport> viewport = FindMenuViewport(cursor_);
  if (!viewport) return position_.reset();
  VirtualCursor start = {viewport->left + viewport->width / 2,
                         viewport->top + viewport->height / 2};
  if (const std::optional<POINT> host = cursor_.position()) {
    start = {static_cast<double>(host->x), static_cast<double>(host->y)};
  }
  // An existing virtual cursor wins over the starting point, so the host's cursor does not drag it
  // along.
  PlaceVirtualCursor(virtual_cursor_.value_or(start), *viewport);
}

void MenuPointer::MoveVirtualCursor(POINT counts) {
  InitVirtualCursor();
  const std::optional<MenuViewport> viewport = FindMenuViewport(cursor_);
  if (!viewport || !position_) return;
  const POINT before = *position_;
  const double scale = FLAGS(mnk_menu_virtual_cursor_sensitivity);
  // Fractions are kept: at sensitivity 0.4, two single counts from 100 give 100.4 and 100.8, so
  // the pixel moves from 100 to 101 at the second.
  PlaceVirtualCursor({virtual_cursor_->x + counts.x * scale, virtual_cursor_->y + counts.y * scale},
                     *viewport);
  // Measured after clamping, so pushing against the edge of the viewport makes no steps.
  AddMotion({position_->x - before.x, position_->y - before.y});
  WarpOsCursorToVirtualCursor();
}

void MenuPointer::WarpOsCursorToVirtualCursor() {
  if (position_ && FLAGS(mnk_menu_virtual_cursor_warp_os)) cursor_.MoveTo(*position_);
}

}  // namespace zub::input::mnk
