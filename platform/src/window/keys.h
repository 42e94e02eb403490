// From the host's keys to virtual keys.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>

namespace platform {

// 0 for a key that has no code.
uint16_t VirtualKeyOf(const SDL_KeyboardEvent& event);

// What the key gives with the modifiers of the event; 0 for nothing, and for what is no single
// unit.
char16_t CharacterOf(const SDL_KeyboardEvent& event);

}  // namespace platform
