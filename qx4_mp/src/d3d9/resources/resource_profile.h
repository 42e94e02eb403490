// What the tracker measures while the frame profiler is on. The renderer reports and zeroes it.
#pragma once

#include <cstdint>

namespace qx4::d3d9 {

struct ResourceProfile {
  struct Textures {
    uint64_t lookup_ns, upload_ns, rebuilds;
    uint64_t stage_ns, decode_ns, mipgen_ns, commit_ns;
    uint64_t because_new, because_layout, because_dirty, because_zero;
    uint64_t decoded_bytes;
  };
  struct VertexBuffers {
    uint64_t fast_ns, check_ns, fill_ns;
    uint64_t calls, checks, fills, checked_bytes, filled_bytes, dynamic_fills;
  };
  struct LargestTextures {
    uint64_t calls, without_draw_key, fresh, adopted, equal, equal_same, equal_other, substituted;
  };

  Textures textures{};
  VertexBuffers vertex_buffers{};
  LargestTextures largest_textures{};
};

}  // namespace qx4::d3d9
