/*
 * Settles which window is used and stays attached to it as a listener for exactly as long as the
 * object lives. Open makes a window only when the host gives none, and own_window_ then owns it; a
 * host's window is only referred to. The window's closing event goes on to the callback given to
 * Open.
 */
#include "output_window.h"

#include "zub/app/runtime.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

using zub::ui::Window;

constexpr Extent kDefaultSize = {1280, 720};

std::unique_ptr<Window> OpenOwnWindow() {
  zub::Runtime* const runtime = zub::Runtime::instance();
  if (!runtime || !runtime->host().app_context) return nullptr;
  std::unique_ptr<Window> window = Window::Make(runtime->host().app_context, "QX4 D3D9 (qx4_d3d9)",
                                                kDefaultSize.width, kDefaultSize.height);
  return window->Open() ? std::move(window) : nullptr;
}

}  // namespace

std::unique_ptr<OutputWindow> OutputWindow::Open(Window* host_window,
                                                 std::function<void()> on_closing) {
  std::unique_ptr<Window> own_window = host_window ? nullptr : OpenOwnWindow();
  if (host_window) {
    ZUB_INFO(Gpu, "qx4_d3d9: rendering into the host window ({:#x})",
             reinterpret_cast<uintptr_t>(host_window->NativeHandle()));
  } else if (!own_window) {
    ZUB_ERROR(Gpu, "qx4_d3d9: failed to create output window");
    return nullptr;
  }
  std::unique_ptr<OutputWindow> output(
      new OutputWindow(host_window ? *host_window : *own_window, std::move(on_closing)));
  output->own_window_ = std::move(own_window);
  return output;
}

OutputWindow::OutputWindow(Window& window, std::function<void()> on_closing)
    : window_(window), on_closing_(std::move(on_closing)) {
  window_.AttachListener(this);
}

OutputWindow::~OutputWindow() { window_.DetachListener(this); }

Extent OutputWindow::size() const {
  const Extent size = {window_.actual_width(), window_.actual_height()};
  // One zero side is enough to replace both: 1920 by 0 becomes 1280 by 720.
  return size.width && size.height ? size : kDefaultSize;
}

void OutputWindow::OnClosing(zub::ui::UIEvent&) {
  // The callback may destroy this object and on_closing_ with it, so a local copy runs and no
  // member is touched afterwards.
  const std::function<void()> on_closing = on_closing_;
  on_closing();
}

}  // namespace qx4::d3d9
