// Pictures, and the textures that are made of them.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "graphics/objects.h"
#include "writer/files.h"

namespace sample::writer {

using Rgba = std::array<float, 4>;

// Its sides are powers of two.
struct Picture {
  // The painter gets the centres of the texels, from 0 to 1.
  static Picture Paint(uint32_t width, uint32_t height,
                       const std::function<Rgba(float u, float v)>& painter);
  Picture Halved() const;
  // Beyond the edges lie the edges' own texels.
  const Rgba& At(uint32_t x, uint32_t y) const;

  uint32_t width;
  uint32_t height;
  std::vector<Rgba> texels;
};

// Tiled, as the GPU reads it. Pictures with mips are square, and have at least 32 texels a side.
struct TextureData {
  Bytes base;
  Bytes mips;
  uint32_t last_level;
};
TextureData Encode(const Picture& picture, Format format, bool has_mips);

}  // namespace sample::writer
