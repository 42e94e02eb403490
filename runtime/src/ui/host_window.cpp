// The window's wishes are in logical pixels, as large as physical ones at the base DPI; the host's
// window and all events are in physical ones.

#include "host_window.h"

#include <algorithm>

#include "zub/core/host_files.h"

namespace zub::ui {
namespace {

using platform::WindowEvent;

constexpr uint32_t kCursorHideDelayMs = 3333;

// Rounds up, in 64 bits so that the product can't overflow, and takes a negative size as zero.
// From 96 to 144 DPI, 1001 becomes 1502, as the exact 1501.5 is rounded up. `from_dpi` must not be
// zero.
LONG ScaleUp(LONG size, uint32_t from_dpi, uint32_t to_dpi) {
  return static_cast<LONG>((int64_t{std::max(size, 0)} * to_dpi + from_dpi - 1) / from_dpi);
}

SIZE ScaleUp(SIZE size, uint32_t from_dpi, uint32_t to_dpi) {
  return {ScaleUp(size.cx, from_dpi, to_dpi), ScaleUp(size.cy, from_dpi, to_dpi)};
}

// Borrows the window, so it must not be used after the window is gone. When the size can't be had,
// GetSize leaves its outputs untouched.
class HostWindowSurface final : public WindowHandleSurface {
 public:
  explicit HostWindowSurface(platform::Window* window) : window_(window) {}

  HWND window_handle() const override { return window_; }
  bool GetSize(uint32_t* width, uint32_t* height) override {
    SIZE size;
    if (!window_->GetClientSize(&size)) return false;
    *width = size.cx;
    *height = size.cy;
    return true;
  }

