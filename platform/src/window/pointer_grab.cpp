#include "pointer_grab.h"

#include <SDL3/SDL.h>
#include <X11/Xlib.h>

namespace platform {

bool IsPointerFree(SDL_Window* window) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  auto* const display = static_cast<Display*>(
      SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr));
  if (!display) return true;  // another window server, which lets nobody wait
  const auto id =
      static_cast<Window>(SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));
  // A button that is held has the pointer for this program already, in a way that refuses others.
  XUngrabPointer(display, CurrentTime);
  const int answer =
      XGrabPointer(display, id, False, 0, GrabModeAsync, GrabModeAsync, None, None, CurrentTime);
  XUngrabPointer(display, CurrentTime);
  return answer == GrabSuccess;
}

}  // namespace platform
