/*
 * Turns one poll's mouse motion into right-stick units, either in proportion or shaped for the
 * mouse's own counts. Nothing is remembered between calls, so the result depends only on the
 * motion passed in and the flags.
 */
#include "mnk/mouse_stick.h"

#include <algorithm>
#include <cmath>

#include "zub/input/mnk/flags.h"

namespace zub::input::mnk {
namespace {

constexpr double kUnitsPerPixel = 200;
constexpr double kPollMs = 1000.0 / 60;
constexpr double kRestingUnits = 128;

int16_t ToAxis(double units) {
  return static_cast<int16_t>(std::clamp<double>(units, INT16_MIN, INT16_MAX));
}

// Zero returns early, because the dead zone is added to everything else. The size is worked out
// without the sign, which comes back at the end.
double ShapeMouseStickAxis(double counts) {
  if (counts == 0) return 0;
  const double units = std::abs(counts) * FLAGS(mnk_sensitivity) * FLAGS(mnk_mouse_stick_scale) +
                       FLAGS(mnk_mouse_stick_deadzone);
  return std::copysign(std::clamp<double>(units, 0, INT16_MAX), counts);
}

double SmoothTowards(double value, double target, double dt_ms, double tau_ms) {
  if (tau_ms <= 0) return target;
  return value + (target - value) * (1 - std::exp(-dt_ms / tau_ms));
}

}  // namespace

Stick DirectStick(POINT motion) {
  const auto axis = [](double pixels) {
    // At sensitivity 1, 10 pixels give 2000 units, and 164 would give 32800, which is clamped to
    // 32767.
    return ToAxis(pixels * FLAGS(mnk_sensitivity) * kUnitsPerPixel);
  };
  return {axis(motion.x), axis(-motion.y)};
}

// Every poll starts from rest, so the view stops when the mouse does.
Stick ShapedStick(POINT motion) {
  const double tau_ms =
      motion.x || motion.y ? FLAGS(mnk_mouse_stick_smoothing_ms) : FLAGS(mnk_mouse_stick_hold_ms);
  const auto axis = [&](double counts) {
    const double units = SmoothTowards(0, ShapeMouseStickAxis(counts), kPollMs, tau_ms);
    return ToAxis(std::abs(units) < kRestingUnits ? 0 : std::round(units));
  };
  // Screen y grows downwards and the stick's upwards, hence the minus.
  return {axis(motion.x), axis(-motion.y)};
}

}  // namespace zub::input::mnk