 private:
  platform::Window* const window_;
};

}  // namespace

HostWindow::HostWindow(HostAppContext* app_context, std::string_view title, uint32_t width,
                       uint32_t height)
    : Window(app_context, title, width, height),
      desktop_(app_context->desktop()),
      dpi_(desktop_.Dpi()) {}

// Called from the body, while `window_` and the other members still exist and virtual calls still
// reach this class.
HostWindow::~HostWindow() { BeginDestruction(); }

SIZE HostWindow::PhysicalDesiredSize() const {
  const SIZE desired{static_cast<LONG>(desired_width()), static_cast<LONG>(desired_height())};
  return ScaleUp(desired, BaseDpi(), dpi_);
}

bool HostWindow::OpenImpl() {
  dpi_ = desktop_.Dpi();
  window_ = desktop_.MakeWindow(title(), PhysicalDesiredSize(), this);
  if (!window_) return false;
  // The window may have come up on a display of another density.
  if (const uint32_t dpi = window_->Dpi(); dpi != dpi_) {
    // Set first, because PhysicalDesiredSize scales by it: a desired width of 1280 becomes 2560 at
    // twice the base DPI.
    dpi_ = dpi;
    window_->SetClientSize(PhysicalDesiredSize());
  }
  // An icon that was chosen before there was a window has been kept by ApplyIcon.
  if (!icon_.empty()) window_->SetIcon(icon_.data(), icon_.size());
  CentreOnChosenMonitor();
  FitIntoWorkArea();
  window_->Show();
  // Placed again, since it now has a frame, and a window manager may have put it elsewhere.
  CentreOnChosenMonitor();
  FitIntoWorkArea();
  // Full screen comes after the window is shown: a window manager fills the monitor on which that
  // is.
  if (fullscreen()) EnterFullscreen();
  window_->PaintBlack();  // the loop that paints comes only after the title is loaded
  // Fitting may have shrunk the window, so the desired size is taken anew from the one it really
  // has.
  StoreNormalSize();

  SIZE size;
  if (window_->GetClientSize(&size)) OnActualSizeUpdate(size.cx, size.cy);
  OnFocusUpdate(window_->HasFocus());

  if (mouse_capture_count()) ApplyMouseCapture();
  // A new window has no timer running, and with kVisible as the old state none is stopped.
  ApplyCursorVisibility(CursorVisibility::kVisible);
  return true;
}

void HostWindow::CentreOnChosenMonitor() {
  const std::vector<RECT> areas = desktop_.WorkAreas();
  // The flag counts monitors from 1. Zero, or a number beyond the last monitor, leaves the window
  // where it is.
  const auto number = static_cast<size_t>(FLAGS(monitor));
  if (!number || number > areas.size()) return;
  const RECT& area = areas[number - 1];
  const RECT frame = window_->FrameRectangle();
  window_->MoveFrame({area.left + (area.right - area.left - (frame.right - frame.left)) / 2,
                      area.top + (area.bottom - area.top - (frame.bottom - frame.top)) / 2});
}

// A window that is larger than the display has its title bar and its edges out of reach. It shrinks
// around its centre and keeps its proportions.
void HostWindow::FitIntoWorkArea() {
  const RECT frame = window_->FrameRectangle();
  const POINT centre{(frame.left + frame.right) / 2, (frame.top + frame.bottom) / 2};
  const std::vector<RECT> areas = desktop_.WorkAreas();
  // The window belongs to the work area that holds its centre. The right and bottom edges are
  // exclusive, so a centre on the line between two adjoining areas is in just one of them. If it
  // is in none, the window stays as it is.
  const auto found = std::ranges::find_if(areas, [&](const RECT& area) {
    return centre.x >= area.left && centre.x < area.right && centre.y >= area.top &&
           centre.y < area.bottom;
  });
  if (found == areas.end()) return;

  const SIZE client = window_->NormalClientSize();
  // What the frame adds around the client area. It keeps its size when the client area shrinks, so
  // it is taken off the room before the scale is computed.
  const SIZE border{frame.right - frame.left - client.cx, frame.bottom - frame.top - client.cy};
  const SIZE room{found->right - found->left - border.cx, found->bottom - found->top - border.cy};
  if (client.cx <= room.cx && client.cy <= room.cy) return;
  // The tighter direction decides: a client area of 1600x1200 in a room of 1200x1050 gives 0.75
  // and 0.875, so it becomes 1200x900.
  const double scale = std::min(double(room.cx) / client.cx, double(room.cy) / client.cy);
  const SIZE fitting{LONG(client.cx * scale), LONG(client.cy * scale)};
  window_->SetClientSize(fitting);
  // The frame is centred on the old centre, then pushed inside the area where it would stick out.
  // It must have its fitting size by now, or the upper bound of the clamp could lie below the
  // lower one.
  window_->MoveFrame({std::clamp(centre.x - (fitting.cx + border.cx) / 2, found->left,
                                 found->right - fitting.cx - border.cx),
                      std::clamp(centre.y - (fitting.cy + border.cy) / 2, found->top,
                                 found->bottom - fitting.cy - border.cy)});
}

bool HostWindow::EnterFullscreen() {
  // Saved before the switch, for ApplyFullscreen to restore the size if the window comes back at
  // another density.
  pre_fullscreen_dpi_ = dpi_;
  pre_fullscreen_size_ = window_->NormalClientSize();
  if (window_->SetFullscreen(true)) return true;
  DropFullscreenWish();
  return false;
}

void HostWindow::ApplyFullscreen() {
  if (fullscreen()) {
    // The switch was refused, so there is no new size to announce.
    if (!EnterFullscreen()) return;
  } else {
    window_->SetFullscreen(false);
    dpi_ = window_->Dpi();
    // The saved size is in pixels of the old density: 1280x720 saved at 96 DPI becomes 1920x1080
    // at 144.
    if (dpi_ != pre_fullscreen_dpi_) {
      window_->SetClientSize(ScaleUp(pre_fullscreen_size_, pre_fullscreen_dpi_, dpi_));
    }
  }
  // The listeners learn of the new size only when the switch is complete.
  const WindowDestructionReceiver receiver(this);
  ProcessSizeChange();
  // A listener may have destroyed this object during the size change, after which no member may be
  // touched.
  if (!receiver.IsWindowDestroyed() && HasPresenterSurface()) ApplyPaintRequest();
}

void HostWindow::StoreNormalSize() {
  const SIZE size = ScaleUp(window_->NormalClientSize(), dpi_, BaseDpi());
  StoreDesiredSize(size.cx, size.cy);
}

void HostWindow::ProcessSizeChange() {
  const WindowDestructionReceiver receiver(this);
  MonitorUpdateEvent event(this, false);
  OnMonitorChanged(event);
  // Two different outcomes of the listener's call: the object is gone, or it lives on but its
  // window has been closed.
  if (receiver.IsWindowDestroyed() || !window_) return;
  // The size in full screen is the monitor's, and storing it would overwrite the size to return
  // to.
  if (!fullscreen()) StoreNormalSize();
  SIZE size;
  if (window_->GetClientSize(&size)) OnActualSizeUpdate(size.cx, size.cy);
}

void HostWindow::ApplyCloseRequest() {
  // A listener that is told of the closing may ask for it again.
  if (!window_ || phase() == Phase::kClosing) return;
  // From here the order matters: OnBeforeClose still finds the host's window, which is then
  // destroyed, and FinishClose runs when `window_` is already null.
  window_->StopTimer();
  const WindowDestructionReceiver receiver(this);
  OnBeforeClose();
  if (receiver.IsWindowDestroyed()) return;
  window_.reset();
  FinishClose();
}

bool HostWindow::ApplyIcon(const void* data, size_t size, bool can_apply_now) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  // An icon that the window refuses doesn't replace the stored one. Without a window the bytes are
  // just copied, for OpenImpl to use.
  if (can_apply_now && !window_->SetIcon(data, size)) return false;
  icon_.assign(bytes, bytes + size);
  return true;
}

