// The stage of the host's pipeline that a guest vertex shader becomes.
#pragma once

#include <cstdint>

namespace zub::graphics {

enum class HostVertexShaderKind : uint32_t {
  kVertex = 0,

  // Domain shaders, which are given the indices of the control points or that of the patch.
  kLineDomainPerControlPoint = 1,
  kLineDomainPerPatch = 2,
  kTriangleDomainPerControlPoint = 3,
  kTriangleDomainPerPatch = 4,
  kQuadDomainPerControlPoint = 5,
  kQuadDomainPerPatch = 6,

  // Vertex shaders that make the corners, for a host without geometry shaders.
  kPointListAsStrips = 9,
  kRectangleListAsStrips = 10,
};

constexpr bool IsExpandedToStrips(HostVertexShaderKind kind) {
  return kind == HostVertexShaderKind::kPointListAsStrips ||
         kind == HostVertexShaderKind::kRectangleListAsStrips;
}

constexpr bool IsDomainShaderKind(HostVertexShaderKind kind) {
  return kind >= HostVertexShaderKind::kLineDomainPerControlPoint &&
         kind <= HostVertexShaderKind::kQuadDomainPerPatch;
}

}  // namespace zub::graphics
