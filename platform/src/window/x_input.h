// What the X server tells of mouse and keyboard, and SDL keeps to itself.
#pragma once

#include <cmath>
#include <cstdint>

namespace platform {

// Hosts report parts of a unit for slow movements of fine mice. They add up to whole ones.
class WholeMotion {
 public:
  int32_t Add(double motion) {
    rest_ += motion;
    const double whole = std::trunc(rest_);
    rest_ -= whole;
    return static_cast<int32_t>(whole);
  }

 private:
  double rest_ = 0;
};

// Motion as the mouse reports it, apart from the pointer's. Called while events are pumped.
using RawMotionFunction = void (*)(int32_t dx, int32_t dy);

// False when this host does not tell.
bool WatchRawMotion(RawMotionFunction function);

// Whether a key, by the server's code, is held since before the window had the focus. SDL takes its
// first repeat for a press.
bool WentDownElsewhere(uint8_t key);

}  // namespace platform
