// When the mouse turns the view, and when it is the user's pointer again.

#include <utility>

#include "mnk/mnk_input_driver.h"
#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"

namespace zub::input::mnk {

// Keys that take the mouse for looking, Shift above all, are also typed into the title's chat.
// There they leave it alone.
void MnkInputDriver::TakeMouseForLookingLocked() {
  uint32_t key_catchers = 0;
  GetKeyCatchers(&key_catchers, nullptr);
  if (key_catchers || overlay_is_open_) return;
  mouse_mode_ = MouseMode::kTurnsView;
  ApplyMouseModeLocked();
}

// Only a change of the key catchers changes the mode: in between, the user takes and leaves the
// mouse as he likes.
void MnkInputDriver::FollowKeyCatchersLocked() {
  uint32_t mask, counter;
  if (overlay_is_open_ || !GetKeyCatchers(&mask, &counter)) return;
  if (std::exchange(last_key_catcher_counter_, counter) == counter) return;
  const bool turns_view = mouse_mode_ == MouseMode::kTurnsView;
  if (mask) {
    if (!turns_view || FLAGS(mnk_auto_release_on_key_catcher)) mouse_mode_ = MouseMode::kPoints;
  } else if (mouse_mode_ == MouseMode::kPoints && FLAGS(mnk_auto_capture_gameplay)) {
    mouse_mode_ = MouseMode::kTurnsView;
  }
}

void MnkInputDriver::ApplyMouseModeLocked() {
  const bool turns_view =
      mouse_mode_ == MouseMode::kTurnsView && HasInputLocked() && !overlay_is_open_;
  if (std::exchange(turns_view_, turns_view) != turns_view) {
    menu_.ResetMenuNavigation();
    keys_.ReleaseMouseButtons();
    ClearLookMotionLocked();
    // The next menu finds the pointer in the middle of the window, where the user has not put it.
    if (turns_view) menu_.pointer().PutAside();
  }
  cursor_->Capture(turns_view);
  // Where the mouse's own counts are not used, the motion is the cursor's way, which needs room on
  // all sides.
  if (turns_view && cursor_->is_captured() && !FLAGS(mnk_raw_mouse)) cursor_->Center();
}

void MnkInputDriver::ClearLookMotionLocked() {
  look_motion_ = {};
  ClearNativeMouseLookDelta();
}

}  // namespace zub::input::mnk
