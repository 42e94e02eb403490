/*
 * Keeps the state of keys and mouse buttons by virtual key code and translates it into pad buttons
 * through the bindings in the settings. Press and Release record events as they come. A poll reads
 * them with IsDown or Buttons and then calls EndPoll, which lets short taps expire.
 */
#include "mnk/keys.h"

#include "platform/virtual_keys.h"
#include "platform/xinput.h"
#include "zub/core/flags.h"
#include "zub/ui/key_bindings.h"

namespace zub::input::mnk {
namespace {

struct Binding {
  Control control;
  const char* flag;
  // Stays 0 for triggers and stick directions, so that Buttons adds nothing for them.
  uint16_t button = 0;
};

constexpr Binding kBindings[] = {
    {Control::kA, "keybind_a", XINPUT_GAMEPAD_A},
    {Control::kB, "keybind_b", XINPUT_GAMEPAD_B},
    {Control::kX, "keybind_x", XINPUT_GAMEPAD_X},
    {Control::kY, "keybind_y", XINPUT_GAMEPAD_Y},
    {Control::kLeftShoulder, "keybind_left_shoulder", XINPUT_GAMEPAD_LEFT_SHOULDER},
    {Control::kRightShoulder, "keybind_right_shoulder", XINPUT_GAMEPAD_RIGHT_SHOULDER},
    {Control::kLeftStickPress, "keybind_lstick_press", XINPUT_GAMEPAD_LEFT_THUMB},
    {Control::kRightStickPress, "keybind_rstick_press", XINPUT_GAMEPAD_RIGHT_THUMB},
    {Control::kBack, "keybind_back", XINPUT_GAMEPAD_BACK},
    {Control::kStart, "keybind_start", XINPUT_GAMEPAD_START},
    {Control::kGuide, "keybind_guide", XINPUT_GAMEPAD_GUIDE},
    {Control::kDpadUp, "keybind_dpad_up", XINPUT_GAMEPAD_DPAD_UP},
    {Control::kDpadDown, "keybind_dpad_down", XINPUT_GAMEPAD_DPAD_DOWN},
    {Control::kDpadLeft, "keybind_dpad_left", XINPUT_GAMEPAD_DPAD_LEFT},
    {Control::kDpadRight, "keybind_dpad_right", XINPUT_GAMEPAD_DPAD_RIGHT},
    {Control::kLeftTrigger, "keybind_left_trigger"},
    {Control::kRightTrigger, "keybind_right_trigger"},
    {Control::kLeftStickUp, "keybind_lstick_up"},
    {Control::kLeftStickDown, "keybind_lstick_down"},
    {Control::kLeftStickLeft, "keybind_lstick_left"},
    {Control::kLeftStickRight, "keybind_lstick_right"},
};
// CodeOf fills its array from this table alone, so a control without a row would have no defined
// code.
static_assert(std::size(kBindings) == static_cast<size_t>(Control::kCount));

}  // namespace

uint8_t Keys::CodeOf(Control control) const {
  const auto look_up = [] {
    Codes codes;
    for (const Binding& binding : kBindings) {
      codes[static_cast<size_t>(binding.control)] =
          static_cast<uint8_t>(ui::KeyCodeFromName(cvar::GetFlagString(binding.flag)));
    }
    return codes;
  };
  return codes_.Get(look_up)[static_cast<size_t>(control)];
}

void Keys::Press(uint16_t code) {
  // Code 0 means unbound. Its bits must stay clear, or all unbound controls would be down at once.
  // A repeat from a held key is not a new tap.
  if (!code || code >= held_.size() || held_[code]) return;
  held_[code] = tapped_[code] = true;
}

void Keys::Release(uint16_t code) {
  if (code < held_.size()) held_[code] = false;
}

void Keys::ReleaseMouseButtons() {
  for (const uint16_t button : {VK_LBUTTON, VK_RBUTTON, VK_MBUTTON}) {
    // The tap goes too, or a click that has just ended would still count in the next poll.
    held_[button] = tapped_[button] = false;
  }
}

uint16_t Keys::Buttons() const {
  uint16_t buttons = 0;
  for (const Binding& binding : kBindings) {
    if (IsDown(binding.control)) buttons |= binding.button;
  }
  return buttons;
}

}  // namespace zub::input::mnk
