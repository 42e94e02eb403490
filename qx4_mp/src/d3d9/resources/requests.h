// What the renderer asks the resource tracker for. Addresses are physical, sizes in bytes.
#pragma once

#include <algorithm>
#include <cstdint>

#include "d3d9/guest_library.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

// A range of vertices or of indices.
struct ItemRange {
  // The range between two numbers, limited to those that an item can have.
  static ItemRange Between(int64_t first, int64_t end) {
    const auto limit = [](int64_t item) {
      return static_cast<uint32_t>(std::clamp<int64_t>(item, 0, UINT32_MAX));
    };
    return {limit(first), limit(end)};
  }
  uint32_t count() const { return end - first; }
  bool empty() const { return first >= end; }

  uint32_t first = 0;
  uint32_t end = 0;
};

struct VertexStreamDesc {
  uint32_t address = 0;
  uint32_t size = 0;
};

struct StreamBuffer {
  IDirect3DVertexBuffer9* buffer = nullptr;
  uint32_t vertex_count = 0;  // how many the guest's stream has
};

struct IndexBufferDesc {
  uint32_t address = 0;
  uint32_t size = 0;
  uint32_t index_size = 2;
};

struct IndexedVertices {
  IDirect3DIndexBuffer9* indices = nullptr;
  uint32_t first_index = 0;
  ItemRange vertices;  // that the drawn ones name
};

// A copy of the guest's surface object, from when the guest named it.
struct SurfaceDesc {
  uint32_t address = 0;  // a virtual one; 0: none
  GuestSurface object{};
};

// Where a resolve copies from and to. An empty rectangle is the whole source.
struct ResolveArea {
  RECT source{};
  POINT destination{};
};

}  // namespace qx4::d3d9
