// A window of the desktop. SDL measures it in coordinates, its owner in pixels.
#pragma once

#include <SDL3/SDL.h>

#include <atomic>
#include <cmath>
#include <optional>
#include <string>

#include "platform/window.h"
#include "vulkan_surface.h"
#include "x_canvas.h"

namespace platform {

// Rounds to the nearest whole DPI. A scale of 0, SDL's answer when it fails, counts as the base
// DPI.
inline uint32_t DpiOfScale(float scale) {
  return scale > 0 ? static_cast<uint32_t>(std::lround(scale * kBaseDpi)) : kBaseDpi;
}

class SdlDesktop;

// Owns the SDL window and destroys it. The desktop is only pointed to, and has to outlive this
// object, whose destructor calls it.
class SdlWindow final : public Window {
 public:
  SdlWindow(SdlDesktop* desktop, SDL_Window* window, WindowEventHandler* handler);
  ~SdlWindow() override;

  // On X11 the connection is kept here for as long as the window object lives. Another call
  // replaces it and closes the former one, so a surface made earlier must be gone by then.
  uint64_t CreateVulkanSurface(void* instance) override {
    return platform::CreateVulkanSurface(window_, instance, &driver_connection_);
  }
  std::unique_ptr<WindowCanvas> OpenCanvas() override { return OpenXCanvas(window_); }

  void Show() override;
  void SetTitle(const std::string& title) override { SDL_SetWindowTitle(window_, title.c_str()); }
  bool SetIcon(const void* data, size_t size) override;
  bool SetFullscreen(bool fullscreen) override;
  bool GetClientSize(SIZE* size) override;
  SIZE NormalClientSize() override { return normal_size_; }
  void SetClientSize(SIZE size) override;
  RECT FrameRectangle() override;
  void MoveFrame(POINT left_top) override;
  uint32_t Dpi() override { return DpiOfScale(SDL_GetWindowDisplayScale(window_)); }
  bool HasFocus() override { return SDL_GetWindowFlags(window_) & SDL_WINDOW_INPUT_FOCUS; }
  void TakeFocus() override { SDL_RaiseWindow(window_); }
  void CaptureMouse(bool capture) override { SDL_CaptureMouse(capture); }
  void ShowCursor(bool show) override { show ? SDL_ShowCursor() : SDL_HideCursor(); }
  bool ConfineCursor(bool confine) override;
  void MoveCursor(POINT position) override {
    SDL_WarpMouseInWindow(window_, ToCoordinate(position.x), ToCoordinate(position.y));
  }
  void AcceptText(bool accept) override;
  void RequestPaint() override;
  void PaintBlack() override;
  // Holds a time on SDL's millisecond clock, not a countdown: 50 at tick 1000 is due at 1050.
  // Starting again replaces it, and reading timer_due() does not clear it.
  void StartTimer(uint32_t milliseconds) override { timer_due_ = SDL_GetTicks() + milliseconds; }
  void StopTimer() override { timer_due_.reset(); }

  SDL_WindowID id() const { return id_; }
  WindowEventHandler* handler() const { return handler_; }
  std::optional<uint64_t> timer_due() const { return timer_due_; }
  // Reads and clears in one step, so a request that comes during the painting raises the flag
  // again and is not lost.
  bool TakePaintRequest() { return paint_requested_.exchange(false); }
  void NoteSize();
  int32_t ToPixels(float coordinate) const {
    return static_cast<int32_t>(std::lround(coordinate * SDL_GetWindowPixelDensity(window_)));
  }

 private:
  // The inverse of ToPixels, up to rounding: at a density of 2, 301 pixels are 150.5 and become
  // 151, which is 302 pixels on the way back.
  int ToCoordinate(LONG pixels) const {
    return static_cast<int>(std::lround(pixels / SDL_GetWindowPixelDensity(window_)));
  }

  SdlDesktop* desktop_;
  SDL_Window* window_;
  const SDL_WindowID id_;
  WindowEventHandler* handler_;
  std::shared_ptr<void> driver_connection_;
  // Written by NoteSize only, in pixels.
  SIZE normal_size_{};
  std::optional<uint64_t> timer_due_;
  std::atomic<bool> paint_requested_{false};
};

}  // namespace platform
