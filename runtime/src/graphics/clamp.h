// Clamps for the guest's floats, of which any may be a NaN: that becomes the lower bound.
#pragma once

namespace zub::graphics {

constexpr float Clamp(float value, float low, float high) {
  if (!(value > low)) return low;
  return value < high ? value : high;
}

constexpr float Saturate(float value) { return Clamp(value, 0, 1); }

}  // namespace zub::graphics
