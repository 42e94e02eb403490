// What an X server is asked about a window beside what SDL asks.
#pragma once

struct SDL_Window;

namespace platform {

// The server shows them until there is a frame of the new size.
void MakeNewPartsBlack(SDL_Window* window);

// The pointer is one program's at a time: a window manager takes it to move a window. SDL waits up
// to five seconds for it, and gives up for good after that. So ask first.
bool IsPointerFree(SDL_Window* window);

}  // namespace platform
