// The guest's primitives as Direct3D 9 knows them.
#pragma once

#include <cstdint>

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

}  // namespace qx4::d3d9
