/*
 * Carries out what a window's owner asks by calling SDL, and keeps the little that SDL does not
 * remember. Changes of size, place or mode are followed by SDL_SyncWindow, since a window system
 * may apply them late. NoteSize runs after that wait, so that it records what the window got, not
 * what was asked for. Paint requests go only as far as a flag and a wake-up of the desktop.
 */
#include "sdl_window.h"

#include "desktop.h"
#include "icon.h"
#include "x_window.h"

namespace platform {

SdlWindow::SdlWindow(SdlDesktop* desktop, SDL_Window* window, WindowEventHandler* handler)
    : desktop_(desktop), window_(window), id_(SDL_GetWindowID(window)), handler_(handler) {
  MakeNewPartsBlack(window_);
  NoteSize();
}

// The desktop forgets the window first, while the SDL handle is still valid. The driver's
// connection closes after this body, when the members go.
SdlWindow::~SdlWindow() {
  desktop_->Forget(this);
  SDL_DestroyWindow(window_);
}

void SdlWindow::Show() {
  SDL_ShowWindow(window_);
  SDL_SyncWindow(window_);
  NoteSize();
}

bool SdlWindow::SetIcon(const void* data, size_t size) {
  if (!data) return SDL_SetWindowIcon(window_, nullptr);
  SDL_Surface* icon = LoadIcon(static_cast<const uint8_t*>(data), size);
  if (!icon) return false;
  const bool set = SDL_SetWindowIcon(window_, icon);
  SDL_DestroySurface(icon);
  return set;
}

bool SdlWindow::SetFullscreen(bool fullscreen) {
  if (!SDL_SetWindowFullscreen(window_, fullscreen)) return false;
  SDL_SyncWindow(window_);
  return true;
}

// A minimized or hidden window succeeds with 0 by 0. False means that SDL could not tell, and
// leaves *size as it was.
bool SdlWindow::GetClientSize(SIZE* size) {
  int width = 0, height = 0;
  const bool is_in_sight =
      !(SDL_GetWindowFlags(window_) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN));
  if (is_in_sight && !SDL_GetWindowSizeInPixels(window_, &width, &height)) return false;
  *size = {width, height};
  return true;
}

void SdlWindow::SetClientSize(SIZE size) {
  SDL_SetWindowSize(window_, ToCoordinate(size.cx), ToCoordinate(size.cy));
  SDL_SyncWindow(window_);
  NoteSize();
}

void SdlWindow::NoteSize() {
  constexpr SDL_WindowFlags kNotNormal =
      SDL_WINDOW_FULLSCREEN | SDL_WINDOW_MAXIMIZED | SDL_WINDOW_MINIMIZED;
  // Keeps the last normal size: a window of 800 by 600 that goes fullscreen still has 800 by 600
  // here.
  if (SDL_GetWindowFlags(window_) & kNotNormal) return;
  SDL_GetWindowSizeInPixels(window_, &normal_size_.cx, &normal_size_.cy);
}

RECT SdlWindow::FrameRectangle() {
  int x = 0, y = 0, width = 0, height = 0, top = 0, left = 0, bottom = 0, right = 0;
  SDL_GetWindowPosition(window_, &x, &y);
  SDL_GetWindowSize(window_, &width, &height);
  SDL_GetWindowBordersSize(window_, &top, &left, &bottom, &right);
  // With x = 100, a left border of 4, a width of 800 and a right border of 4, the frame spans 96
  // to 904.
  return {x - left, y - top, x + width + right, y + height + bottom};
}

void SdlWindow::MoveFrame(POINT left_top) {
  int top = 0, left = 0;
  SDL_GetWindowBordersSize(window_, &top, &left, nullptr, nullptr);
  // SDL places the inside of the window, so a frame at 96 with a border of 4 needs 100.
  SDL_SetWindowPosition(window_, left_top.x + left, left_top.y + top);
  SDL_SyncWindow(window_);
}

bool SdlWindow::ConfineCursor(bool confine) {
  if (confine && !IsPointerFree(window_)) return false;
  SDL_SetWindowMouseGrab(window_, confine);
  // Motion that is taken from the cursor's would end at the window's edge.
  if (!desktop_->raw_motion_is_watched()) SDL_SetWindowRelativeMouseMode(window_, confine);
  return true;
}

void SdlWindow::AcceptText(bool accept) {
  if (accept == SDL_TextInputActive(window_)) return;
  accept ? SDL_StartTextInput(window_) : SDL_StopTextInput(window_);
}

void SdlWindow::RequestPaint() {
  // Only the request that raises the flag wakes the desktop. Five before TakePaintRequest cost one
  // wake-up.
  if (!paint_requested_.exchange(true)) desktop_->WakeForPaint();
}

void SdlWindow::PaintBlack() {
  SDL_Surface* surface = SDL_GetWindowSurface(window_);
  if (!surface) return;
  SDL_FillSurfaceRect(surface, nullptr, 0);
  SDL_UpdateWindowSurface(window_);
  SDL_DestroyWindowSurface(window_);
}

}  // namespace platform
