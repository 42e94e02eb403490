// Who wants to know what happens to a window. All calls come on the UI thread.
#pragma once

#include "zub/ui/ui_event.h"

namespace zub::ui {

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
  virtual void OnMouseDown(MouseEvent&) {}
  virtual void OnMouseMove(MouseEvent&) {}
  virtual void OnMouseUp(MouseEvent&) {}
  virtual void OnMouseWheel(MouseEvent&) {}
  virtual void OnMouseLeave(MouseEvent&) {}
  virtual void OnRawMouseMove(RawMouseEvent&) {}
  virtual void OnTouchEvent(TouchEvent&) {}
};

}  // namespace zub::ui
