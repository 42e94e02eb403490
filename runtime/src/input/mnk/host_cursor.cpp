/*
 * Keeps what is known and what is wanted of the window's cursor behind one mutex. Capture and
 * MoveTo note a wish and have SendWishes post a single ApplyWishes to the UI thread, which takes
 * the newest wishes, lets go of the mutex and only then moves or captures the cursor. The window
 * reports back through the Note methods. A shared pointer has to own the object, since the posted
 * call holds one.
 */
#include "mnk/host_cursor.h"

#include <utility>

#include "zub/ui/app_context.h"
#include "zub/ui/window.h"

namespace zub::input::mnk {

void HostCursor::Attach(ui::Window* window) {
  const std::lock_guard lock(mutex_);
  window_ = window;
}

void HostCursor::Detach() {
  // The release has to be carried out while the window is still known, so it is applied here
  // directly. A call posted earlier finds no window later and does nothing.
  Capture(false);
  ApplyWishes();
  const std::lock_guard lock(mutex_);
  window_ = nullptr;
  client_size_ = {};
  inside_ = false;
}

void HostCursor::NoteClientSize(SIZE size) {
  const std::lock_guard lock(mutex_);
  client_size_ = size;
}

POINT HostCursor::NotePosition(POINT position) {
  const std::lock_guard lock(mutex_);
  inside_ = true;
  // ApplyWishes notes its own moves here too, so the window's report of the same place yields no
  // motion.
  const POINT last = std::exchange(position_, position);
  return {position.x - last.x, position.y - last.y};
}

void HostCursor::NoteLeaving() {
  const std::lock_guard lock(mutex_);
  inside_ = false;
}

SIZE HostCursor::client_size() const {
  const std::lock_guard lock(mutex_);
  return client_size_;
}

RECT HostCursor::picture() const {
  const std::lock_guard lock(mutex_);
  const RECT client_area = {0, 0, client_size_.cx, client_size_.cy};
  return window_ ? window_->picture().value_or(client_area) : client_area;
}

std::optional<POINT> HostCursor::position() const {
  const std::lock_guard lock(mutex_);
  // While a button is held, the window hears of positions outside it.
  const bool within = position_.x >= 0 && position_.x < client_size_.cx && position_.y >= 0 &&
                      position_.y < client_size_.cy;
  return inside_ && within ? std::optional(position_) : std::nullopt;
}

void HostCursor::Capture(bool captured) {
  std::unique_lock lock(mutex_);
  const bool is_new = std::exchange(wants_capture_, captured) != captured;
  // A capture that failed leaves captured_ behind the wish, so asking again with the same value
  // sends it once more.
  if (is_new || captured_ != captured) SendWishes(std::move(lock));
}

bool HostCursor::is_captured() const {
  const std::lock_guard lock(mutex_);
  return captured_;
}

void HostCursor::MoveTo(POINT position) {
  std::unique_lock lock(mutex_);
  if (inside_ && position.x == position_.x && position.y == position_.y) return;
  wanted_position_ = position;
  SendWishes(std::move(lock));
}

void HostCursor::Center() {
  const SIZE size = client_size();
  MoveTo({size.cx / 2, size.cy / 2});
}

void HostCursor::SendWishes(std::unique_lock<std::mutex> lock) {
  // Without a window the flag stays unset, as nothing is posted. While a call is pending, new
  // wishes just replace the old ones.
  if (!window_ || std::exchange(wishes_are_sent_, true)) return;
  ui::WindowedAppContext* const app_context = window_->app_context();
  // ApplyWishes takes the same mutex, so it is released before posting.
  lock.unlock();
  app_context->PostToUIThread([self = shared_from_this()] { self->ApplyWishes(); });
}

void HostCursor::ApplyWishes() {
  std::unique_lock lock(mutex_);
  // Cleared under the same lock that takes the wishes, so one that arrives later posts a new call.
  wishes_are_sent_ = false;
  ui::Window* const window = window_;
  const bool capture = wants_capture_;
  const bool changes = capture != captured_;
  const std::optional<POINT> position = std::exchange(wanted_position_, std::nullopt);
  const POINT center = {client_size_.cx / 2, client_size_.cy / 2};
  lock.unlock();
  if (!window) return;

  const auto move_to = [&](POINT place) {
    window->MoveCursor(place);
    NotePosition(place);
  };
  // A released cursor goes to the middle before it is shown again, unless another window has the
  // focus, and so the cursor.
  if (changes && !capture && window->has_focus()) move_to(center);
  // After a successful capture the middle wins over a wanted position. After a failed one the
  // position is still carried out.
  if (changes && TryToCapture(*window, capture) && capture) return move_to(center);
  if (position) move_to(*position);
}

bool HostCursor::TryToCapture(ui::Window& window, bool capture) {
  // The step that can fail comes first. If it does, the cursor stays visible and captured_ keeps
  // its value.
  if (!window.ConfineCursor(capture)) return false;
  window.ChangeCursorVisibility(capture ? ui::CursorVisibility::kHidden
                                        : ui::CursorVisibility::kVisible);
  capture ? window.RequestMouseCapture() : window.EndMouseCapture();
  const std::lock_guard lock(mutex_);
  captured_ = capture;
  return true;
}

}  // namespace zub::input::mnk
