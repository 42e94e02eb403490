// The guest's vertex streams in buffers of the device.
//
// Vertices are not watched. They are hashed once in each frame that uses them, and converted again
// when the hash has changed.
//
// A buffer begins with what its first draw needs, and grows once, to all that the stream holds: the
// surfaces of a large mesh would rebuild it one after the other. It never shrinks.
#pragma once

#include <cstdint>
#include <span>

#include "d3d9/resources/geometry/vertex_layout.h"
#include "d3d9/resources/requests.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

struct VertexBufferEntry {
  platform::ComPtr<IDirect3DVertexBuffer9> buffer;
  uint32_t bytes = 0;  // 0 until the buffer has been filled
  uint32_t vertex_count = 0;
  uint64_t content_hash = 0;
  uint64_t last_use_frame = 0;
  uint32_t upload_count = 0;
  bool dynamic = false;
};

class VertexBuffers {
 public:
  VertexBuffers(IDirect3DDevice9Ex& device, TrackerState& state) : device_(device), state_(state) {}

  StreamBuffer Get(const VertexStreamDesc& desc, uint32_t stream, const VertexLayout& layout,
                   uint32_t needed_vertices);
  void Evict(uint64_t oldest_kept_frame);

  VertexStreamDesc last_source() const { return last_source_; }
  SlotTable<VertexBufferEntry>& entries() { return entries_; }

 private:
  struct Vertices {
    uint32_t address;
    const VertexLayout& layout;
    uint32_t stream;
    uint32_t count;

    uint32_t source_stride() const { return layout.source_stride[stream]; }
    uint64_t host_bytes() const { return uint64_t{count} * layout.host_stride[stream]; }
    // All that the conversion reads. Empty when it is not there, or would become too much.
    std::span<const uint8_t> Source() const;
  };
  struct HashOfFrame {
    uint64_t stamp = 0;  // the frame + 1
    uint64_t hash = 0;
  };

  bool Validate(VertexBufferEntry& entry, const Vertices& vertices);
  uint64_t HashOnceAFrame(uint32_t address, std::span<const uint8_t> bytes);
  bool Create(VertexBufferEntry& entry, uint32_t bytes, bool dynamic);
  bool Fill(VertexBufferEntry& entry, const Vertices& vertices, std::span<const uint8_t> source);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  SlotTable<VertexBufferEntry> entries_;
  SlotTable<HashOfFrame> hashes_;  // several layouts may read one range
  VertexStreamDesc last_source_;
};

}  // namespace qx4::d3d9
