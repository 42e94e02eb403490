// Where the title draws its scene, for the workarounds and probes that look out for it.
#pragma once

#include <cstdint>

#include "zub/graphics/register_file.h"

namespace zub::graphics::title_scene {

inline constexpr uint32_t kWidth = 1024;
inline constexpr uint32_t kHeight = 600;
inline constexpr uint32_t kPitch = 1040;

inline constexpr uint32_t kDepthBaseTile = 0x431;

// The target in which it is put together, without alpha.
inline constexpr uint32_t kCompositeBaseTile = 0x62;
inline constexpr uint32_t kCompositeColorMask = 0b111;

template <class TargetInfo>
constexpr bool HasBase(TargetInfo info, uint32_t base_tile) {
  return info.base_tile == base_tile && !info.base_bit_11;
}

inline bool DrawsComposite(const RegisterFile& regs, uint32_t color_mask) {
  return regs.Get<reg::SurfaceInfo>().pitch == kPitch &&
         HasBase(regs.GetColorInfo(0), kCompositeBaseTile) &&
         (color_mask & kCompositeColorMask) == kCompositeColorMask;
}

}  // namespace zub::graphics::title_scene
