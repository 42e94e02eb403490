// XInput on SDL's pads. It has no events and no thread: every call looks at the devices itself.

#include "platform/xinput.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <mutex>
#include <span>

#include "platform/error.h"
#include "platform/gamepads.h"
#include "platform/modules.h"
#include "platform/sdl_subsystem.h"

namespace platform {
namespace {

// One user's place. The device is null while the place is free; the other members belong to the
// device and are reset with it.
struct Pad {
  SDL_Gamepad* device = nullptr;
  XINPUT_STATE state{};
  KeystrokeRepeatState keystrokes;

  const XINPUT_STATE& Read() {
    XINPUT_GAMEPAD now{};
    for (int button = 0; button < kKnownGamepadButtons; ++button) {
      if (SDL_GetGamepadButton(device, static_cast<SDL_GamepadButton>(button))) {
        // OR, because several SDL buttons lead to the same bit.
        now.wButtons |= GamepadButtonBit(button);
      }
    }
    for (int axis = 0; axis < SDL_GAMEPAD_AXIS_COUNT; ++axis) {
      const int16_t value = SDL_GetGamepadAxis(device, static_cast<SDL_GamepadAxis>(axis));
      // A zero must be skipped: StoreGamepadAxis would turn a centred vertical axis into ~0, which
      // is -1. `now` starts with zeros anyway.
      if (value) StoreGamepadAxis(axis, value, &now);
    }
    // An unchanged pad keeps its packet number. A change stores the new values and the next number
    // together.
    if (now != state.Gamepad) state = {state.dwPacketNumber + 1, now};
    return state;
  }
};

// Holds the four places and the one lock for them. Everything that touches a Pad runs inside With,
// so `use` has the pad to itself and must not call With again: the mutex is not recursive.
class Pads {
 public:
  // Calls `use` with the user's pad, if he has one.
  template <class Use>
  static DWORD With(DWORD user, Use use) {
    // Comes first, as the number indexes the array below. A bad one does not even start SDL's
    // gamepads.
    if (user >= XUSER_MAX_COUNT) return ERROR_BAD_ARGUMENTS;
    // Never destroyed: threads may still poll while the process ends.
    static Pads& pads = *new Pads;
    const std::lock_guard lock(pads.mutex_);
    // Fetches the devices' current state, which SDL would otherwise do while its events are
    // pumped.
    SDL_UpdateGamepads();
    Pad& pad = pads.pads_[user];
    // The list of devices is looked through only when this user has no working pad, so polling a
    // connected one stays cheap.
    if (!pad.device || !SDL_GamepadConnected(pad.device)) pads.FollowDevices();
    return pad.device ? use(pad) : ERROR_DEVICE_NOT_CONNECTED;
  }

 private:
  // Frees the places of pads that have gone before it hands out any, so that a new pad can take
  // one of them in the same pass.
  void FollowDevices() {
    std::array<bool, XUSER_MAX_COUNT> taken;
    for (size_t user = 0; user < pads_.size(); ++user) {
      Pad& pad = pads_[user];
      if (pad.device && !SDL_GamepadConnected(pad.device)) {
        CloseGamepad(pad.device);
        // The next pad here starts with packet number 0 and no held keys, so it reports no
        // releases for its predecessor's.
        pad = {};
      }
      taken[user] = pad.device;
    }
    int count = 0;
    SDL_JoystickID* const ids = SDL_GetGamepads(&count);
    for (const SDL_JoystickID id : std::span(ids, count)) {
      const auto is_it = [&](const Pad& pad) {
        return pad.device && SDL_GetGamepadID(pad.device) == id;
      };
      // Pads that already have a place are not opened again, since SDL counts each opening and
      // would want as many closings.
      SDL_Gamepad* const device = std::ranges::any_of(pads_, is_it) ? nullptr : SDL_OpenGamepad(id);
      if (!device) continue;
      if (const std::optional<uint32_t> user = ChooseGamepadUser(device, taken)) {
        pads_[*user].device = device;
        taken[*user] = true;
      } else {
        // All four places are taken. The pad is looked at again the next time that this function
        // runs.
        CloseGamepad(device);
      }
    }
    SDL_free(ids);
    // A pad that was just opened has not been read yet.
    SDL_UpdateGamepads();
  }

