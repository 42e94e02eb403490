// What points into the title's menus: the host's cursor, or a virtual one that follows the mouse's
// own counts.
#pragma once

#include <optional>
#include <utility>

#include "mnk/host_cursor.h"
#include "mnk/menu_layout.h"

namespace zub::input::mnk {

class MenuPointer {
 public:
  explicit MenuPointer(HostCursor& cursor) : cursor_(cursor) {}

  void Reset();

  // The cursor is at `position`, after `moved` pixels.
  void OnCursorAt(POINT position, POINT moved);
  void MoveVirtualCursor(POINT counts);
  // Once for each poll. False when the cursor is outside the window.
  bool Track();

  // The pointer points at nothing until the mouse moves or clicks again. A mouse that lies still
  // would otherwise take the selection back from the keys and the pad in every frame.
  void PutAside() { is_aside_ = true; }
  // Ends that, and answers whether the pointer was put aside.
  bool TakeUp() { return std::exchange(is_aside_, false); }

  // Where the pointer is in the title's menus; none beside them.
  std::optional<MenuPoint> InMenu() const;

  // Pixels that have not become steps through a menu yet.
  POINT motion{};

 private:
  struct VirtualCursor {
    double x;
    double y;
  };

  void AddMotion(POINT moved);
  void PlaceVirtualCursor(VirtualCursor wanted, const MenuViewport& viewport);
  void InitVirtualCursor();
  void WarpOsCursorToVirtualCursor();
  bool TrackOsCursor();

  HostCursor& cursor_;
  std::optional<POINT> position_;
  std::optional<VirtualCursor> virtual_cursor_;
  bool is_aside_ = false;
};

}  // namespace zub::input::mnk
