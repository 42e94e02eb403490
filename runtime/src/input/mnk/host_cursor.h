// The window's cursor, for threads that must not call the window: they leave their wishes here, and
// the UI thread carries out the latest.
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
  // Answers how far it has moved.
  POINT NotePosition(POINT position);
  void NoteLeaving();

  // Any thread.
  SIZE client_size() const;
  // None while it is outside the client area.
  std::optional<POINT> position() const;
  bool IsNearCenter() const;
  // A captured cursor is hidden and cannot leave the window.
  void Capture(bool captured);
  // These do not count as motion.
  void MoveTo(POINT position);
  void Center();

 private:
  void SendWishes(std::unique_lock<std::mutex> lock);
  void ApplyWishes();

  mutable std::mutex mutex_;
  ui::Window* window_ = nullptr;
  SIZE client_size_{};
  POINT position_{};
  bool inside_ = false;

  bool wants_capture_ = false;
  std::optional<POINT> wanted_position_;
  bool wishes_are_sent_ = false;

  bool captured_ = false;  // the UI thread's
};

}  // namespace zub::input::mnk
