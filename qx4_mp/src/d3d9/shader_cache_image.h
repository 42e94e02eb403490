// The title's shaders, translated to shader model 3 ahead of time, by the hash of their microcode.
//
// The cache comes with the guest program, like its code. With n the count of a shader's constants
// (256 when they are not remapped, otherwise `remap_count`, but at least 1), it reads:
//
//   c0 to c(n-1)         the guest's constants that its part of `remaps` names
//   vertex  c(n)         a scale and
//           c(n+1)       an offset, for the position: xyz * scale + w * offset
//   pixel   c(n).x       the reference of the alpha test
//           c(n+1).x     its function, from 0 (never) to 7 (always): the shader does the test
//           c(n+2+s).xy  1 / width and 1 / height of the texture of sampler s
//   s0 to s15            the textures of the guest's fetch constants of the same numbers
//
// Vertex inputs are found by the usages of the guest's vertex declaration.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace qx4::d3d9 {

struct ShaderCacheEntry {
  static constexpr uint32_t kPixelShader = 1 << 0;
  static constexpr uint32_t kNotRemapped = 1 << 1;  // host constant i is guest constant i
  static constexpr uint32_t kNoRendererConstants = 1 << 2;

  uint64_t hash;    // XXH3-64 of the microcode as the guest holds it
  uint32_t offset;  // of the tokens, in bytes, once unpacked
  uint32_t size;    // 0: no shader
  uint32_t remap_start;
  uint32_t remap_count;
  uint32_t flags;
  uint32_t reserved;
};
static_assert(sizeof(ShaderCacheEntry) == 32);

struct ShaderCacheImage {
  std::span<const uint8_t> compressed;  // one zstd frame
  size_t decompressed_size = 0;
  std::span<const ShaderCacheEntry> index;  // by rising hash
  std::span<const uint16_t> remaps;         // numbers of guest constants, rising for each shader
};

inline constinit ShaderCacheImage registered_shader_cache;

// A guest program that has a cache defines one static object of this type.
struct ShaderCacheRegistrar {
  explicit ShaderCacheRegistrar(const ShaderCacheImage& image) { registered_shader_cache = image; }
};

}  // namespace qx4::d3d9
