/*
 * Installs, once, an Xlib error handler that drops BadWindow errors of SendEvent and passes others
 * to the previous handler.
 */
#include "x_errors.h"

#include <X11/Xlib.h>
#include <X11/Xproto.h>

namespace platform {

void TolerateLateWakeUps() {
  static const XErrorHandler report = XSetErrorHandler([](Display* display, XErrorEvent* error) {
    const bool is_late = error->error_code == BadWindow && error->request_code == X_SendEvent;
    return is_late ? 0 : report(display, error);
  });
}

}  // namespace platform
