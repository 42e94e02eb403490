// The window's cursor, for callers that hold a lock or are not the UI thread: they leave their
// wishes here, and that thread carries out the latest after the event that it is at. No call of
// this waits for the window.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "platform/types.h"

namespace zub::ui {
class Window;
}

namespace zub::input::mnk {

// Positions are pixels of the client area.
class HostCursor : public std::enable_shared_from_this<HostCursor> {
 public:
  // The UI thread.
  void Attach(ui::Window* window);
  void Detach();
  void NoteClientSize(SIZE size);
  // Answers how far the cursor has moved since the last position.
  POINT NotePosition(POINT position);
  void NoteLeaving();

  // Any thread.
  SIZE client_size() const;
  // The part of the client area that shows the game's picture.
  RECT picture() const;
  // None while the cursor is outside the client area.
  std::optional<POINT> position() const;
  // A captured cursor is hidden and cannot leave the window. It starts in the middle of the window,
  // and is there again when it is released. While another program holds the pointer, as a window
  // manager does that moves a window, the capture fails, and has to be asked for again.
  void Capture(bool captured);
  bool is_captured() const;
  // Moves by these two do not count as motion of the mouse.
  void MoveTo(POINT position);
  void Center();

 private:
  void SendWishes(std::unique_lock<std::mutex> lock);
  void ApplyWishes();
  bool TryToCapture(ui::Window& window, bool capture);

  mutable std::mutex mutex_;
  ui::Window* window_ = nullptr;
  SIZE client_size_{};
  POINT position_{};
  bool inside_ = false;

  bool wants_capture_ = false;
  std::optional<POINT> wanted_position_;
  bool wishes_are_sent_ = false;
  bool captured_ = false;
};

}  // namespace zub::input::mnk
