// From the host's keys to virtual keys.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>

namespace platform {

// 0 for a key that has no code.
uint16_t VirtualKeyOf(const SDL_KeyboardEvent& event);

}  // namespace platform
