#pragma once

#include <memory>

#include "platform/presentation_surface.h"

struct SDL_Window;

namespace platform {

// Null for a window of another kind of server, or with other pixels.
std::unique_ptr<WindowCanvas> OpenXCanvas(SDL_Window* window);

}  // namespace platform
