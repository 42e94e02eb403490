// How the registers tell a draw of the title's scene from others.
#pragma once

#include "zub/graphics/register_file.h"
#include "zub/title/scene.h"

namespace zub::graphics {

namespace scene = title::scene;

template <class TargetInfo>
constexpr bool HasBase(TargetInfo info, uint32_t base_tile) {
  return info.base_tile == base_tile && !info.base_bit_11;
}

inline bool DrawsSceneComposite(const RegisterFile& regs, uint32_t color_mask) {
  return regs.Get<reg::SurfaceInfo>().pitch == scene::kPitch &&
         HasBase(regs.GetColorInfo(0), scene::kCompositeBaseTile) &&
         (color_mask & scene::kCompositeColorMask) == scene::kCompositeColorMask;
}

}  // namespace zub::graphics
