// The motion of the mouse as a right stick, for where the title's own mouse look does not get it.
#pragma once

#include <cstdint>

#include "platform/types.h"

namespace zub::input::mnk {

// Right and up are positive.
struct Stick {
  int16_t x = 0;
  int16_t y = 0;
};

// Both take the motion since the last poll.

// For motion in the cursor's pixels: tilts the stick in proportion.
Stick DirectStick(POINT motion);
// For motion in the mouse's own counts: the smallest one gets past the title's dead zone.
Stick ShapedStick(POINT motion);

}  // namespace zub::input::mnk
