// The host's game controllers in the terms of XInput, for its library and for whoever reads SDL's
// pads himself.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "platform/xinput.h"

struct SDL_Gamepad;

namespace platform {

// SDL's buttons from this number on stand for nothing.
inline constexpr int kKnownGamepadButtons = 21;

// The XINPUT_GAMEPAD_ bit of one of SDL's known buttons. Several may share one.
uint16_t GamepadButtonBit(int sdl_button);

void StoreGamepadAxis(int sdl_axis, int16_t value, XINPUT_GAMEPAD* gamepad);

XINPUT_CAPABILITIES GamepadCapabilities(SDL_Gamepad* gamepad);

// The user of a new pad: the one that it had, where that is free, else the first free one, which
// the pad is then told.
std::optional<uint32_t> ChooseGamepadUser(SDL_Gamepad* gamepad,
                                          const std::array<bool, XUSER_MAX_COUNT>& taken);

// False for a pad without motors, and for all when the process is left by quick_exit: the motors
// stop then, and stay so.
bool RumbleGamepad(SDL_Gamepad* gamepad, const XINPUT_VIBRATION& vibration);

// Its motors stop first, which SDL leaves to its callers: some pads go on shaking without them.
void CloseGamepad(SDL_Gamepad* gamepad);

// A pad read as a keyboard: its buttons, its triggers and eight directions of each stick are keys,
// and the one that was pressed last repeats.
class KeystrokeRepeatState {
 public:
  // One event of those that lead from the keys reported so far to `gamepad`.
  std::optional<XINPUT_KEYSTROKE> Next(const XINPUT_GAMEPAD& gamepad, uint8_t user,
                                       uint32_t now_ms);

 private:
  enum class Phase { kNone, kWaiting, kRepeating };

  uint64_t held_ = 0;
  Phase phase_ = Phase::kNone;
  int repeated_key_ = 0;
  uint32_t last_time_ms_ = 0;
};

}  // namespace platform
