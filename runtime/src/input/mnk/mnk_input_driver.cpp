/*
 * Presents the host's keyboard and mouse to the title as one pad and a queue of keystrokes. Window
 * events update the keys, the menu navigation, the look motion and the queue under state_mutex_,
 * and GetState turns what has gathered into one pad state: looking while turns_view_ is set, menu
 * buttons otherwise. Functions whose names end in Locked expect that mutex to be held. The
 * bridge's own locks may be taken under it, never the other way round. Losing focus or opening an
 * overlay goes through InterruptLocked, and the return through ResumeLocked.
 */
#include "mnk/mnk_input_driver.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "guest_records.h"
#include "mnk/mouse_stick.h"
#include "platform/virtual_keys.h"
#include "zub/core/log.h"
#include "zub/input/mnk/flags.h"
#include "zub/title/input_bridge.h"
#include "zub/ui/window.h"

namespace zub::input::mnk {
namespace {

using Button = ui::MouseEvent::Button;

constexpr size_t kMaxKeystrokes = 256;
constexpr int kClearTilt = INT16_MAX / 3;  // of a stick: a worn one tilts less by itself

bool IsOurs(uint32_t user) { return user == static_cast<uint32_t>(FLAGS(mnk_user_index)); }
// The user index alone is enough for keystrokes; the emulated pad needs the mode as well.
bool IsOurPad(uint32_t user) { return IsOurs(user) && FLAGS(mnk_mode); }

// All other codes are the mouse's buttons, or no keys.
bool IsKeyboardKey(uint16_t code) { return code == 3 || (code >= 7 && code <= 254); }

// Other buttons give 0, which Press ignores.
uint16_t KeyOf(Button button) {
  switch (button) {
    case Button::kLeft:
      return VK_LBUTTON;
    case Button::kRight:
      return VK_RBUTTON;
    case Button::kMiddle:
      return VK_MBUTTON;
    default:
      return 0;
  }
}

}  // namespace

X_STATUS MnkInputDriver::Setup() {
  ZUB_INFO(Core, "MnK input driver initialized");
  return X_STATUS_SUCCESS;
}

// The guest's questions.

X_RESULT MnkInputDriver::GetCapabilities(uint32_t user, uint32_t flags,
                                         X_INPUT_CAPABILITIES* capabilities) {
  // True when the keyboard is asked for and the gamepad is not. With both flags or neither, the
  // question is about the pad.
  if ((flags & (X_INPUT_FLAG_GAMEPAD | X_INPUT_FLAG_KEYBOARD)) == X_INPUT_FLAG_KEYBOARD) {
    if (!IsOurs(user) || !FLAGS(keyboard_passthrough)) return X_ERROR_DEVICE_NOT_CONNECTED;
    *capabilities = {.type = X_INPUT_DEVTYPE_KEYBOARD};
    return X_ERROR_SUCCESS;
  }
  if (!IsOurPad(user)) return X_ERROR_DEVICE_NOT_CONNECTED;
  *capabilities = kEmulatedPadCapabilities;
  return X_ERROR_SUCCESS;
}

// Vibration is accepted and dropped.
X_RESULT MnkInputDriver::SetState(uint32_t user, const X_INPUT_VIBRATION*) {
  return IsOurPad(user) ? X_ERROR_SUCCESS : X_ERROR_DEVICE_NOT_CONNECTED;
}

X_RESULT MnkInputDriver::GetKeystroke(uint32_t user, uint32_t, X_INPUT_KEYSTROKE* keystroke) {
  // Either setting makes the device present, but the queue is filled only with passthrough on.
  // With mnk_mode alone the answer is therefore that it is empty.
  if (!IsOurs(user) || !(FLAGS(keyboard_passthrough) || FLAGS(mnk_mode))) {
    return X_ERROR_DEVICE_NOT_CONNECTED;
  }
  const std::lock_guard lock(state_mutex_);
  if (keystrokes_.empty()) return X_ERROR_EMPTY;
  *keystroke = keystrokes_.TakeFront();
  return X_ERROR_SUCCESS;
}

X_RESULT MnkInputDriver::GetState(uint32_t user, X_INPUT_STATE* state) {
  if (!IsOurs(user)) return X_ERROR_DEVICE_NOT_CONNECTED;
  const std::lock_guard lock(state_mutex_);
  const bool listens = HasInputLocked();
  // Comes before the mode is applied and turns_view_ is read, so that this poll works with the
  // current catchers.
  if (listens) FollowKeyCatchersLocked();
  ApplyMouseModeLocked();

  XINPUT_GAMEPAD pad{};
  if (listens) {
    pad = turns_view_ ? PollMouseLookLocked() : PollMenuLocked();
    pad.wButtons |= keys_.Buttons();
    // Start from Escape lasts a single poll, since Escape is never held as a control.
    if (std::exchange(start_is_due_, false)) pad.wButtons |= XINPUT_GAMEPAD_START;
    // Must follow both the poll and Buttons, or a key tapped since the last poll would be lost to
    // them.
    keys_.EndPoll();
  } else {
    // Runs in each poll without input, so nothing stays pressed when the mode is switched off or
    // input becomes inactive without an event.
    ReleaseKeysLocked();
    ClearMenuPointer();
  }
  *state = {++packet_number_, ToGuest(pad)};
  // The state is filled in even when no pad is reported, since the upkeep above has to run with
  // the mode off too.
  return FLAGS(mnk_mode) ? X_ERROR_SUCCESS : X_ERROR_DEVICE_NOT_CONNECTED;
}

bool MnkInputDriver::HasInputLocked() const {
  return FLAGS(mnk_mode) && has_focus_ && IsInputActive();
}

void MnkInputDriver::OnOtherPad(uint32_t user, const X_INPUT_GAMEPAD& pad) {
  // 32767 / 3 gives 10922, so a stick at 9000 does not count as used and the mouse keeps the menu.
  // The right stick is not looked at.
  const bool is_tilted = std::max(std::abs(pad.thumb_lx), std::abs(pad.thumb_ly)) > kClearTilt;
  if (!IsOurs(user) || !(pad.buttons || is_tilted)) return;
  const std::lock_guard lock(state_mutex_);
  menu_.pointer().PutAside();
}

XINPUT_GAMEPAD MnkInputDriver::PollMenuLocked() { return {.wButtons = menu_.Poll()}; }

XINPUT_GAMEPAD MnkInputDriver::PollMouseLookLocked() {
  // Takes the motion and leaves zero, so each movement turns the view in one poll only.
  const POINT motion = std::exchange(look_motion_, {});
  const Stick look = !FLAGS(mnk_raw_mouse)          ? DirectStick(motion)
                     : FLAGS(mnk_native_mouse_look) ? Stick{}
                                                    : ShapedStick(motion);
  const auto trigger = [&](Control control) -> uint8_t { return keys_.IsDown(control) ? 0xFF : 0; };
  const auto axis = [&](Control less, Control more) {
    // Opposite keys cancel out: both down give (1 - 1) * 32767 = 0.
    return static_cast<int16_t>((keys_.IsDown(more) - keys_.IsDown(less)) * INT16_MAX);
  };
  return {.bLeftTrigger = trigger(Control::kLeftTrigger),
          .bRightTrigger = trigger(Control::kRightTrigger),
          .sThumbLX = axis(Control::kLeftStickLeft, Control::kLeftStickRight),
          .sThumbLY = axis(Control::kLeftStickDown, Control::kLeftStickUp),
          .sThumbRX = look.x,
          .sThumbRY = look.y};
}

// The keyboard.

// The host's dialogs let all events through: what is typed into them is not for the title.
void MnkInputDriver::OnKeyDown(ui::KeyEvent& event) {
  if (!IsInputActive()) return;
  const std::lock_guard lock(state_mutex_);
  if (!has_focus_) return;
  const uint16_t key = event.key_code;
  if (FLAGS(mnk_mode) && key == VK_ESCAPE && keys_.IsBound(key, Control::kStart)) {
    HandleEscapeLocked();
    // The latch allows one Start for each hold of Escape and makes OnKeyUp swallow the release. A
    // repeat after the latch was reset makes no new Start, because the key was already down.
    if (!escape_start_latch_ && !event.previously_down) start_is_due_ = escape_start_latch_ = true;
    return;
  }

  const bool repeats = event.previously_down || event.repeat_count > 1;
  // Queued before the test of the mode, because passthrough also works without the emulated pad.
  QueueKeystrokeLocked(event, XINPUT_KEYSTROKE_KEYDOWN | (repeats ? XINPUT_KEYSTROKE_REPEAT : 0));
  if (!FLAGS(mnk_mode)) return;
  if (key == VK_ESCAPE) return HandleEscapeLocked();

  keys_.Press(key);
  if (keys_.IsBound(key, Control::kLeftStickPress, Control::kRightStickPress)) {
    TakeMouseForLookingLocked();
  }
  // What follows concerns menus only.
  if (turns_view_) return;
  const bool changes_menu =
      keys_.IsBound(key, Control::kA, Control::kB, Control::kStart, Control::kBack);
  const bool navigates = keys_.IsBound(key, Control::kDpadUp, Control::kDpadDown,
                                       Control::kDpadLeft, Control::kDpadRight);
  if (navigates) menu_.pointer().PutAside();
  // A fresh press may open another menu, so the believed selection starts over. A repeat, or a
  // step by the user, only stops the steps under way.
  if (changes_menu && !event.previously_down) {
    menu_.OnMenuTransition();
  } else if (changes_menu || navigates) {
    menu_.CancelSteering();
  }
}

// Whether the title's menus or its chat take the keys. Keys that they do not take play the match.
bool MnkInputDriver::TakesKeys() const {
  // GetKeyCatchers leaves this untouched while the mask is unknown, so unknown counts as no
  // catcher.
  uint32_t key_catchers = 0;
  GetKeyCatchers(&key_catchers, nullptr);
  return key_catchers != 0;
}

void MnkInputDriver::OnKeyUp(ui::KeyEvent& event) {
  // No test for active input here: a key released while a dialog is open must still go up.
  const std::lock_guard lock(state_mutex_);
  // The press of this Escape became Start: the guest has not heard of the key going down.
  if (event.key_code == VK_ESCAPE && std::exchange(escape_start_latch_, false)) return;
  // Without focus the title gets no keystroke, but the key is released below all the same.
  if (has_focus_) QueueKeystrokeLocked(event, XINPUT_KEYSTROKE_KEYUP);
  keys_.Release(event.key_code);
}

void MnkInputDriver::QueueKeystrokeLocked(const ui::KeyEvent& event, uint16_t flags) {
  if (!FLAGS(keyboard_passthrough) || !IsKeyboardKey(event.key_code)) return;
  // A release carries no character and so is never marked printable.
  const char16_t character = flags & XINPUT_KEYSTROKE_KEYDOWN ? event.character : 0;
  // The key that opens the title's console must not be typed into it.
  if (character >= ' ' && character <= '~' && event.key_code != VK_OEM_3) {
    flags |= X_INPUT_KEYSTROKE_PRINTABLE;
  }
  // The queue is limited, since a title need never ask for keystrokes.
  if (keystrokes_.size() == kMaxKeystrokes) keystrokes_.pop_front();
  keystrokes_.push_back({.virtual_key = event.key_code,
                         .character = character,
                         .flags = flags,
                         .user_index = static_cast<uint8_t>(FLAGS(mnk_user_index))});
}

// Escape always gives the pointer back, and is never held as a control.
void MnkInputDriver::HandleEscapeLocked() {
  menu_.ResetMenuNavigation();
  // Escape while looking gives the pointer back; in the other modes it leads to kPoints, so a
  // second Escape ends kGivenBack.
  mouse_mode_ = mouse_mode_ == MouseMode::kTurnsView ? MouseMode::kGivenBack : MouseMode::kPoints;
  ApplyMouseModeLocked();
}

void MnkInputDriver::ReleaseKeysLocked() {
  keys_.ReleaseAll();
  // Ending the click alone would leave A down for the polls it has left; CancelSteering drops
  // those too.
  menu_.OnClickEnd();
  menu_.CancelSteering();
  start_is_due_ = escape_start_latch_ = false;
}

// Called when another window or an overlay takes the keyboard and the pointer.
void MnkInputDriver::InterruptLocked() {
  // kTurnsView is left as it is and outlasts the interruption.
  if (mouse_mode_ == MouseMode::kGivenBack) mouse_mode_ = MouseMode::kPoints;
  ReleaseKeysLocked();
  keystrokes_.clear();
  menu_.ResetMenuNavigation();
  ApplyMouseModeLocked();
}

void MnkInputDriver::ResumeLocked() {
  menu_.ResetMenuNavigation();
  ApplyMouseModeLocked();
}

// The mouse.

void MnkInputDriver::OnMouseDown(ui::MouseEvent& event) {
  if (!FLAGS(mnk_mode) || !IsInputActive()) return;
  const POINT position = {event.x, event.y};
  const std::lock_guard lock(state_mutex_);
  if (!has_focus_) return;
  if (!turns_view_) {
    cursor_->NotePosition(position);
    // The click brings its position but no motion, so it cannot set off a step.
    menu_.pointer().OnCursorAt(position, {});
  }
  const uint16_t key = KeyOf(event.button);
  // Comes after the position was noted, because OnClick picks the item under the pointer.
  if (key == VK_LBUTTON && !turns_view_) menu_.OnClick();
  if (key == VK_RBUTTON || key == VK_MBUTTON) TakeMouseForLookingLocked();
  keys_.Press(key);
}

void MnkInputDriver::OnMouseUp(ui::MouseEvent& event) {
  // Releases are taken in any mode and without focus, so that no button stays down.
  const std::lock_guard lock(state_mutex_);
  keys_.Release(KeyOf(event.button));
  if (event.button == Button::kLeft) menu_.OnClickEnd();
}

void MnkInputDriver::OnMouseMove(ui::MouseEvent& event) {
  const POINT position = {event.x, event.y};
  const std::lock_guard lock(state_mutex_);
  // Noted before the tests, so that movement made without focus does not appear as one jump later.
  const POINT moved = cursor_->NotePosition(position);
  if (!FLAGS(mnk_mode) || !has_focus_) return;
  if (!turns_view_) {
    menu_.pointer().OnCursorAt(position, moved);
  } else if (!FLAGS(mnk_raw_mouse) && cursor_->is_captured()) {
    look_motion_ = {look_motion_.x + moved.x, look_motion_.y + moved.y};
  }
}

void MnkInputDriver::OnRawMouseMove(ui::RawMouseEvent& event) {
  if (!FLAGS(mnk_mode) || !FLAGS(mnk_raw_mouse) || !IsInputActive()) return;
  const std::lock_guard lock(state_mutex_);
  // Looking needs the captured cursor. In menus raw counts matter only to the virtual cursor,
  // since the host's cursor is followed by position.
  if (!has_focus_ || !(turns_view_ ? cursor_->is_captured() : FLAGS(mnk_menu_virtual_cursor))) {
    return;
  }
  if (!turns_view_) {
    menu_.pointer().MoveVirtualCursor({event.dx, event.dy});
  } else if (FLAGS(mnk_native_mouse_look)) {
    AccumulateNativeMouseLookDelta(event.dx, event.dy);
  } else {
    // Several events can arrive between two polls, so they are added up.
    look_motion_ = {look_motion_.x + event.dx, look_motion_.y + event.dy};
  }
  // Reached only when the movement was used; the returns above leave the event to others.
  event.handled = true;
}

// The window.

void MnkInputDriver::OnWindowAvailable(ui::Window* window) {
  if (!window) return;
  window_ = window;
  cursor_->Attach(window);
  NoteClientSize();
  window->AttachInputListener(this, ui::kGameZOrder);
  window->AttachListener(this);
  const std::lock_guard lock(state_mutex_);
  // The window may have had focus before the listener was attached, in which case no event would
  // report it.
  has_focus_ = window->has_focus();
}

void MnkInputDriver::NoteClientSize() {
  cursor_->NoteClientSize(
      {static_cast<LONG>(window_->actual_width()), static_cast<LONG>(window_->actual_height())});
}

void MnkInputDriver::OnFocusLost(ui::UISetupEvent&) {
  const std::lock_guard lock(state_mutex_);
  has_focus_ = false;
  InterruptLocked();
}

void MnkInputDriver::OnFocusGained(ui::UISetupEvent&) {
  const std::lock_guard lock(state_mutex_);
  has_focus_ = true;
  ResumeLocked();
}

void MnkInputDriver::SetOverlayOpen(bool open) {
  const std::lock_guard lock(state_mutex_);
  // A repeated call with the same value must not interrupt or reset anything again.
  if (std::exchange(overlay_is_open_, open) == open) return;
  open ? InterruptLocked() : ResumeLocked();
}

void MnkInputDriver::OnClosing(ui::UIEvent&) {
  ResetKeyCatchers();
  DetachFromWindow();
}

void MnkInputDriver::DetachFromWindow() {
  // Makes a second call harmless, for instance after OnClosing has already detached.
  if (!window_) return;
  {
    // The lock ends with this block, so the calls to the window below run without it.
    const std::lock_guard lock(state_mutex_);
    has_focus_ = false;
    // Set before the interruption, which applies the mode while the cursor is still attached to
    // the window.
    mouse_mode_ = MouseMode::kPoints;
    InterruptLocked();
  }
  cursor_->Detach();
  window_->DetachInputListener(this);
  window_->DetachListener(this);
  window_ = nullptr;
}

}  // namespace zub::input::mnk
