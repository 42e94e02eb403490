// A presenter, as its window sees it. All calls come on the UI thread.
#pragma once

#include <cstdint>

namespace zub::ui {

class Surface;
class Window;

class WindowPresenter {
 public:
  virtual ~WindowPresenter() = default;

  virtual uint32_t SupportedSurfaceKinds() const = 0;
  // With nulls, the presenter leaves its window. A presenter that leaves a window calls the
  // window's AttachPresenter(nullptr).
  virtual void AttachWindowSurfaceFromUIThread(Window* window, Surface* surface) = 0;
  virtual void HandleMonitorChangeFromUIThread(bool monitor_may_be_gone) = 0;
  virtual void HandleSurfaceResizeFromUIThread() = 0;
  virtual void PaintOnUIThread(bool force) = 0;
};

}  // namespace zub::ui
