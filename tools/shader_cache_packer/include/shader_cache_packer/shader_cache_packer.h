// Packs shaders of model 3 into the cache of the title's Direct3D 9 renderer.
//
// Their text is that of tools/model3_assembler. Which constant register holds what depends on how
// many of the guest's a shader reads, so those that the renderer fills are written by name:
//
//   guest0 to guest255                  the guest's constants; a vertex shader that indexes them,
//   as in
//                                       guest8[a0.x], gets all of them and nothing else
//   view_scale, view_offset             for the position
//   alpha_reference, alpha_function     for the alpha test
//   texel_size0 to texel_size15         by sampler
//
// A shader's own `def`s belong above all of those: c200 is a good place to begin.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "d3d9/shader_cache_image.h"

namespace shader_cache_packer {

struct Twin {
  std::string name;                // for messages
  std::vector<uint8_t> microcode;  // as it lies in guest memory
  std::string text;                // empty: the shader has no translation
};

struct PackedCache {
  std::vector<uint8_t> compressed;
  size_t decompressed_size = 0;
  std::vector<qx4::d3d9::ShaderCacheEntry> index;
  std::vector<uint16_t> remaps;

  // A C++ file that brings it into a program.
  std::string Source() const;
};

// Throws std::runtime_error.
PackedCache Pack(std::span<const Twin> twins);

}  // namespace shader_cache_packer
