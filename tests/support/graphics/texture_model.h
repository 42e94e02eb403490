// Guest texture memory in plain C++, block by block and bit by bit: what a load has to make of it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "texture_fetch.h"
#include "zub/graphics/resolution_scale.h"

namespace zub::test {

// Random bytes to fill guest memory with. `size` is a multiple of 8.
std::vector<uint8_t> Noise(size_t size, uint32_t seed);

struct TextureModel {
  GuestTexture texture;
  std::span<const uint8_t> base;  // guest memory from its two addresses on, or scaled memory
  std::span<const uint8_t> mips;
  graphics::ResolutionScale scale;
  bool decompresses = false;  // of formats whose blocks the host could keep
  bool is_signed_copy = false;

  // The host's bytes of a subresource, its rows without gaps.
  std::vector<uint8_t> Level(uint32_t level, uint32_t layer) const;
};

}  // namespace zub::test
