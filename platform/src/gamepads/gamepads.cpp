/*
 * Translates between SDL's gamepads and XInput's structures: buttons to bits, axes to XInput's
 * ranges and directions, and a pad's features to capabilities. It also picks the user number for a
 * newly opened pad and drives the motors. Rumbling and the handler for a quick exit share one flag
 * under SDL's joystick lock. Once the handler has cleared it, RumbleGamepad starts no motor again,
 * so none is left running after the process.
 */
#include "platform/gamepads.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <semaphore>
#include <span>
#include <thread>

namespace platform {
namespace {

// Guarded by SDL's lock. Threads go on rumbling while the process is being left.
bool motors_may_run = true;

// Takes SDL's lock alone, so a thread that is stuck in an XInput call elsewhere matters only if it
// holds that lock. The flag is cleared before the motors are stopped and under the same lock, so a
// rumble comes either before the stop, and is ended by it, or after, and is refused.
void StopAllMotors() {
  constexpr uint32_t kSendingMs = 30;  // some pads are written to by a thread of SDL's
  int count = 0;
  SDL_LockJoysticks();
  motors_may_run = false;
  SDL_JoystickID* const ids = SDL_GetGamepads(&count);
  for (const SDL_JoystickID id : std::span(ids, count)) {
    // Pads that this process has not opened give null here and are passed over.
    if (SDL_Gamepad* gamepad = SDL_GetGamepadFromID(id)) SDL_RumbleGamepad(gamepad, 0, 0, 0);
  }
  SDL_free(ids);
  SDL_UnlockJoysticks();
  // Waits after unlocking, so that SDL's own thread can get on with the writes meanwhile.
  if (count) SDL_Delay(kSendingMs);
}

// A thread that the process leaves behind may hold SDL's lock, so this one is not waited for long.
[[maybe_unused]] const int stops_motors_at_exit = std::at_quick_exit([] {
  // Without the gamepad subsystem there are no motors to stop, and the exit need not wait.
  if (!SDL_WasInit(SDL_INIT_GAMEPAD)) return;
  // Static because the detached thread may still release it after the wait has timed out and this
  // function has returned.
  static std::binary_semaphore stopped(0);
  std::thread([] {
    StopAllMotors();
    stopped.release();
  }).detach();
  (void)stopped.try_acquire_for(std::chrono::milliseconds(200));
});

}  // namespace

// The number must be at least 0 and below kKnownGamepadButtons, as it indexes the table directly.
// Several buttons share a bit, so callers combine the results with OR: a paddle and its face
// button then act as one.
uint16_t GamepadButtonBit(int sdl_button) {
  static constexpr uint16_t kBits[kKnownGamepadButtons] = {
      XINPUT_GAMEPAD_A,  // south
      XINPUT_GAMEPAD_B,  // east
      XINPUT_GAMEPAD_X,  // west
      XINPUT_GAMEPAD_Y,  // north
      XINPUT_GAMEPAD_BACK,
      XINPUT_GAMEPAD_GUIDE,
      XINPUT_GAMEPAD_START,
      XINPUT_GAMEPAD_LEFT_THUMB,
      XINPUT_GAMEPAD_RIGHT_THUMB,
      XINPUT_GAMEPAD_LEFT_SHOULDER,
      XINPUT_GAMEPAD_RIGHT_SHOULDER,
      XINPUT_GAMEPAD_DPAD_UP,
      XINPUT_GAMEPAD_DPAD_DOWN,
      XINPUT_GAMEPAD_DPAD_LEFT,
      XINPUT_GAMEPAD_DPAD_RIGHT,
      XINPUT_GAMEPAD_GUIDE,  // share, capture or microphone
      XINPUT_GAMEPAD_Y,      // right paddle 1
      XINPUT_GAMEPAD_B,      // left paddle 1
      XINPUT_GAMEPAD_X,      // right paddle 2
      XINPUT_GAMEPAD_A,      // left paddle 2
      XINPUT_GAMEPAD_GUIDE,  // touchpad
  };
  return kBits[sdl_button];
}

void StoreGamepadAxis(int sdl_axis, int16_t value, XINPUT_GAMEPAD* gamepad) {
  // SDL's sticks count downwards. Unlike a minus sign, this turns the lowest value too.
  const auto upwards = static_cast<int16_t>(~value);
  // SDL's triggers go from 0 to 32767. Dropping 7 bits gives 0 to 255: 16384 becomes 128, and
  // 32767 becomes 255.
  const auto trigger = static_cast<uint8_t>(static_cast<uint16_t>(value) >> 7);
  switch (sdl_axis) {
    case SDL_GAMEPAD_AXIS_LEFTX:
      gamepad->sThumbLX = value;
      break;
    case SDL_GAMEPAD_AXIS_LEFTY:
      gamepad->sThumbLY = upwards;
      break;
    case SDL_GAMEPAD_AXIS_RIGHTX:
      gamepad->sThumbRX = value;
      break;
    case SDL_GAMEPAD_AXIS_RIGHTY:
      gamepad->sThumbRY = upwards;
      break;
    case SDL_GAMEPAD_AXIS_LEFT_TRIGGER:
      gamepad->bLeftTrigger = trigger;
      break;
    case SDL_GAMEPAD_AXIS_RIGHT_TRIGGER:
      gamepad->bRightTrigger = trigger;
      break;
  }
}

XINPUT_CAPABILITIES GamepadCapabilities(SDL_Gamepad* gamepad) {
  constexpr SDL_GamepadButton kNavigation[] = {
      SDL_GAMEPAD_BUTTON_START,     SDL_GAMEPAD_BUTTON_BACK,      SDL_GAMEPAD_BUTTON_DPAD_UP,
      SDL_GAMEPAD_BUTTON_DPAD_DOWN, SDL_GAMEPAD_BUTTON_DPAD_LEFT, SDL_GAMEPAD_BUTTON_DPAD_RIGHT,
  };
  // Every bit but 0x0400, the guide button, and 0x0800, which no button has.
  constexpr uint16_t kButtonsButGuide = 0xF3FF;
  XINPUT_CAPABILITIES capabilities = {.Type = XINPUT_DEVTYPE_GAMEPAD,
                                      .SubType = XINPUT_DEVSUBTYPE_GAMEPAD,
                                      .Gamepad = {kButtonsButGuide, 0xFF, 0xFF, -1, -1, -1, -1},
                                      .Vibration = {0xFFFF, 0xFFFF}};
  if (SDL_GetGamepadConnectionState(gamepad) == SDL_JOYSTICK_CONNECTION_WIRELESS) {
    capabilities.Flags |= XINPUT_CAPS_WIRELESS;
  }
  const auto has = [&](SDL_GamepadButton button) { return SDL_GamepadHasButton(gamepad, button); };
  // One missing button of the six is enough to set the flag.
  if (!std::ranges::all_of(kNavigation, has)) capabilities.Flags |= XINPUT_CAPS_NO_NAVIGATION;
  return capabilities;
}

std::optional<uint32_t> ChooseGamepadUser(SDL_Gamepad* gamepad,
                                          const std::array<bool, XUSER_MAX_COUNT>& taken) {
  // A pad without a number has -1, which the cast turns into 0xFFFFFFFF, so the range check below
  // rejects it as well.
  const auto own = static_cast<uint32_t>(SDL_GetGamepadPlayerIndex(gamepad));
  if (own < taken.size() && !taken[own]) return own;
  // The pad's own number is missing or in use, so it gets the lowest free one. With users 0 and 1
  // taken, that is 2. The caller marks it as taken.
  const auto free = static_cast<uint32_t>(std::ranges::find(taken, false) - taken.begin());
  if (free == taken.size()) return std::nullopt;
  SDL_SetGamepadPlayerIndex(gamepad, static_cast<int>(free));
  return free;
}

bool RumbleGamepad(SDL_Gamepad* gamepad, const XINPUT_VIBRATION& vibration) {
  // No expiry: the motors keep their speeds until the next call changes them.
  constexpr uint32_t kUntilChanged = 0;
  // Held across both the check and the rumble. Otherwise StopAllMotors could run between them and
  // the motors would start after it.
  SDL_LockJoysticks();
  const bool rumbles =
      motors_may_run && SDL_RumbleGamepad(gamepad, vibration.wLeftMotorSpeed,
                                          vibration.wRightMotorSpeed, kUntilChanged);
  SDL_UnlockJoysticks();
  return rumbles;
}

void CloseGamepad(SDL_Gamepad* gamepad) {
  // Rumbles have no expiry, so the motors are stopped while the handle is still there to do it.
  SDL_RumbleGamepad(gamepad, 0, 0, 0);
  SDL_CloseGamepad(gamepad);
}

}  // namespace platform
