// A presenter that writes down what the window tells it.
#pragma once

#include <functional>
#include <string>

#include "zub/ui/surface.h"
#include "zub/ui/window_presenter.h"

namespace zub::test {

class RecordingPresenter final : public ui::WindowPresenter {
 public:
  explicit RecordingPresenter(std::function<void(std::string)> record)
      : record_(std::move(record)) {}

  uint32_t SupportedSurfaceKinds() const override { return ui::Surface::kWindowHandleBit; }
  void AttachWindowSurfaceFromUIThread(ui::Window* window, ui::Surface* surface) override {
    // The window is tested first, so a detach is noted as such whatever surface is passed; "no
    // surface" means a window that has none, as before Open.
    record_(!window ? "detached" : surface ? "surface" : "no surface");
  }
  void HandleMonitorChangeFromUIThread(bool monitor_may_be_gone) override {
    record_(monitor_may_be_gone ? "monitors changed" : "moved");
  }
  void HandleSurfaceResizeFromUIThread() override { record_("surface resized"); }
  void PaintOnUIThread(bool) override {
    record_("paint");
    // Comes after the note, so that whatever the hook causes is logged after this paint.
    if (during_paint) during_paint();
  }

  std::function<void()> during_paint;

 private:
  const std::function<void(std::string)> record_;
};

}  // namespace zub::test
