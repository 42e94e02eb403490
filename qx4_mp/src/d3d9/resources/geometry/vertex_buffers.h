// The guest's vertex streams in buffers of the device.
#pragma once

#include <cstdint>

#include "d3d9/resources/geometry/array_copy.h"
#include "d3d9/resources/geometry/vertex_layout.h"
#include "d3d9/resources/requests.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

// Holds references to the device and the state, so both must outlive it.
class VertexBuffers {
 public:
  VertexBuffers(IDirect3DDevice9Ex& device, TrackerState& state) : device_(device), state_(state) {}

  // Returns an empty StreamBuffer when the stream is out of range or has no stride or address,
  // when no whole vertex is left to draw, or when memory or a buffer cannot be had.
  StreamBuffer Get(const VertexStreamDesc& desc, uint32_t stream, const VertexLayout& layout,
                   ItemRange drawn);
  void Evict();

  // The stream that the last draw read.
  VertexStreamDesc last_source() const { return last_source_; }
  size_t size() const { return entries_.size(); }
  // visit(bytes), for each buffer.
  template <class Visit>
  void ForEachBuffer(Visit visit) {
    entries_.ForEach([&](uint64_t, const Entry& entry) { visit(entry.bytes()); });
  }

 private:
  struct Entry : ArrayCopy<IDirect3DVertexBuffer9> {
    // The capacity counts vertices and the stride is the host's, so this is the size on the
    // device, not in guest memory.
    uint32_t bytes() const { return capacity() * stride; }

    uint32_t stride = 0;
  };

  platform::ComPtr<IDirect3DVertexBuffer9> Create(uint64_t bytes);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  SlotTable<Entry> entries_;
  // Calls of Get that fail before the guest address is resolved leave the previous value.
  VertexStreamDesc last_source_;
};

}  // namespace qx4::d3d9
