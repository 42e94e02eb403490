// How large the texels of each guest format are.
#pragma once

#include <cstdint>

#include "zub/graphics/xenos.h"

namespace zub::graphics {

enum class TextureFormatKind : uint32_t {
  kPlain,        // resolves and memory exports can write it
  kSpecial,      // single texels too, but they cannot
  kBlockPacked,  // several texels share a block
};

struct TextureFormatTraits {
  xenos::TextureFormat format;
  const char* name;
  TextureFormatKind kind;
  uint32_t block_width;
  uint32_t block_height;
  uint32_t bits_per_texel;

  constexpr uint32_t bytes_per_block() const {
    return block_width * block_height * bits_per_texel / 8;
  }
};

const TextureFormatTraits& GetTextureFormatTraits(xenos::TextureFormat format);

}  // namespace zub::graphics
