// The guest's indices in buffers of the device, checked by their hash as vertices are.
#pragma once

#include <cstdint>
#include <vector>

#include "d3d9/resources/requests.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

void SwapIndices(uint8_t* indices, const uint8_t* source, size_t count, uint32_t index_size);

struct IndexBufferEntry {
  platform::ComPtr<IDirect3DIndexBuffer9> buffer;
  uint64_t content_hash = 0;
  uint64_t last_use_frame = 0;
  std::vector<uint8_t> cpu_copy;  // of what the buffer holds; empty until it has been filled
};

class IndexBuffers {
 public:
  IndexBuffers(IDirect3DDevice9Ex& device, TrackerState& state) : device_(device), state_(state) {}

  IDirect3DIndexBuffer9* Get(const IndexBufferDesc& desc);
  uint32_t MaxIndex(const IndexBufferDesc& desc, uint32_t start, uint32_t count);
  void Evict(uint64_t oldest_kept_frame);

  size_t size() const { return entries_.size(); }

 private:
  bool Fill(IndexBufferEntry& entry, const IndexBufferDesc& desc, const uint8_t* source);

  IDirect3DDevice9Ex& device_;
  TrackerState& state_;
  SlotTable<IndexBufferEntry> entries_;
  SlotTable<uint32_t> max_index_memo_;
};

}  // namespace qx4::d3d9
