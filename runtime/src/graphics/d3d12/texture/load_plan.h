// Where a load puts a texture's levels in the scratch buffer.
//
// The guest stores a level by itself, or several together in the packed tail. What it stores
// together is loaded together, as one picture, and each level is a box of that. Of 64x64 texels,
// for example, level 1 is stored alone, and 2 to 6 are boxes of one picture, level 2 at (16, 0).
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "load_shaders.h"
#include "texture.h"

namespace zub::graphics::d3d12 {

class LoadPlan {
 public:
  struct StoredLevel {
    TextureCache::Part part;
    const texture_layout::GuestLevelLayout* guest;
    uint32_t guest_offset;  // in the part

    D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint;  // of the first layer
    uint32_t columns;                              // guest blocks
    uint32_t rows;
    uint64_t layer_size;
  };
  struct Level {
    uint32_t number;
    uint32_t stored;  // an index
    D3D12_BOX box;
  };

  LoadPlan(const D3D12Texture& texture, TextureCache::Parts parts, const LoadShaderInfo& shader,
           ResolutionScale scale);

  std::span<const StoredLevel> stored_levels() const { return {stored_.data(), stored_count_}; }
  std::span<const Level> levels() const { return {levels_.data(), level_count_}; }
  uint64_t size() const { return size_; }

 private:
  void AddLevel(const D3D12Texture& texture, uint32_t number, ResolutionScale scale);
  void Place(StoredLevel& stored, const D3D12Texture& texture, const LoadShaderInfo& shader);

  std::array<StoredLevel, texture_layout::kMaxLevels> stored_;
  std::array<Level, texture_layout::kMaxLevels> levels_;
  uint32_t stored_count_ = 0;
  uint32_t level_count_ = 0;
  uint64_t size_ = 0;
};

}  // namespace zub::graphics::d3d12