  const SdlSubsystem subsystem_{SDL_INIT_GAMEPAD};
  std::mutex mutex_;
  std::array<Pad, XUSER_MAX_COUNT> pads_;
};

const ModuleFunction kFunctions[] = {
    {"XInputGetCapabilities", reinterpret_cast<FARPROC>(XInputGetCapabilities)},
    {"XInputGetState", reinterpret_cast<FARPROC>(XInputGetState)},
    {"XInputSetState", reinterpret_cast<FARPROC>(XInputSetState)},
    {"XInputGetKeystroke", reinterpret_cast<FARPROC>(XInputGetKeystroke)},
    {"", reinterpret_cast<FARPROC>(XInputGetStateEx), XINPUT_GET_STATE_EX_ORDINAL},
};
const BuiltInModule xinput("xinput1_4", kFunctions);

}  // namespace
}  // namespace platform

using namespace platform;

DWORD XInputGetCapabilities(DWORD user, DWORD flags, XINPUT_CAPABILITIES* capabilities) {
  // Accepts 0 and XINPUT_FLAG_GAMEPAD; any other bit fails before a device is touched.
  if (flags & ~XINPUT_FLAG_GAMEPAD) return ERROR_BAD_ARGUMENTS;
  return Pads::With(user, [&](Pad& pad) {
    *capabilities = GamepadCapabilities(pad.device);
    return ERROR_SUCCESS;
  });
}

DWORD XInputGetStateEx(DWORD user, XINPUT_STATE* state) {
  return Pads::With(user, [&](Pad& pad) {
    *state = pad.Read();
    return ERROR_SUCCESS;
  });
}

DWORD XInputGetState(DWORD user, XINPUT_STATE* state) {
  const DWORD result = XInputGetStateEx(user, state);
  // Cleared in the caller's copy only. The pad's own state keeps the guide button, so pressing it
  // raises the packet number here too, although the buttons look the same. On failure `state` has
  // not been written and is left alone.
  if (result == ERROR_SUCCESS) state->Gamepad.wButtons &= ~XINPUT_GAMEPAD_GUIDE;
  return result;
}

// A pad without motors takes it all the same.
DWORD XInputSetState(DWORD user, XINPUT_VIBRATION* vibration) {
  return Pads::With(user, [&](Pad& pad) {
    // The result is dropped on purpose: success means that the user has a pad, not that it
    // rumbles.
    RumbleGamepad(pad.device, *vibration);
    return ERROR_SUCCESS;
  });
}

DWORD XInputGetKeystroke(DWORD user, DWORD reserved, XINPUT_KEYSTROKE* keystroke) {
  if (user == XUSER_INDEX_ANY) {
    // The lowest user with a keystroke wins, and the others keep theirs for later calls. Users
    // without a pad are passed over, so with no pad at all the answer is ERROR_EMPTY and not
    // ERROR_DEVICE_NOT_CONNECTED.
    for (user = 0; user < XUSER_MAX_COUNT; ++user) {
      if (XInputGetKeystroke(user, reserved, keystroke) == ERROR_SUCCESS) return ERROR_SUCCESS;
    }
    return ERROR_EMPTY;
  }
  return Pads::With(user, [&](Pad& pad) {
    // Reading here also updates the packet number that XInputGetState reports. The milliseconds
    // are cut to 32 bits, which Next allows for by subtracting unsigned.
    const auto next = pad.keystrokes.Next(pad.Read().Gamepad, static_cast<uint8_t>(user),
                                          static_cast<uint32_t>(SDL_GetTicks()));
    if (next) *keystroke = *next;
    return next ? ERROR_SUCCESS : ERROR_EMPTY;
  });
}
