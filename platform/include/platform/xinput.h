// Game controllers, as the library "xinput1_4.dll" offers them. It is built in: LoadLibraryW and
// GetProcAddress find its functions.
#pragma once

#include <cstdint>

#include "platform/types.h"

// Users are numbered 0 to 3.
inline constexpr DWORD XUSER_MAX_COUNT = 4;
// Only XInputGetKeystroke takes this. The other calls answer ERROR_BAD_ARGUMENTS, since 255 is not
// below XUSER_MAX_COUNT.
inline constexpr DWORD XUSER_INDEX_ANY = 0xFF;

enum : uint16_t {
  XINPUT_GAMEPAD_DPAD_UP = 0x0001,
  XINPUT_GAMEPAD_DPAD_DOWN = 0x0002,
  XINPUT_GAMEPAD_DPAD_LEFT = 0x0004,
  XINPUT_GAMEPAD_DPAD_RIGHT = 0x0008,
  XINPUT_GAMEPAD_START = 0x0010,
  XINPUT_GAMEPAD_BACK = 0x0020,
  XINPUT_GAMEPAD_LEFT_THUMB = 0x0040,
  XINPUT_GAMEPAD_RIGHT_THUMB = 0x0080,
  XINPUT_GAMEPAD_LEFT_SHOULDER = 0x0100,
  XINPUT_GAMEPAD_RIGHT_SHOULDER = 0x0200,
  // Seen through XInputGetStateEx alone: XInputGetState clears it.
  XINPUT_GAMEPAD_GUIDE = 0x0400,
  XINPUT_GAMEPAD_A = 0x1000,
  XINPUT_GAMEPAD_B = 0x2000,
  XINPUT_GAMEPAD_X = 0x4000,
  XINPUT_GAMEPAD_Y = 0x8000,
};

inline constexpr uint8_t XINPUT_DEVTYPE_GAMEPAD = 1;
inline constexpr uint8_t XINPUT_DEVSUBTYPE_GAMEPAD = 1;
inline constexpr uint16_t XINPUT_CAPS_WIRELESS = 0x0002;
inline constexpr uint16_t XINPUT_CAPS_NO_NAVIGATION = 0x0010;
inline constexpr DWORD XINPUT_FLAG_GAMEPAD = 1;

inline constexpr uint16_t XINPUT_KEYSTROKE_KEYDOWN = 0x0001;
inline constexpr uint16_t XINPUT_KEYSTROKE_KEYUP = 0x0002;
inline constexpr uint16_t XINPUT_KEYSTROKE_REPEAT = 0x0004;

// Right and up are positive.
struct XINPUT_GAMEPAD {
  uint16_t wButtons;
  uint8_t bLeftTrigger;
  uint8_t bRightTrigger;
  int16_t sThumbLX;
  int16_t sThumbLY;
  int16_t sThumbRX;
  int16_t sThumbRY;

  // Pad::Read compares with this to tell whether anything has changed, so a new field would also
  // count as a change.
  bool operator==(const XINPUT_GAMEPAD&) const = default;
};

struct XINPUT_STATE {
  // Goes up by one when a read finds the pad different from the read before, so equal numbers mean
  // that Gamepad can be skipped.
  DWORD dwPacketNumber;
  XINPUT_GAMEPAD Gamepad;
};

struct XINPUT_VIBRATION {
  uint16_t wLeftMotorSpeed;
  uint16_t wRightMotorSpeed;
};

// Filled with the highest values instead of current ones: a field with all its bits set is present
// in full resolution.
struct XINPUT_CAPABILITIES {
  uint8_t Type;
  uint8_t SubType;
  uint16_t Flags;
  XINPUT_GAMEPAD Gamepad;
  XINPUT_VIBRATION Vibration;
};

struct XINPUT_KEYSTROKE {
  uint16_t VirtualKey;
  char16_t Unicode;
  // A repeat carries two flags, KEYDOWN and REPEAT, which makes 5.
  uint16_t Flags;
  uint8_t UserIndex;
  uint8_t HidCode;
};

DWORD XInputGetCapabilities(DWORD user, DWORD flags, XINPUT_CAPABILITIES* capabilities);
DWORD XInputGetState(DWORD user, XINPUT_STATE* state);
DWORD XInputSetState(DWORD user, XINPUT_VIBRATION* vibration);
// Answers one change per call, and ERROR_EMPTY when there is none, so callers repeat it until
// then.
DWORD XInputGetKeystroke(DWORD user, DWORD reserved, XINPUT_KEYSTROKE* keystroke);

// Like XInputGetState, with the guide button. The library has it under this ordinal alone.
DWORD XInputGetStateEx(DWORD user, XINPUT_STATE* state);
inline constexpr uint16_t XINPUT_GET_STATE_EX_ORDINAL = 100;