std::unique_ptr<Surface> HostWindow::MakeSurface(uint32_t surface_kinds) {
  // A window handle is the one kind of surface on offer here; a request without it gets null.
  if (!(surface_kinds & Surface::kWindowHandleBit)) return nullptr;
  return std::make_unique<HostWindowSurface>(window_.get());
}

// The cursor hides after a pause in its movement. `cursor_auto_hidden_` says that it has.

void HostWindow::WatchCursor() {
  POINT position;
  if (!desktop_.GetCursorPosition(&position)) return;
  // A mouse event that leaves the cursor in place must not bring it back into view.
  if (position.x == last_cursor_position_.x && position.y == last_cursor_position_.y) return;
  last_cursor_position_ = position;
  HideCursorLater();
}

// Shows the cursor and starts the countdown; the timer's event sets the flag again.
void HostWindow::HideCursorLater() {
  cursor_auto_hidden_ = false;
  window_->StartTimer(kCursorHideDelayMs);
  UpdateCursor();
}

void HostWindow::UpdateCursor() {
  const bool hidden = cursor_visibility() == CursorVisibility::kHidden ||
                      (cursor_visibility() == CursorVisibility::kAutoHide && cursor_auto_hidden_);
  // A cursor that should be hidden is still shown while the window lacks the focus, so each change
  // of focus has to call this too.
  window_->ShowCursor(!hidden || !has_focus());
}

// With kAutoHide the cursor starts out hidden, without waiting for the timer. Its position is
// noted so that it takes a real movement to show it.
void HostWindow::ApplyCursorVisibility(CursorVisibility old_visibility) {
  cursor_auto_hidden_ = cursor_visibility() == CursorVisibility::kAutoHide;
  if (cursor_auto_hidden_) {
    desktop_.GetCursorPosition(&last_cursor_position_);
  } else if (old_visibility == CursorVisibility::kAutoHide) {
    // A countdown may still be running, and its event would set `cursor_auto_hidden_` in a mode
    // that doesn't use it.
    window_->StopTimer();
  }
  UpdateCursor();
}

