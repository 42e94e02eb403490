// Vectors and matrices, as they lie in guest memory and as shaders take them.
//
// The world is right-handed and measured in metres: x east, y up, z south. Yaw 0 looks north, and
// grows to the left.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "guest/types.h"

namespace sample {

inline constexpr float kHalfTurn = std::numbers::pi_v<float>;

constexpr float Clamp(float value, float min, float max) { return std::clamp(value, min, max); }
constexpr float Mix(float a, float b, float share) { return a + (b - a) * share; }
constexpr float SmoothStep(float from, float to, float value) {
  const float share = Clamp((value - from) / (to - from), 0, 1);
  return share * share * (3 - 2 * share);
}

struct Vec3 {
  be_f32 x, y, z;
};

constexpr Vec3 operator+(Vec3 a, Vec3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vec3 operator-(Vec3 a, Vec3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vec3 operator*(Vec3 a, float b) { return {a.x * b, a.y * b, a.z * b}; }
constexpr Vec3 Mix(Vec3 a, Vec3 b, float share) { return a + (b - a) * share; }
constexpr float Dot(Vec3 a, Vec3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr Vec3 Cross(Vec3 a, Vec3 b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float Length(Vec3 a) { return std::sqrt(Dot(a, a)); }
inline Vec3 Normalized(Vec3 a) { return a * (1 / Length(a)); }

inline constexpr Vec3 kUp = {0, 1, 0};

inline Vec3 Direction(float yaw, float pitch) {
  return {-std::sin(yaw) * std::cos(pitch), std::sin(pitch), -std::cos(yaw) * std::cos(pitch)};
}
inline float YawOf(Vec3 direction) { return std::atan2(-direction.x, -direction.z); }
inline float PitchOf(Vec3 direction) { return std::asin(Normalized(direction).y.value()); }

struct Vec4 {
  be_f32 x, y, z, w;
};

constexpr Vec4 operator+(Vec4 a, Vec4 b) { return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w}; }
constexpr Vec4 operator*(Vec4 a, float b) { return {a.x * b, a.y * b, a.z * b, a.w * b}; }
constexpr Vec4 Extend(Vec3 a, float w) { return {a.x, a.y, a.z, w}; }
constexpr float Dot(Vec4 row, Vec3 point) {
  return row.x * point.x + row.y * point.y + row.z * point.z + row.w;
}

// Each row gives one coordinate of the result.
struct Transform {
  Vec4 rows[3];
};
struct Projection {
  Vec4 rows[4];
};

// Scales a model, turns its front (-z) to the yaw and puts it at the position.
inline Transform Placed(Vec3 position, float yaw = 0, float scale = 1) {
  const float sine = std::sin(yaw) * scale;
  const float cosine = std::cos(yaw) * scale;
  return {
      {{cosine, 0, sine, position.x}, {0, scale, 0, position.y}, {-sine, 0, cosine, position.z}}};
}

// From the world to what an eye sees: to the right, up, and away from it.
inline Transform SeenFrom(Vec3 eye, Vec3 forward) {
  const Vec3 right = Normalized(Cross(forward, kUp));
  const Vec3 up = Cross(right, forward);
  return {{Extend(right, -Dot(right, eye)), Extend(up, -Dot(up, eye)),
           Extend(forward, -Dot(forward, eye))}};
}

}  // namespace sample
