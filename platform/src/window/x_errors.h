// An X server reports errors long after the request, and Xlib ends the process for them.
#pragma once

namespace platform {

// SDL wakes the event loop by sending its window an event, over a second connection. That may reach
// the server after the window has gone, which is no reason to fail. To be called before SDL
// connects.
void TolerateLateWakeUps();

}  // namespace platform
