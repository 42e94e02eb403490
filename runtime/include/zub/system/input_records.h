// What the guest asks its controllers with. Buttons, device types and flags have the values of
// XInput's (platform/xinput.h).
#pragma once

#include <cstdint>

#include "zub/core/endian.h"

namespace zub {

// Right and up are positive.
struct X_INPUT_GAMEPAD {
  be_u16 buttons;
  uint8_t left_trigger;
  uint8_t right_trigger;
  be_s16 thumb_lx;
  be_s16 thumb_ly;
  be_s16 thumb_rx;
  be_s16 thumb_ry;
};
static_assert(sizeof(X_INPUT_GAMEPAD) == 12);

struct X_INPUT_STATE {
  be_u32 packet_number;  // grows when the rest changes
  X_INPUT_GAMEPAD gamepad;
};
static_assert(sizeof(X_INPUT_STATE) == 16);

struct X_INPUT_VIBRATION {
  be_u16 left_motor_speed;
  be_u16 right_motor_speed;
};

struct X_INPUT_CAPABILITIES {
  uint8_t type;
  uint8_t sub_type;
  be_u16 flags;
  X_INPUT_GAMEPAD gamepad;  // not 0 in what the device has
  X_INPUT_VIBRATION vibration;
};
static_assert(sizeof(X_INPUT_CAPABILITIES) == 20);

struct X_INPUT_KEYSTROKE {
  be_u16 virtual_key;
  be_u16 character;  // a UTF-16 unit; 0 for the keys of a pad
  be_u16 flags;
  uint8_t user_index;
  uint8_t hid_code;
};
static_assert(sizeof(X_INPUT_KEYSTROKE) == 8);

// The flags of a question say which kinds of device it is about.
inline constexpr uint32_t X_INPUT_FLAG_GAMEPAD = 0x1;
inline constexpr uint32_t X_INPUT_FLAG_KEYBOARD = 0x2;
inline constexpr uint32_t X_INPUT_FLAG_DEVICE_KINDS = 0xFF;
inline constexpr uint32_t X_INPUT_FLAG_ANY_USER = 0x40000000;

inline constexpr uint8_t X_INPUT_DEVTYPE_KEYBOARD = 2;
inline constexpr uint16_t X_INPUT_KEYSTROKE_PRINTABLE = 0x1000;

}  // namespace zub
