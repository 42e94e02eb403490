// What the registers mean for one draw, in the terms of a host's graphics device.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "zub/graphics/register_file.h"
#include "zub/graphics/resolution_scale.h"

namespace zub::graphics {
class Shader;
}

namespace zub::graphics::draw_util {

bool IsTessellated(const RegisterFile& regs);
// Whether the draw's primitives have faces, to cull and to tell apart.
bool IsPrimitivePolygonal(const RegisterFile& regs);
bool IsPrimitiveLine(const RegisterFile& regs);
bool IsPrimitivePoint(const RegisterFile& regs);

bool CanRasterize(const RegisterFile& regs, bool polygonal);

// RB_DEPTHCONTROL without what has no effect.
reg::DepthControl GetEffectiveDepthControl(const RegisterFile& regs);

// The host has one offset for both faces: that of the front, unless it has none or is culled.
struct PolygonOffset {
  float scale = 0;
  float offset = 0;
};
PolygonOffset GetPolygonOffset(const RegisterFile& regs, bool polygonal);

// Whether the analysed pixel shader has any effect.
bool PixelShaderRequired(const Shader& shader, const RegisterFile& regs, bool count_memory_export);

// RB_COLOR_MASK for the targets that the shader writes, a bit each. Components that a format lacks
// count as written when any other is, so that the host need not keep them.
uint32_t GetEffectiveColorMask(const RegisterFile& regs, uint32_t written_targets);

// What is added to the positions of vertices.
reg::WindowOffset GetVertexWindowOffset(const RegisterFile& regs);

// From clip space to pixels and depth, for X, Y and Z. Terms that are switched off change nothing.
struct GuestViewport {
  std::array<float, 3> scale;
  std::array<float, 3> offset;
};
GuestViewport GetGuestViewport(const RegisterFile& regs);

struct HostViewportOptions {
  ResolutionScale scale;
  bool negate_y = false;
  uint32_t x_limit = 0;  // the largest coordinates of a host viewport
  uint32_t y_limit = 0;
  bool allow_reversed_depth = false;
  reg::DepthControl depth_control{};  // without what has no effect
  bool convert_z_to_float24 = false;
  bool float24_in_half_range = false;  // the host keeps 0 to 2 as 0 to 1
  bool pixel_shader_writes_depth = false;
};

// The host's viewport lies on whole pixels inside its limits. The vertex shader makes up for the
// difference to the guest's, with a transform after the division by W.
struct HostViewport {
  uint32_t left;  // scaled pixels
  uint32_t top;
  uint32_t width;
  uint32_t height;
  float z_min;
  float z_max;
  std::array<float, 3> ndc_scale;
  std::array<float, 3> ndc_offset;
};
HostViewport ComputeHostViewport(const RegisterFile& regs, const HostViewportOptions& options);

// What the window's and the screen's scissor have in common. It may be negative, or inside out.
struct ScissorBounds {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
};
ScissorBounds GetScissorBounds(const RegisterFile& regs);

// A rectangle in guest pixels, not scaled.
struct ScissorRect {
  uint32_t left;
  uint32_t top;
  uint32_t width;
  uint32_t height;

  bool operator==(const ScissorRect&) const = default;
};
ScissorRect ComputeScissor(const RegisterFile& regs, bool clamp_to_surface_pitch);

struct MemExportRange {
  uint32_t base;  // words
  uint32_t size;  // bytes

  bool operator==(const MemExportRange&) const = default;
};
// Adds the memory that the analysed shader's streams can write.
void AddMemExportRanges(const RegisterFile& regs, const Shader& shader,
                        std::vector<MemExportRange>& ranges);

}  // namespace zub::graphics::draw_util
