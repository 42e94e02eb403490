// The main window on the host's desktop.
#pragma once

#include <memory>

#include "host_app_context.h"
#include "platform/window.h"
#include "zub/ui/window.h"

namespace zub::ui {

// The host's window exists from OpenImpl to ApplyCloseRequest. The public methods may be called
// without one and allow for that; the protected one-line methods use `window_` unchecked, so they
// need an open window. Its events come in through the private base, to which OpenImpl passes
// `this`.
class HostWindow final : public Window, private platform::WindowEventHandler {
 public:
  HostWindow(HostAppContext* app_context, std::string_view title, uint32_t width, uint32_t height);
  ~HostWindow() override;

  HWND NativeHandle() const override { return window_.get(); }
  uint32_t CurrentDpi() const override { return dpi_; }
  // Without a window there is nothing to confine, which counts as success.
  bool ConfineCursor(bool confine) override { return !window_ || window_->ConfineCursor(confine); }
  void AcceptText(bool accept) override {
    if (window_) window_->AcceptText(accept);
  }
  void ApplyCloseRequest() override;
  void ApplyPaintRequest() override {
    if (window_) window_->RequestPaint();
  }

 protected:
  bool OpenImpl() override;
  void ApplyFullscreen() override;
  void ApplyTitle() override { window_->SetTitle(title()); }
  bool ApplyIcon(const void* data, size_t size, bool can_apply_now) override;
  void ApplyMouseCapture() override { window_->CaptureMouse(true); }
  void ApplyMouseRelease() override { window_->CaptureMouse(false); }
  void ApplyCursorVisibility(CursorVisibility old_visibility) override;
  void ApplyCursorPosition(POINT position) override { window_->MoveCursor(position); }
  void ApplyFocus() override { window_->TakeFocus(); }
  std::unique_ptr<Surface> MakeSurface(uint32_t surface_kinds) override;

 private:
  void HandleWindowEvent(const platform::WindowEvent& event) override;
  void HandleKey(const platform::WindowEvent& event);
  void HandleMouse(const platform::WindowEvent& event);
  void HandleDpiChange();
  void HandlePaint();

  bool EnterFullscreen();
  void CentreOnChosenMonitor();
  void FitIntoWorkArea();
  void ProcessSizeChange();
  void StoreNormalSize();
  SIZE PhysicalDesiredSize() const;

  void WatchCursor();
  void HideCursorLater();
  void UpdateCursor();

  // Owned by the app context, which must therefore outlive this window.
  platform::Desktop& desktop_;
  std::unique_ptr<platform::Window> window_;  // null while there is none
  // A copy of the last accepted icon's bytes, empty if there was none.
  std::vector<uint8_t> icon_;
  // The desktop's value until a window is open, then the window's own.
  uint32_t dpi_;
  uint32_t pre_fullscreen_dpi_ = 0;
  // In physical pixels at `pre_fullscreen_dpi_`, so the two are valid only together.
  SIZE pre_fullscreen_size_{};
  // Compared with the current position to tell real movement from a mere event.
  POINT last_cursor_position_{};
  bool cursor_auto_hidden_ = false;
};

}  // namespace zub::ui
