// The host's desktop: its windows, what happens to them, and the loop that delivers it.
//
// All of it belongs to the process's main thread, except Desktop::Wake and Window::RequestPaint.
// Events are delivered by Desktop::WaitEvent alone, never from inside another call, and a handler
// may destroy its window. Sizes and positions are physical pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/presentation_surface.h"
#include "platform/types.h"

namespace platform {

// The density at which physical pixels are as large as logical ones.
inline constexpr uint32_t kBaseDpi = 96;

struct WindowEvent {
  enum class Kind : uint8_t {
    kCloseRequested,
    kMoved,
    kResized,
    kDisplaysChanged,
    kDpiChanged,
    kFocusGained,
    kFocusLost,
    kPaint,  // once for any number of requests
    kTimer,
    kKeyDown,
    kKeyUp,
    kCharacter,  // while the window accepts text
    kMouseMoved,
    kMouseDown,
    kMouseUp,
    kMouseWheel,
    kMouseLeft,
    kRawMouseMoved,  // the device's own motion: not accelerated, not stopped by the screen's edge
    kFileDropped,    // the first of those dropped at once
  };

  Kind kind;
  uint16_t key = 0;        // a virtual key, or the UTF-16 unit of a character
  char16_t character = 0;  // what a key that goes down gives in the user's layout, if anything
  bool was_down = false;
  bool shift = false;
  bool control = false;
  bool alt = false;
  bool super = false;
  uint8_t button = 0;  // 1 left, 2 right, 3 middle, 4 and 5 the extra ones
  int32_t x = 0;       // the pointer in the client area, or the raw motion
  int32_t y = 0;
  int32_t wheel = 0;  // 120 for a notch away from the user
  std::string path;
};

class WindowEventHandler {
 public:
  virtual void HandleWindowEvent(const WindowEvent& event) = 0;

 protected:
  ~WindowEventHandler() = default;
};

class Window : public PresentationSurface {
 public:
  virtual void Show() = 0;
  virtual void SetTitle(const std::string& title) = 0;
  // An icon resource's image, PNG or DIB. Null goes back to the host's own icon.
  virtual bool SetIcon(const void* data, size_t size) = 0;

  // Covers the window's display, or goes back to where the window was.
  virtual bool SetFullscreen(bool fullscreen) = 0;
  virtual bool GetClientSize(SIZE* size) = 0;  // 0 by 0 while it is hidden or minimised
  // The client area that it has when it neither covers a display nor is maximised.
  virtual SIZE NormalClientSize() = 0;
  virtual void SetClientSize(SIZE size) = 0;
  virtual RECT FrameRectangle() = 0;
  virtual void MoveFrame(POINT left_top) = 0;
  virtual uint32_t Dpi() = 0;

  virtual bool HasFocus() = 0;
  virtual void TakeFocus() = 0;
  virtual void CaptureMouse(bool capture) = 0;
  virtual void ShowCursor(bool show) = 0;
  // Keeps the cursor in the client area, wherever that goes, while the window has the focus. False,
  // at once, while another program holds the pointer.
  virtual bool ConfineCursor(bool confine) = 0;
  virtual void MoveCursor(POINT client_position) = 0;

  // At first it accepts none, and no input method listens to its keys.
  virtual void AcceptText(bool accept) = 0;

  virtual void RequestPaint() = 0;  // any thread
  virtual void PaintBlack() = 0;

  // One kTimer event; starting again moves it.
  virtual void StartTimer(uint32_t milliseconds) = 0;
  virtual void StopTimer() = 0;
};

class Desktop {
 public:
  enum class Outcome { kDelivered, kWoken, kQuit, kFailed };

  virtual ~Desktop() = default;

  // The host's own. Null when it has no display; `error` then says why. While it is open, Ctrl+C
  // and the host's other requests to end count as closing every window.
  static std::unique_ptr<Desktop> Open(std::string* error);

  virtual uint32_t Dpi() = 0;
  virtual std::vector<RECT> WorkAreas() = 0;  // of the displays, in the host's order
  virtual bool GetCursorPosition(POINT* position) = 0;

  // Hidden at first. Null on failure.
  virtual std::unique_ptr<Window> MakeWindow(const std::string& title, SIZE client_size,
                                             WindowEventHandler* handler) = 0;

  virtual Outcome WaitEvent() = 0;
  virtual void Wake() = 0;  // any thread; ends a WaitEvent once, now or later
  virtual void Quit() = 0;
};

// UTF-8, and empty when the clipboard holds no text.
std::string GetClipboardText();
void SetClipboardText(const std::string& text);

// A font file with the Japanese characters. Empty when the host has none.
std::string FindJapaneseFont();

enum class MessageBoxKind { kInformation, kWarning, kError };

// Returns when the user has closed it, at once without a display.
void ShowMessageBox(MessageBoxKind kind, const std::string& caption, const std::string& text);

}  // namespace platform
