// The guest's input records are XInput's in the other byte order.
#pragma once

#include "platform/xinput.h"
#include "zub/system/input_records.h"

namespace zub::input {

constexpr X_INPUT_GAMEPAD ToGuest(const XINPUT_GAMEPAD& pad) {
  return {pad.wButtons, pad.bLeftTrigger, pad.bRightTrigger, pad.sThumbLX,
          pad.sThumbLY, pad.sThumbRX,     pad.sThumbRY};
}

constexpr X_INPUT_STATE ToGuest(const XINPUT_STATE& state) {
  return {state.dwPacketNumber, ToGuest(state.Gamepad)};
}

constexpr X_INPUT_CAPABILITIES ToGuest(const XINPUT_CAPABILITIES& has) {
  return {has.Type,
          has.SubType,
          has.Flags,
          ToGuest(has.Gamepad),
          {has.Vibration.wLeftMotorSpeed, has.Vibration.wRightMotorSpeed}};
}

constexpr X_INPUT_KEYSTROKE ToGuest(const XINPUT_KEYSTROKE& key) {
  return {key.VirtualKey, key.Unicode, key.Flags, key.UserIndex, key.HidCode};
}

// The capabilities of pads that only the runtime plays: the idle one, and the keyboard with the
// mouse.
inline constexpr X_INPUT_CAPABILITIES kEmulatedPadCapabilities = {
    .type = XINPUT_DEVTYPE_GAMEPAD,
    .sub_type = XINPUT_DEVSUBTYPE_GAMEPAD,
    .flags = 0,
    .gamepad = {0xFFFF, 0xFF, 0xFF, 0x7FFF, 0x7FFF, 0x7FFF, 0x7FFF},
    .vibration = {0xFFFF, 0xFFFF}};

}  // namespace zub::input
