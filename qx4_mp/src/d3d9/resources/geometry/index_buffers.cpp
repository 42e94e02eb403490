/*
 * Turns the guest's big-endian indices into host index buffers and finds which vertices a draw
 * names. Get cuts the draw to what the guest's buffer holds, picks an entry by hash, then calls
 * MakeRoom, Read and Write on it in that order. Write calls back to ConvertIndices, which swaps
 * bytes or writes a list in place of strips. Each conversion gives the entry a new contents
 * number, and the named vertices are cached by that number and the drawn range, so changed indices
 * are scanned again.
 */
#include "d3d9/resources/geometry/index_buffers.h"

#include <algorithm>
#include <utility>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/wild_range.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"

namespace qx4::d3d9 {
namespace {

constexpr size_t kMostKnownDraws = 1 << 16;

template <class Index>
Index IndexAt(const uint8_t* source, uint32_t position) {
  return zub::LoadBig<Index>(source + position * sizeof(Index));
}

template <class Index>
ItemRange NamedVertices(const uint8_t* source, ItemRange drawn,
                        const std::optional<SplitStrips>& strips) {
  // A draw that holds nothing but strip ends leaves both values as they are here, and the result
  // is {UINT32_MAX, 1}, whose first lies above its end.
  uint32_t lowest = UINT32_MAX, highest = 0;
  for (uint32_t i = drawn.first; i < drawn.end; ++i) {
    const uint32_t index = IndexAt<Index>(source, i);
    // An end marker names no vertex. Counting 0xFFFF as one would stretch the range to 65536
    // vertices.
    if (strips && strips->EndAt(index)) continue;
    lowest = std::min(lowest, index);
    highest = std::max(highest, index);
  }
  // The end is one past the highest index. For 0xFFFFFFFF the sum wraps to 0, and the max then
  // keeps 0xFFFFFFFF.
  return {lowest, std::max(highest, highest + 1)};
}

// Each source position yields exactly one primitive, even where none is complete. So the output of
// position i depends on i alone, and a part of the items can be converted again without moving the
// rest.
template <class Index>
void ListPrimitives(Index* corner, const uint8_t* source, ItemRange items,
                    const SplitStrips& strips) {
  const auto index = [&](uint32_t position) { return IndexAt<Index>(source, position); };
  // The items may begin in the middle of a strip. Its start is needed for the centre of a fan and
  // for the winding of a strip's triangles, so the search goes back to the previous end marker or
  // to position 0.
  uint32_t first = items.first;  // of the strip
  while (first && !strips.EndAt(index(first - 1))) --first;
  const uint32_t corners = strips.corners();
  for (uint32_t i = items.first; i < items.end; ++i, corner += corners) {
    if (strips.EndAt(index(i))) first = i + 1;
    // Too few indices since the strip began, or an end marker itself. With three corners and a
    // strip from 0, positions 0 and 1 become the degenerate 0, 0, 0 and position 2 gives the first
    // triangle.
    if (i + 1 < first + corners) {
      std::fill_n(corner, corners, Index{});
      continue;
    }
    corner[corners - 1] = index(i);
    corner[corners - 2] = index(i - 1);
    if (corners == 2) continue;
    corner[0] = index(strips.type == xenos::PrimitiveType::kTriangleFan ? first : i - 2);
    // Every other triangle of a strip is turned around.
    if (strips.type == xenos::PrimitiveType::kTriangleStrip && (i - first) % 2) {
      std::swap(corner[0], corner[1]);
    }
  }
}

}  // namespace

// `source` is the start of the whole array, while `indices` is where the first of `items` goes.
// For strips, indices in front of items.first may be read too.
void ConvertIndices(uint8_t* indices, const uint8_t* source, ItemRange items, uint32_t index_size,
                    const std::optional<SplitStrips>& strips) {
  if (!strips) {
    const auto swap = index_size == 4 ? zub::SwapCopy32Unaligned : zub::SwapCopy16Unaligned;
    swap(indices, source + items.first * index_size, items.count());
  } else if (index_size == 4) {
    ListPrimitives(reinterpret_cast<uint32_t*>(indices), source, items, *strips);
  } else {
    ListPrimitives(reinterpret_cast<uint16_t*>(indices), source, items, *strips);
  }
}

IndexedVertices IndexBuffers::Get(const IndexBufferDesc& desc, ItemRange drawn,
                                  const std::optional<SplitStrips>& strips) {
  const uint32_t size = desc.index_size;
  uint32_t available = desc.size / size;
  drawn.end = std::min(drawn.end, available);
  if (!desc.address || drawn.empty()) return {};
  // The range is checked from the start of the array, not from the first drawn index, because
  // items are addressed from there.
  GuestArray array{GuestPhysicalToHost(desc.address, uint64_t{drawn.end} * size), size};
  if (!array.items) {
    ReportWildRange("indices", desc.address, desc.size);
    return {};
  }
  uint64_t key = HashCombine(desc.address, desc.size, size);
  uint32_t host_size = size;
  if (strips) {
    // Which way a triangle faces depends on where the draw begins.
    key = HashCombine(key, drawn.first, static_cast<uint32_t>(strips->type), strips->end_index);
    host_size *= strips->corners();
    // The array now starts at the draw, so the search for a strip's start cannot go behind it. A
    // draw of {6, 20} becomes {0, 14}, and `available` shrinks by the same 6.
    array.items += drawn.first * size;
    available -= drawn.first;
    drawn = {0, drawn.count()};
  }
  Entry& entry = entries_.FindOrInsert(key);
  const auto create = [&](uint32_t count) { return Create(count * host_size, size); };
  if (!entry.MakeRoom(drawn.end, available, array, create)) return {};
  entry.Read(drawn, array, state_.frame);
  const auto convert = [&](ItemRange items, const uint8_t* from, uint8_t* indices) {
    // A fresh number makes the ranges cached for the earlier contents unreachable, so they cannot
    // be taken for those of the new indices.
    entry.contents = ++last_contents_;
    ConvertIndices(indices, from, items, size, strips);
  };
  if (!entry.Write(drawn, host_size, convert)) return {};

  const uint64_t drawn_key = HashCombine(entry.contents, drawn.first, drawn.end);
  const ItemRange* vertices = vertices_.Find(drawn_key);
  if (!vertices) {
    const auto named = size == 4 ? NamedVertices<uint32_t> : NamedVertices<uint16_t>;
    // The scan reads the entry's items, which are still big-endian and in the guest's form, and
    // not the device's buffer, which is created write-only.
    vertices = &(vertices_.FindOrInsert(drawn_key) = named(entry.items(), drawn, strips));
  }
  return {entry.buffer(), drawn.first, *vertices};
}

// Returns null after logging when the size is above kPhysicalMemorySize, in which case the device
// is not asked, or when the device refuses.
platform::ComPtr<IDirect3DIndexBuffer9> IndexBuffers::Create(uint64_t bytes, uint32_t index_size) {
  platform::ComPtr<IDirect3DIndexBuffer9> buffer;
  if (bytes > kPhysicalMemorySize ||
      FAILED(device_.CreateIndexBuffer(bytes, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY,
                                       index_size == 4 ? D3DFMT_INDEX32 : D3DFMT_INDEX16,
                                       D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(),
                                       nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateIndexBuffer({} bytes) failed", bytes);
  }
  return buffer;
}

// Forgetting the known draws costs only time, since Get scans the indices again when it finds no
// range.
void IndexBuffers::Evict() {
  entries_.EraseIf([&](const Entry& entry) { return entry.IsUnused(state_.frame); });
  // The table of known draws has no other limit: indices that change every frame add to it without
  // end.
  if (vertices_.size() > kMostKnownDraws) vertices_ = {};
}

}  // namespace qx4::d3d9
