// The player's wish for sharp floors, which holds for every renderer.
#pragma once

#include "zub/graphics/pipeline/texture/flags.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics {

struct GuestFiltering {
  xenos::TextureFilter mag, min, mip;
  xenos::AnisoFilter anisotropy;
  bool has_mips;
};

// The wish is for surfaces, not for tables and pictures that are read texel by texel.
inline xenos::AnisoFilter ChooseAnisotropy(const GuestFiltering& guest) {
  using enum xenos::TextureFilter;
  const bool is_surface =
      guest.mag == kLinear && guest.min == kLinear && guest.mip <= kLinear && guest.has_mips;
  const auto forced = static_cast<xenos::AnisoFilter>(FLAGS(anisotropic_override));
  return is_surface && forced <= xenos::AnisoFilter::kMax16To1 ? forced : guest.anisotropy;
}

}  // namespace zub::graphics
