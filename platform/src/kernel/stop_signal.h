// The signal that interrupts a thread which has to stop. By default it is ignored, and debuggers
// let it pass.
#pragma once

#include <signal.h>

namespace platform {

inline constexpr int kStopSignal = SIGURG;

// Once for the process.
void CatchStopSignals();

}  // namespace platform
