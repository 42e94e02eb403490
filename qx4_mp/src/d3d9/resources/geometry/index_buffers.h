// The guest's indices in buffers of the device.
#pragma once

#include <cstdint>
#include <optional>

#include "d3d9/resources/geometry/array_copy.h"
#include "d3d9/resources/primitives.h"
#include "d3d9/resources/requests.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

// Writes the items' indices in the host's byte order, or the list that stands for strips.
void ConvertIndices(uint8_t* indices, const uint8_t* source, ItemRange items, uint32_t index_size,
                    const std::optional<SplitStrips>& strips);

class IndexBuffers {
 public:
  IndexBuffers(IDirect3DDevice9Ex& device, TrackerState& state) : device_(device), state_(state) {}

  IndexedVertices Get(const IndexBufferDesc& desc, ItemRange drawn,
                      const std::optional<SplitStrips>& strips);
  void Evict();

  size_t size() const { return entries_.size(); }

 private:
  struct Entry : ArrayCopy<IDirect3DIndexBuffer9> {
    uint64_t contents = 0;  // a number that only these have
  };

  platform::ComPtr<IDirect3DIndexBuffer9> Create(uint64_t bytes, uint32_t index_size);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  SlotTable<Entry> entries_;
  SlotTable<ItemRange> vertices_;  // the vertices that are named, by contents and drawn range
  uint64_t last_contents_ = 0;
};

}  // namespace qx4::d3d9