// A listener may close or destroy the window from within its call. Most cases therefore return
// straight from that call, and those that go on check first.
void HostWindow::HandleWindowEvent(const WindowEvent& event) {
  using Kind = WindowEvent::Kind;
  switch (event.kind) {
    case Kind::kCloseRequested:
      return ApplyCloseRequest();
    case Kind::kMoved:
    case Kind::kDisplaysChanged: {
      MonitorUpdateEvent update(this, event.kind == Kind::kDisplaysChanged);
      return OnMonitorChanged(update);
    }
    case Kind::kResized:
      return ProcessSizeChange();
    case Kind::kDpiChanged:
      return HandleDpiChange();
    case Kind::kFocusGained:
    case Kind::kFocusLost: {
      const WindowDestructionReceiver receiver(this);
      OnFocusUpdate(event.kind == Kind::kFocusGained);
      if (!receiver.IsWindowDestroyed() && window_) UpdateCursor();
      return;
    }
    case Kind::kPaint:
      return HandlePaint();
    case Kind::kTimer:
      cursor_auto_hidden_ = true;
      return UpdateCursor();
    case Kind::kKeyDown:
    case Kind::kKeyUp:
    case Kind::kCharacter:
      return HandleKey(event);
    case Kind::kMouseMoved:
    case Kind::kMouseDown:
    case Kind::kMouseUp:
    case Kind::kMouseWheel:
      return HandleMouse(event);
    case Kind::kMouseLeft: {
      MouseEvent mouse(this);
      return OnMouseLeave(mouse);
    }
    case Kind::kRawMouseMoved: {
      RawMouseEvent raw(this);
      raw.dx = event.x;
      raw.dy = event.y;
      return OnRawMouseMove(raw);
    }
    case Kind::kFileDropped: {
      FileDropEvent drop(this, filesystem::PathFromUtf8(event.path));
      return OnFileDrop(drop);
    }
  }
}

void HostWindow::HandleDpiChange() {
  // Updated before the listeners are called, so that CurrentDpi already gives them the new value.
  dpi_ = window_->Dpi();
  const WindowDestructionReceiver receiver(this);
  UISetupEvent event(this);
  OnDpiChanged(event);
  // The window gets as many pixels as it needs to look as large as before.
  if (!receiver.IsWindowDestroyed() && window_ && !fullscreen()) {
    window_->SetClientSize(PhysicalDesiredSize());
  }
}

void HostWindow::HandlePaint() {
  // Until a presenter has its surface nobody else draws, so the window is filled with black.
  if (HasPresenterSurface()) return OnPaintRequest(false);
  window_->PaintBlack();
}

void HostWindow::HandleKey(const WindowEvent& event) {
  KeyEvent key(this);
  key.key_code = event.key;
  key.character = event.character;
  key.previously_down = event.was_down;
  key.shift = event.shift;
  key.control = event.control;
  key.alt = event.alt;
  key.super = event.super;
  switch (event.kind) {
    case WindowEvent::Kind::kKeyDown:
      return OnKeyDown(key);
    case WindowEvent::Kind::kKeyUp:
      return OnKeyUp(key);
    default:
      return OnKeyChar(key);
  }
}

void HostWindow::HandleMouse(const WindowEvent& event) {
  if (cursor_visibility() == CursorVisibility::kAutoHide) {
    // Movement has to prove itself by a changed position, while buttons and the wheel show the
    // cursor at once. This comes before the listeners' calls, since those may destroy the window.
    event.kind == WindowEvent::Kind::kMouseMoved ? WatchCursor() : HideCursorLater();
  }
  MouseEvent mouse(this);
  mouse.button = static_cast<MouseEvent::Button>(event.button);
  mouse.x = event.x;
  mouse.y = event.y;
  mouse.scroll_y = event.wheel;
  switch (event.kind) {
    case WindowEvent::Kind::kMouseDown:
      return OnMouseDown(mouse);
    case WindowEvent::Kind::kMouseUp:
      return OnMouseUp(mouse);
    case WindowEvent::Kind::kMouseWheel:
      return OnMouseWheel(mouse);
    default:
      return OnMouseMove(mouse);
  }
}

}  // namespace zub::ui
