// Motion as the mouse reports it, where the host tells it apart from the pointer's.
#pragma once

#include <cstdint>

namespace platform {

// Called while events are pumped.
using RawMotionFunction = void (*)(int32_t dx, int32_t dy);

// False when this host does not tell.
bool WatchRawMotion(RawMotionFunction function);

}  // namespace platform
