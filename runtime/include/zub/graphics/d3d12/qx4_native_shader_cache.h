// The title's shaders, compiled ahead of time, by the hash of their microcode.
//
// The cache comes with the guest program, like its code, and is unpacked at the first lookup. Its
// shaders read the guest's state in a layout of their own:
//
//   b0, space 4   the 256 float constants of the vertex shader
//   b1, space 4   those of the pixel shader
//   b2, space 4   PrecompiledShaderConstants
//   b3, space 4   the fetch constants (vertex shader)
//   t0, space 4   guest physical memory, raw (vertex shader)
//   t0 and on     every texture, by its index: in each of the spaces 0 to 3
//   s0 and on     every sampler, by its index: in space 3
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace zub::graphics::d3d12 {

// What a shader leaves to be decided for each draw: bits of its mask and of `flags` below.
inline constexpr uint32_t kSpecConstant0 = 1 << 0;
inline constexpr uint32_t kSpecConstantAlphaTest = 1 << 1;

struct PrecompiledShaderConstants {
  static constexpr uint32_t kFetchConstantCount = 16;

  // By xenos::DataDimension, then by fetch constant.
  std::array<std::array<uint32_t, kFetchConstantCount>, 4> texture_indices;
  std::array<uint32_t, kFetchConstantCount> sampler_indices;
  uint32_t bool_constants;  // the first 32
  std::array<uint32_t, 3> unused_144;
  float alpha_test_reference;
  uint32_t flags;
  uint32_t alpha_test_function;
  uint32_t vertex_index_endian;
  std::array<std::array<int32_t, 4>, 32> loop_constants;
  std::array<float, 3> ndc_scale;
  uint32_t unused_36c;
  std::array<float, 3> ndc_offset;
  uint32_t unused_37c;
};
static_assert(offsetof(PrecompiledShaderConstants, bool_constants) == 0x140);
static_assert(offsetof(PrecompiledShaderConstants, ndc_scale) == 0x360);
static_assert(sizeof(PrecompiledShaderConstants) == 896);

struct NativeDxilIndexEntry {
  uint64_t microcode_hash;  // XXH3-64 of the microcode as the guest holds it
  uint64_t offset;          // of the container, once unpacked
  uint64_t size;            // 0: no shader
  uint64_t unused_18[2];
  uint32_t spec_constant_mask;
  uint32_t unused_2c;
};
static_assert(sizeof(NativeDxilIndexEntry) == 48);

struct PrecompiledShaderCache {
  std::span<const uint8_t> compressed;  // one zstd frame
  size_t decompressed_size = 0;
  std::span<const NativeDxilIndexEntry> index;  // by rising hash
};

// A guest program that has a cache defines one static object of this type.
struct PrecompiledShaderCacheRegistrar {
  explicit PrecompiledShaderCacheRegistrar(const PrecompiledShaderCache& cache);
};

struct NativeDxilBlob {
  std::span<const uint8_t> container;
  uint32_t spec_constant_mask = 0;
};

// Any thread. Nothing also for a shader that the device cannot run.
std::optional<NativeDxilBlob> GetQx4NativeDxilBlob(uint64_t microcode_hash);

}  // namespace zub::graphics::d3d12
