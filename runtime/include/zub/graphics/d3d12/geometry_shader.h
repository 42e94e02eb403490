// The primitives that only the guest has, made into strips of two triangles.
#pragma once

#include <cstdint>
#include <vector>

namespace zub::graphics::d3d12 {

enum class GeometryShaderKind : uint32_t {
  kNone,
  kPointList,      // sprites that face the screen
  kRectangleList,  // three corners of each
  kQuadList,
};

// What the shader has to know of the stages before and behind it.
struct GeometryShaderKey {
  GeometryShaderKind kind : 2;
  uint32_t interpolator_count : 5;
  uint32_t user_clip_plane_count : 3;
  uint32_t user_planes_cull : 1;  // they are cull distances, not clip distances
  uint32_t has_vertex_kill : 1;   // one more cull distance, behind those of the planes
  uint32_t has_point_size : 1;
  uint32_t has_sprite_coordinates : 1;
  // How the planes clip points. From 2 on, they clip at the sprite's corners and not at its centre;
  // with 3, they also cull there.
  uint32_t point_clip_mode : 2;
  uint32_t unused_16 : 16;
};
static_assert(sizeof(GeometryShaderKey) == sizeof(uint32_t));

// Replaces what `container` holds. There is no shader of the kind kNone.
void GenerateGeometryShader(GeometryShaderKey key, std::vector<uint32_t>& container);

}  // namespace zub::graphics::d3d12
