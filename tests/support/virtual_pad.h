// A pad that SDL takes for a real one, plugged in while it lives.
#pragma once

#include <SDL3/SDL.h>

#include <atomic>
#include <cstdio>

#include "platform/sdl_subsystem.h"

namespace zub::test {

class VirtualPad {
 public:
  static constexpr int kAllButtons = 15;

  explicit VirtualPad(int buttons = kAllButtons) {
    SDL_VirtualJoystickDesc description;
    SDL_INIT_INTERFACE(&description);
    description.type = SDL_JOYSTICK_TYPE_GAMEPAD;
    description.naxes = SDL_GAMEPAD_AXIS_COUNT;
    description.nbuttons = buttons;
    description.name = buttons == kAllButtons ? "Pad" : "Plain pad";  // SDL finds a mapping by it
    description.userdata = this;
    description.Rumble = [](void* pad, uint16_t low, uint16_t high) {
      static_cast<VirtualPad*>(pad)->NoteRumble(low << 16 | high);
      return true;
    };
    id_ = SDL_AttachVirtualJoystick(&description);
    joystick_ = SDL_OpenJoystick(id_);
    Move(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, SDL_JOYSTICK_AXIS_MIN);
    Move(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, SDL_JOYSTICK_AXIS_MIN);
  }
  ~VirtualPad() {
    SDL_CloseJoystick(joystick_);
    SDL_DetachVirtualJoystick(id_);
  }

  void Press(SDL_GamepadButton button, bool down = true) {
    SDL_SetJoystickVirtualButton(joystick_, button, down);
  }
  // A trigger's axis goes from the lowest value to the highest, like a stick's.
  void Move(SDL_GamepadAxis axis, int16_t value) {
    SDL_SetJoystickVirtualAxis(joystick_, axis, value);
  }

  std::atomic<uint32_t> rumble = 0;  // the left motor above the right one
  std::atomic<bool> reports_rumble = false;

 private:
  void NoteRumble(uint32_t speeds) {
    rumble = speeds;
    if (reports_rumble) std::fprintf(stderr, "rumble %u\n", speeds);
  }

  const platform::SdlSubsystem subsystem_{SDL_INIT_GAMEPAD};
  SDL_JoystickID id_;
  SDL_Joystick* joystick_;
};

}  // namespace zub::test
