// What puts the guest's frames and the overlays into a window.
#pragma once

#include <cstdint>

namespace zub::ui {

class Surface;
class Window;

// The window's side of it. All calls come on the UI thread.
class Presenter {
 public:
  virtual ~Presenter() = default;

  virtual uint32_t SupportedSurfaceKinds() const = 0;
  // Null, null leaves every window. A window that is left is told by its AttachPresenter(nullptr).
  virtual void AttachWindowSurfaceFromUIThread(Window* window, Surface* surface) = 0;
  virtual void HandleMonitorChangeFromUIThread(bool monitor_may_be_gone) = 0;
  virtual void HandleSurfaceResizeFromUIThread() = 0;
  virtual void PaintOnUIThread(bool force) = 0;
};

// One pass of drawing over the guest's frame.
class UIDrawContext {
 public:
  UIDrawContext(uint32_t render_target_width, uint32_t render_target_height)
      : render_target_width_(render_target_width), render_target_height_(render_target_height) {}
  virtual ~UIDrawContext() = default;

  uint32_t render_target_width() const { return render_target_width_; }
  uint32_t render_target_height() const { return render_target_height_; }

 private:
  const uint32_t render_target_width_;
  const uint32_t render_target_height_;
};

}  // namespace zub::ui
