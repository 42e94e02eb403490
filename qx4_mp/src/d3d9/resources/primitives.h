// The guest's primitives as Direct3D 9 knows them.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/d3d9.h"
#include "zub/graphics/xenos.h"

namespace qx4::d3d9 {

// 0 for primitives that Direct3D 9 does not have.
constexpr D3DPRIMITIVETYPE MapPrimitiveType(zub::graphics::xenos::PrimitiveType type) {
  using enum zub::graphics::xenos::PrimitiveType;
  switch (type) {
    case kPointList:
      return D3DPT_POINTLIST;
    case kLineList:
      return D3DPT_LINELIST;
    case kLineStrip:
      return D3DPT_LINESTRIP;
    case kTriangleList:
      return D3DPT_TRIANGLELIST;
    case kTriangleFan:
      return D3DPT_TRIANGLEFAN;
    case kTriangleStrip:
      return D3DPT_TRIANGLESTRIP;
    default:
      return {};
  }
}

constexpr uint32_t PrimitiveCount(zub::graphics::xenos::PrimitiveType type, uint32_t vertices) {
  using enum zub::graphics::xenos::PrimitiveType;
  switch (type) {
    case kPointList:
      return vertices;
    case kLineList:
      return vertices / 2;
    case kLineStrip:
      return vertices < 1 ? 0 : vertices - 1;
    case kTriangleList:
      return vertices / 3;
    case kTriangleFan:
    case kTriangleStrip:
      return vertices < 2 ? 0 : vertices - 2;
    default:
      return 0;
  }
}

// Strips or fans that end at a certain index, behind which the next one begins. Direct3D 9 has no
// such index, so they become a list: each index stands for the primitive that it completes, or for
// one without extent.
struct SplitStrips {
  static constexpr bool CanBeSplit(zub::graphics::xenos::PrimitiveType type) {
    using enum zub::graphics::xenos::PrimitiveType;
    return type == kLineStrip || type == kTriangleFan || type == kTriangleStrip;
  }

  uint32_t corners() const {
    return type == zub::graphics::xenos::PrimitiveType::kLineStrip ? 2 : 3;
  }
  bool EndAt(uint32_t index) const {
    return (index & zub::graphics::xenos::kVertexIndexMask) == end_index;
  }

  zub::graphics::xenos::PrimitiveType type;
  uint32_t end_index;
};

struct Primitives {
  D3DPRIMITIVETYPE type;
  uint32_t count;
};

inline Primitives PrimitivesOf(zub::graphics::xenos::PrimitiveType type, uint32_t vertices,
                               const std::optional<SplitStrips>& strips = {}) {
  if (!strips) return {MapPrimitiveType(type), PrimitiveCount(type, vertices)};
  return {strips->corners() == 2 ? D3DPT_LINELIST : D3DPT_TRIANGLELIST, vertices};
}

}  // namespace qx4::d3d9
