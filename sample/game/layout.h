// The courtyard's measures: the writer of the game folder builds it from them, and the game keeps
// players and balls out of it.
#pragma once

#include "guest/math.h"

namespace sample {

inline constexpr float kYardHalfWidth = 14;
inline constexpr float kWallHeight = 5.5f;

struct Pillar {
  float x, z;
};
inline constexpr float kColonnade = 9;  // from the middle
inline constexpr Pillar kPillars[] = {{-9, -9}, {-3, -9}, {3, -9}, {9, -9}, {-9, -3}, {9, -3},
                                      {-9, 3},  {9, 3},   {-9, 9}, {-3, 9}, {3, 9},   {9, 9}};
inline constexpr float kPillarRadius = 0.42f;
inline constexpr float kPillarHeight = 4.4f;

// In the middle, with the banner's pole on it.
inline constexpr float kPedestalRadius = 1.3f;
inline constexpr float kPedestalHeight = 0.5f;
inline constexpr float kPoleHeight = 5.6f;
inline constexpr float kBannerLength = 2.2f;

inline constexpr float kTargetRadius = 0.6f;
inline constexpr Vec3 kTargets[] = {{-6, 2.2f, -9}, {6, 2.6f, -9}, {9, 1.9f, 0},
                                    {9, 2.8f, 6},   {-9, 2.6f, 0}, {-9, 1.8f, 6}};

}  // namespace sample
