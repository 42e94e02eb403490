// The memory behind reserved buffers: heaps of tiles, and which tile lies where.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "com_object.h"
#include "gpu_memory.h"

namespace platform::graphics {

class Device;

class TileHeap final : public NamedObject<ID3D12Heap> {
 public:
  static HRESULT Create(Device& device, const D3D12_HEAP_DESC& desc, ComPtr<TileHeap>* heap);

  TileHeap(Device& device, const D3D12_HEAP_DESC& desc);

  D3D12_HEAP_DESC GetDesc() override { return desc_; }

  const std::shared_ptr<Buffer>& tiles() const { return tiles_; }

 private:
  ~TileHeap() override;

  ComPtr<Device> device_;
  D3D12_HEAP_DESC desc_;
  std::shared_ptr<Buffer> tiles_;
};

// Tiles that follow each other, in a buffer or in a heap.
struct TileRun {
  UINT first;
  UINT count;
  bool is_null = false;  // of no heap: these unmap
};

// One call of UpdateTileMappings, for the queue's thread.
struct TileMapping {
  std::shared_ptr<Buffer> buffer;
  std::shared_ptr<Buffer> tiles;
  std::vector<VkSparseMemoryBind> binds;

  // The tiles of the buffer's regions get those of the heap's ranges, one after the other. False
  // when any is outside, or the two differ in their number.
  bool Pair(std::span<const TileRun> regions, std::span<const TileRun> ranges);
};

}  // namespace platform::graphics
