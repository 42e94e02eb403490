#include "d3d9/resources/geometry/index_buffers.h"

#include <xxhash.h>

#include <algorithm>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/wild_range.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"

namespace qx4::d3d9 {
namespace {

constexpr size_t kMostKnownDraws = 1 << 16;

template <class Index>
ItemRange NamedVertices(const uint8_t* source, ItemRange drawn) {
  uint32_t lowest = UINT32_MAX, highest = 0;
  for (uint32_t i = drawn.first; i < drawn.end; ++i) {
    const uint32_t index = zub::LoadBig<Index>(source + i * sizeof(Index));
    lowest = std::min(lowest, index);
    highest = std::max(highest, index);
  }
  return {lowest, std::max(highest, highest + 1)};
}

}  // namespace

void SwapIndices(uint8_t* indices, const uint8_t* source, size_t count, uint32_t index_size) {
  (index_size == 4 ? zub::SwapCopy32Unaligned : zub::SwapCopy16Unaligned)(indices, source, count);
}

IndexedVertices IndexBuffers::Get(const IndexBufferDesc& desc, ItemRange drawn) {
  const uint32_t size = desc.index_size;
  const uint32_t available = desc.size / size;
  drawn.end = std::min(drawn.end, available);
  if (!desc.address || drawn.empty()) return {};
  const uint8_t* const source = GuestPhysicalToHost(desc.address, uint64_t{drawn.end} * size);
  if (!source) {
    ReportWildRange("indices", desc.address, desc.size);
    return {};
  }
  Entry& entry = entries_.FindOrInsert(HashCombine(desc.address, desc.size, size));
  const auto create = [&](uint32_t count) { return Create(count, size); };
  if (!entry.MakeRoom(drawn.end, available, create)) return {};

  const auto hash = [&](ItemRange items) {
    return XXH3_64bits(source + items.first * size, items.count() * size);
  };
  const auto convert = [&](ItemRange items, uint8_t* indices) {
    entry.contents = ++last_contents_;
    SwapIndices(indices, source + items.first * size, items.count(), size);
  };
  if (!entry.Update(drawn, size, state_.frame, hash, convert)) return {};

  const uint64_t key = HashCombine(entry.contents, drawn.first, drawn.end);
  const ItemRange* vertices = vertices_.Find(key);
  if (!vertices) {
    const auto named = size == 4 ? NamedVertices<uint32_t> : NamedVertices<uint16_t>;
    vertices = &(vertices_.FindOrInsert(key) = named(source, drawn));
  }
  return {entry.buffer(), *vertices};
}

platform::ComPtr<IDirect3DIndexBuffer9> IndexBuffers::Create(uint32_t count, uint32_t index_size) {
  platform::ComPtr<IDirect3DIndexBuffer9> buffer;
  if (FAILED(device_.CreateIndexBuffer(count * index_size, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY,
                                       index_size == 4 ? D3DFMT_INDEX32 : D3DFMT_INDEX16,
                                       D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(),
                                       nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateIndexBuffer({} bytes) failed", count * index_size);
  }
  return buffer;
}

void IndexBuffers::Evict() {
  entries_.EraseIf([&](const Entry& entry) { return entry.IsUnused(state_.frame); });
  // The table of known draws has no other limit: indices that change every frame add to it without
  // end.
  if (vertices_.size() > kMostKnownDraws) vertices_ = {};
}

}  // namespace qx4::d3d9
