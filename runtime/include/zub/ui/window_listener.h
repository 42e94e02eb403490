// Who wants to know what happens to a window. All calls come on the UI thread.
#pragma once

#include <cstdint>

#include "platform/types.h"
#include "zub/ui/ui_event.h"

namespace zub::ui {

// The z-orders of input listeners. The overlays see keys before the game does.
inline constexpr uint64_t kGameZOrder = 0;
inline constexpr uint64_t kOverlayZOrder = 64;

class WindowListener {
 public:
  virtual ~WindowListener() = default;

  virtual void OnWindowOpened(UISetupEvent&) {}
  virtual void OnClosing(UIEvent&) {}
  virtual void OnDpiChanged(UISetupEvent&) {}
  virtual void OnResized(UISetupEvent&) {}
  virtual void OnFocusGained(UISetupEvent&) {}
  virtual void OnFocusLost(UISetupEvent&) {}
  virtual void OnFileDropped(FileDropEvent&) {}
};

class WindowInputListener {
 public:
  virtual ~WindowInputListener() = default;

  virtual void OnKeyDown(KeyEvent&) {}
  virtual void OnKeyUp(KeyEvent&) {}
  virtual void OnKeyChar(KeyEvent&) {}
  // Whether the keys are for this listener alone at the moment. Everybody hears of a key that is
  // pressed, all the same.
  virtual bool TakesKeys() const { return false; }

  // The mouse is only for whom the pointer belongs to (Window::pointer_owner), but everybody hears
  // of buttons that go up.
  virtual void OnMouseDown(MouseEvent&) {}
  virtual void OnMouseMove(MouseEvent&) {}
  virtual void OnMouseUp(MouseEvent&) {}
  virtual void OnMouseWheel(MouseEvent&) {}
  virtual void OnMouseLeave(MouseEvent&) {}  // the pointer is no longer for this listener
  virtual void OnRawMouseMove(RawMouseEvent&) {}
  // Whether an overlay covers that place of the client area.
  virtual bool LiesAt(POINT) const { return false; }

  virtual void OnTouchEvent(TouchEvent&) {}
};

}  // namespace zub::ui
