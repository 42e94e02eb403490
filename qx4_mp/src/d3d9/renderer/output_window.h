// The window that the renderer shows its frames in: the host's, or one of its own.
// All of it belongs to the UI thread.
#pragma once

#include <functional>
#include <memory>

#include "execution/render_targets.h"
#include "zub/ui/window.h"

namespace qx4::d3d9 {

class OutputWindow final : private zub::ui::WindowListener {
 public:
  // Null when there is no host's window and none can be made. `on_closing` is the last chance to
  // take a device off it, and may destroy this object.
  static std::unique_ptr<OutputWindow> Open(zub::ui::Window* host_window,
                                            std::function<void()> on_closing);
  ~OutputWindow() override;

  zub::ui::Window& window() const { return window_; }
  // Never empty.
  Extent size() const;

 private:
  OutputWindow(zub::ui::Window& window, std::function<void()> on_closing);
  void OnClosing(zub::ui::UIEvent&) override;

  std::unique_ptr<zub::ui::Window> own_window_;
  zub::ui::Window& window_;
  const std::function<void()> on_closing_;
};

}  // namespace qx4::d3d9
