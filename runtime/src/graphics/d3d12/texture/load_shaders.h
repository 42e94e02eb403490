// The compute shaders that turn guest texture data into rows of the host's.
#pragma once

#include <cstdint>
#include <span>

#include "host_formats.h"

namespace zub::graphics::d3d12 {

struct LoadShaderInfo {
  // Software drivers run eight threads of a row at once.
  static constexpr uint32_t kGroupWidth = 8;
  static constexpr uint32_t kGroupHeight = 16;
  static constexpr uint32_t kDestinationElementLog2 = 4;

  LoadShaderIndex index;
  uint32_t guest_block_size_log2;
  uint32_t host_block_size;  // what a guest block becomes in one row
  std::span<const uint32_t> code;
  std::span<const uint32_t> scaled_code;  // of those whose data a resolve can write

  // A unit: as many blocks of a row as follow each other in a tiled texture.
  uint32_t source_element_log2() const { return guest_block_size_log2 == 0 ? 3 : 4; }
  // Two units.
  uint32_t blocks_per_thread() const { return 2 << source_element_log2() >> guest_block_size_log2; }
};

std::span<const LoadShaderInfo> AllLoadShaders();

// The root constants of the load shaders.
struct LoadConstants {
  uint32_t is_tiled : 1;
  uint32_t is_3d : 1;
  xenos::Endian endian : 2;
  uint32_t scale_x : 3;
  uint32_t scale_y : 3;
  uint32_t unused : 22;

  uint32_t guest_offset;
  uint32_t guest_pitch;  // blocks when tiled, else bytes
  uint32_t guest_rows_per_slice;
  uint32_t size_blocks[3];  // scaled
  uint32_t host_offset;
  uint32_t host_pitch;
  uint32_t height_texels;
};
static_assert(sizeof(LoadConstants) == 10 * sizeof(uint32_t));

}  // namespace zub::graphics::d3d12
