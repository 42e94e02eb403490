// The images of icon resources.
#pragma once

#include <SDL3/SDL.h>

#include <cstddef>
#include <cstdint>

namespace platform {

// A PNG file, or a DIB whose height counts the image and the mask below it. Null when it is
// neither; otherwise SDL_DestroySurface frees it.
SDL_Surface* LoadIcon(const uint8_t* data, size_t size);

}  // namespace platform
