/*
 * Provides heaps of tiles as memory for reserved buffers, and turns lists of tile runs into the
 * sparse binds that map one onto the other. Pair cuts both lists into common pieces and appends a
 * bind for each to its TileMapping.
 */
#include "tiles.h"

#include <algorithm>

#include "device.h"
#include "diagnostics.h"

namespace platform::graphics {
namespace {

constexpr VkDeviceSize kTileSize = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;

// Widened to 64 bits before adding, so that a large first and count can't wrap around. A missing
// buffer contains no run.
bool IsInside(const TileRun& run, const Buffer* buffer) {
  return buffer && (VkDeviceSize{run.first} + run.count) * kTileSize <= buffer->size();
}

}  // namespace

TileHeap::TileHeap(Device& device, const D3D12_HEAP_DESC& desc) : device_(&device), desc_(desc) {}
TileHeap::~TileHeap() = default;

HRESULT TileHeap::Create(Device& device, const D3D12_HEAP_DESC& desc, ComPtr<TileHeap>* result) {
  constexpr D3D12_HEAP_FLAGS kBuffers = D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS;
  // The buffers-only flag combines several bits, so all of them are compared.
  if (!device.vulkan().abilities().reserved_buffers || desc.SizeInBytes == 0 ||
      desc.Properties.Type != D3D12_HEAP_TYPE_DEFAULT || (desc.Flags & kBuffers) != kBuffers) {
    Explain("heaps are default heaps for the tiles of buffers, and need tiled resources");
    return E_INVALIDARG;
  }
  ComPtr<TileHeap> heap = Make<TileHeap>(device, desc);
  heap->tiles_ = Buffer::CreateTiles(device.memory(), desc.SizeInBytes);
  if (!heap->tiles_) return E_OUTOFMEMORY;
  if (!(desc.Flags & D3D12_HEAP_FLAG_CREATE_NOT_ZEROED)) {
    device.Initialize({.buffer = heap->tiles_});
  }
  *result = std::move(heap);
  return S_OK;
}

// Regions {0, 3}, {8, 1} and ranges {4, 2}, {10, 2} give three binds: tiles 0-1 to 4-5, 2 to 10
// and 8 to 11. On false, binds may already hold some pieces.
bool TileMapping::Pair(std::span<const TileRun> regions, std::span<const TileRun> ranges) {
  TileRun range{};  // what is left of it
  for (TileRun region : regions) {
    if (!IsInside(region, buffer.get())) return false;
    while (region.count) {
      if (!range.count) {
        if (ranges.empty()) return false;
        range = ranges.front();
        ranges = ranges.subspan(1);
        if (!range.is_null && !IsInside(range, tiles.get())) return false;
        continue;
      }
      const UINT count = std::min(region.count, range.count);
      VkSparseMemoryBind& bind = binds.emplace_back(VkSparseMemoryBind{
          .resourceOffset = region.first * kTileSize, .size = count * kTileSize});
      // A bind without memory unmaps its tiles. Otherwise the heap's own offset is added, as it
      // may start inside a larger allocation.
      if (!range.is_null) {
        bind.memory = tiles->allocation().memory;
        bind.memoryOffset = tiles->allocation().offset + range.first * kTileSize;
      }
      for (TileRun* run : {&region, &range}) {
        run->first += count;
        run->count -= count;
      }
    }
  }
  // Tiles or ranges left over mean that the two numbers differ.
  return !range.count && ranges.empty();
}

}  // namespace platform::graphics
