/*
 * Reads the first user's pad and keystrokes into Controls, and fades the rumble. IN_Read lowers
 * the stored rumble by one time step, then rescales the sticks and adds to the pad's own buttons
 * two bits for the right trigger and the Return key. The fade only advances when IN_Read is
 * called, so that has to happen once a frame.
 */
#include "engine/input.h"

#include <cmath>

#include "engine/common.h"

namespace sample {

struct PadState {
  be_u32 packet_number;
  be_u16 buttons;
  uint8_t left_trigger, right_trigger;
  be_s16 left_x, left_y, right_x, right_y;
};

struct Keystroke {
  be_u16 key;
  be_u16 character;
  be_u16 flags;
  uint8_t user;
  uint8_t hid_code;
};

struct Vibration {
  be_u16 left, right;
};

namespace {

constexpr uint32_t kFromKeyboard = 2;
constexpr uint16_t kReturnKey = 0x0D;
constexpr uint16_t kKeyDown = 1;
constexpr uint16_t kKeyRepeats = 4;
constexpr uint8_t kTriggerThreshold = 64;
constexpr float kDeadZone = 0.24f;
constexpr float kRumbleFadePerSecond = 5;

struct State {
  be_f32 rumble;
};
constexpr Global<State, Owner::kInput> state;

float Axis(int16_t value) {
  const float deflection = std::abs(value / 32767.0f);
  return std::copysign(std::clamp((deflection - kDeadZone) / (1 - kDeadZone), 0.0f, 1.0f), value);
}

bool TakeReturnKey() {
  bool is_pressed = false;
  Keystroke* const stroke = Local<Keystroke>();
  // This empties the queue, so a press counts in one call only. Repeats of a held key are taken
  // off but ignored.
  while (XamInputGetKeystroke(kUser, kFromKeyboard, stroke) == 0) {
    is_pressed |=
        stroke->key == kReturnKey && (stroke->flags & (kKeyDown | kKeyRepeats)) == kKeyDown;
  }
  return is_pressed;
}

}  // namespace

Controls IN_Read() {
  if (state->rumble > 0) {
    IN_Rumble(std::max(state->rumble - kRumbleFadePerSecond * Com_TimeStep(), 0.0f));
  }
  PadState* const pad = Local<PadState>();
  if (XamInputGetState(kUser, 0, pad) != 0) return {};
  Controls controls = {pad->buttons, Axis(pad->left_y), Axis(pad->left_x), -Axis(pad->right_x),
                       Axis(pad->right_y)};
  if (pad->right_trigger >= kTriggerThreshold) controls.buttons |= kButtonTrigger;
  if (TakeReturnKey()) controls.buttons |= kButtonEnter;
  return controls;
}

void IN_Rumble(float strength) {
  state->rumble = strength;
  const uint16_t speed = strength * UINT16_MAX;
  XamInputSetState(kUser, 0, Local(Vibration{speed, speed}));
}

}  // namespace sample
