// Motion as the mouse reports it, where the host tells it apart from the pointer's.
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

// Called while events are pumped.
using RawMotionFunction = void (*)(int32_t dx, int32_t dy);

// False when this host does not tell.
bool WatchRawMotion(RawMotionFunction function);

}  // namespace platform
