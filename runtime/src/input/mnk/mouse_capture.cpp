// When the mouse turns the view, and when it is the user's pointer again.

#include <utility>

#include "mnk/mnk_input_driver.h"
#include "zub/input/mnk/flags.h"
#include "zub/input/mnk/title_bridge.h"

namespace zub::input::mnk {

void MnkInputDriver::EngageMouseLook() {
  if (overlay_is_open_) return;
  mouse_look_engaged_ = true;
  auto_capture_suppressed_ = false;
  menu_.ResetMenuNavigation();
}

void MnkInputDriver::LeaveMouseLook() {
  mouse_look_engaged_ = false;
  menu_.ResetMenuNavigation();
  ClearLookMotion();
  if (std::exchange(captured_, false)) cursor_->Capture(false);
}

void MnkInputDriver::ClearLookMotion() {
  look_motion_ = {};
  ClearNativeMouseLookDelta();
}

// Another window or an overlay takes the keyboard and the pointer.
void MnkInputDriver::Interrupt() {
  resumes_mouse_look_ |= mouse_look_engaged_ || captured_;
  auto_capture_suppressed_ = false;
  LeaveMouseLook();
  ReleaseKeys();
  keystrokes_.clear();
}

void MnkInputDriver::Resume() {
  menu_.ResetMenuNavigation();
  if (!has_focus_ || overlay_is_open_) return;
  if (std::exchange(resumes_mouse_look_, false) && FLAGS(mnk_mode)) {
    EngageMouseLook();
    UpdateMouseCapture(IsInputActive());
  }
}

// Only changes count: between them the user may take the mouse or leave it as he likes.
void MnkInputDriver::UpdateKeyCatcherCapture() {
  uint32_t mask, counter;
  if (!window_ || overlay_is_open_ || !GetKeyCatchers(&mask, &counter)) return;
  if (std::exchange(last_key_catcher_counter_, counter) == counter) return;
  if (mask) {
    auto_capture_suppressed_ = false;
    if (mouse_look_engaged_ && FLAGS(mnk_auto_release_on_key_catcher)) LeaveMouseLook();
  } else if (!mouse_look_engaged_ && !auto_capture_suppressed_ &&
             FLAGS(mnk_auto_capture_gameplay)) {
    EngageMouseLook();
  }
}

void MnkInputDriver::UpdateMouseCapture(bool input_active) {
  if (!window_) return;
  const bool capture = mouse_look_engaged_ && FLAGS(mnk_mode) && has_focus_ && input_active;
  const bool changes = std::exchange(captured_, capture) != capture;
  if (changes) {
    cursor_->Capture(capture);
    ClearLookMotion();
  }
  // Without the mouse's own counts the cursor's way is the motion, and needs room to all sides.
  // With them it must not stray onto the debug overlay, which would take the input.
  if (capture && (changes || !FLAGS(mnk_raw_mouse) || !cursor_->IsNearCenter())) cursor_->Center();
}

}  // namespace zub::input::mnk
