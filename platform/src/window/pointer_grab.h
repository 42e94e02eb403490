// The pointer is one program's at a time: a window manager takes it to move a window.
#pragma once

struct SDL_Window;

namespace platform {

// SDL waits up to five seconds for it, and gives up for good after that. So ask first.
bool IsPointerFree(SDL_Window* window);

}  // namespace platform
