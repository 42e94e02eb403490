#include "x_window.h"

#include <SDL3/SDL.h>
#include <X11/Xlib.h>

#include <utility>

namespace platform {
namespace {

// Null, 0 on another window server.
std::pair<Display*, Window> HandlesOf(SDL_Window* window) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  return {static_cast<Display*>(
              SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr)),
          SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0)};
}

}  // namespace

void MakeNewPartsBlack(SDL_Window* window) {
  const auto [display, id] = HandlesOf(window);
  if (!display) return;
  XSetWindowAttributes attributes{};
  attributes.background_pixel = BlackPixel(display, DefaultScreen(display));
  attributes.bit_gravity = NorthWestGravity;  // or all of the window would be new
  XChangeWindowAttributes(display, id, CWBackPixel | CWBitGravity, &attributes);
}

bool IsPointerFree(SDL_Window* window) {
  const auto [display, id] = HandlesOf(window);
  if (!display) return true;  // nobody has to wait there
  // A button that is held has the pointer for this program already, in a way that refuses others.
  XUngrabPointer(display, CurrentTime);
  const int answer =
      XGrabPointer(display, id, False, 0, GrabModeAsync, GrabModeAsync, None, None, CurrentTime);
  XUngrabPointer(display, CurrentTime);
  return answer == GrabSuccess;
}

}  // namespace platform
