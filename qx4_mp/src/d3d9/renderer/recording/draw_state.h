// All that one draw depends on, copied out of the guest's device, so that the guest may go on
// before it is executed.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "d3d9/guest_library.h"
#include "d3d9/resources/resource_tracker.h"

namespace qx4::d3d9 {

struct ShaderRecord;

// The values of a shader's constants, in the frame's arena. Two with the same number have the same
// values.
struct GuestConstantValues {
  uint64_t number = 0;
  std::span<const Vector> values;
};

// The guest's transform from clip space to pixels, for x, y and z.
struct ViewportTransform {
  std::array<float, 3> scale;
  std::array<float, 3> offset;
  bool clip_disabled;  // primitives may leave the viewport, so the shader has to apply all of it
};

// What the guest's call says. Without indices, `start` and `count` are those of vertices.
struct DrawRange {
  xenos::PrimitiveType primitive_type;
  int32_t base_vertex = 0;
  uint32_t start = 0;
  uint32_t count = 0;
};

struct DrawStateSnapshot {
  struct Shader {
    uint32_t object = 0;
    uint32_t variant = 0;
    const ShaderRecord* record = nullptr;
    GuestConstantValues constants;
  };

  // Copies all but the shaders' records and constants, and the key.
  DrawStateSnapshot(const GuestDevice& device, const DrawRange& range);

  uint32_t vs_object() const { return shaders[kVertexStage].object; }
  uint32_t ps_object() const { return shaders[kPixelStage].object; }
  TextureFetchDesc texture(uint32_t sampler) const {
    return DecodeTextureFetch(texture_fetch[sampler]);
  }
  VertexStreamDesc stream(uint32_t index) const;
  bool blend_enabled() const;
  // Only for a draw with indices.
  std::optional<SplitStrips> split_strips() const;

  DrawRange range;
  std::array<TextureFetchWords, kSamplerCount> texture_fetch;
  std::array<GuestVertexFetch, kStreamCount> vertex_fetch;
  PerStage<Shader> shaders;  // without a vertex shader's record the draw is dropped
  IndexBufferDesc indices;
  uint32_t reset_index;  // `cull` says whether it counts
  uint32_t vertex_declaration;
  StreamStrides stream_strides;
  ViewportTransform viewport;
  reg::DepthControl depth;
  reg::BlendControl blend;
  reg::SetupModeControl cull;
  reg::ColorControl alpha_test;
  float alpha_reference;
  uint32_t color_mask;
  // Identifies the surface that is drawn, from frame to frame. 0 without an index buffer's range.
  uint64_t draw_key = 0;
};

ViewportTransform ReadViewportTransform(const GuestDevice& device);
uint64_t DrawKeyOf(const DrawStateSnapshot& draw);

}  // namespace qx4::d3d9
