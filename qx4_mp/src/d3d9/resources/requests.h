// What the renderer asks the resource tracker for. Addresses are physical, sizes in bytes.
#pragma once

#include <cstdint>

#include "platform/d3d9.h"

namespace qx4::d3d9 {

struct VertexStreamDesc {
  uint32_t address = 0;
  uint32_t size = 0;
};

struct StreamBuffer {
  IDirect3DVertexBuffer9* buffer = nullptr;
  uint32_t vertex_count = 0;
};

struct IndexBufferDesc {
  uint32_t address = 0;
  uint32_t size = 0;
  uint32_t index_size = 2;
};

// Where a resolve copies from and to. An empty rectangle is the whole source.
struct ResolveArea {
  RECT source{};
  POINT destination{};
};

}  // namespace qx4::d3d9
