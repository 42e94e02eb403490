// The first user's pad, which may be a keyboard and a mouse.
#pragma once

#include <cstdint>

namespace sample {

enum Button : uint32_t {
  kButtonUp = 0x0001,
  kButtonDown = 0x0002,
  kButtonStart = 0x0010,
  kButtonA = 0x1000,
  kButtonB = 0x2000,
  // These are not among the pad's own bits.
  kButtonTrigger = 0x10000,
  kButtonEnter = 0x20000,  // for one frame
};

// The sticks go from -1 to 1.
struct Controls {
  uint32_t buttons;
  float forward;
  float right;
  float turn;  // to the left
  float tilt;  // up
};

Controls IN_Read();
// The rumble fades by itself; 0 stops it.
void IN_Rumble(float strength);

}  // namespace sample
