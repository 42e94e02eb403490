// The state of a draw that a translated shader has built in. Everything else reaches it through the
// system constants.
//
// Keys are compared and stored in files: bits without a name stay 0.
#pragma once

#include <cstdint>

#include "zub/graphics/host_vertex_shader_kind.h"

namespace zub::graphics {

enum class DepthStencilMode : uint32_t {
  kNormal,
  kEarlyHint,  // test before the shader runs, if nothing that it does forbids that
  // The shader brings its depth to the precision of the guest's 20e4 floats.
  kFloat24Truncating,
  kFloat24Rounding,
};

union ShaderModificationBits {
  struct Vertex {
    uint32_t interpolator_mask : 16;
    uint32_t user_clip_plane_count : 3;
    uint32_t user_clip_plane_cull : 1;  // the planes give cull distances, not clip distances
    uint32_t vertex_kill_cull : 1;      // a primitive goes when all its vertices are killed
    uint32_t output_point_size : 1;
    uint32_t dynamic_register_count : 8;
    uint32_t point_clip_mode : 2;  // for the geometry shader that makes points into sprites

    HostVertexShaderKind host_vertex_shader_kind : 4;
    uint32_t : 28;
  };

  struct Pixel {
    uint32_t interpolator_mask : 16;
    uint32_t centroid_mask : 16;

    uint32_t param_gen_enable : 1;
    uint32_t param_gen_register : 4;
    uint32_t param_gen_point : 1;
    uint32_t dynamic_register_count : 8;
    DepthStencilMode depth_stencil_mode : 2;
    uint32_t : 16;
  };

  explicit constexpr ShaderModificationBits(uint64_t key = 0) : value(key) {}

  uint64_t value;
  Vertex vertex;
  Pixel pixel;
};
static_assert(sizeof(ShaderModificationBits) == sizeof(uint64_t));

}  // namespace zub::graphics
