#include "d3d9/resources/geometry/index_buffers.h"

#include <xxhash.h>

#include <algorithm>
#include <cstring>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/wild_range.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"

namespace qx4::d3d9 {
namespace {

uint64_t KeyOf(const IndexBufferDesc& desc) {
  return HashCombine(desc.address, desc.size, desc.index_size);
}

template <class Index>
uint32_t Largest(const std::vector<uint8_t>& bytes, uint64_t start, uint32_t count) {
  const auto* const indices = reinterpret_cast<const Index*>(bytes.data());
  const uint64_t end = std::min(start + count, bytes.size() / sizeof(Index));
  Index largest = 0;
  for (uint64_t i = start; i < end; ++i) largest = std::max(largest, indices[i]);
  return largest;
}

}  // namespace

void SwapIndices(uint8_t* indices, const uint8_t* source, size_t count, uint32_t index_size) {
  (index_size == 4 ? zub::SwapCopy32Unaligned : zub::SwapCopy16Unaligned)(indices, source, count);
}

IDirect3DIndexBuffer9* IndexBuffers::Get(const IndexBufferDesc& desc) {
  if (!desc.address || !desc.size) return nullptr;
  IndexBufferEntry& entry = entries_.FindOrInsert(KeyOf(desc));
  const bool is_filled = !entry.cpu_copy.empty();
  if (is_filled && entry.last_use_frame == state_.frame) return entry.buffer.Get();

  entry.last_use_frame = state_.frame;
  const uint8_t* const source = GuestPhysicalToHost(desc.address, desc.size);
  if (!source) {
    ReportWildRange("indices", desc.address, desc.size);
    return nullptr;
  }
  const uint64_t hash = XXH3_64bits(source, desc.size);
  if ((!is_filled || entry.content_hash != hash) && !Fill(entry, desc, source)) return nullptr;
  entry.content_hash = hash;
  return entry.buffer.Get();
}

bool IndexBuffers::Fill(IndexBufferEntry& entry, const IndexBufferDesc& desc,
                        const uint8_t* source) {
  const D3DFORMAT format = desc.index_size == 4 ? D3DFMT_INDEX32 : D3DFMT_INDEX16;
  if (!entry.buffer &&
      FAILED(device_.CreateIndexBuffer(desc.size, D3DUSAGE_WRITEONLY, format, D3DPOOL_DEFAULT,
                                       entry.buffer.ReleaseAndGetAddressOf(), nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateIndexBuffer({} bytes) failed", desc.size);
    return false;
  }
  void* data;
  if (FAILED(entry.buffer->Lock(0, 0, &data, 0))) return false;
  entry.cpu_copy.resize(desc.size);
  SwapIndices(entry.cpu_copy.data(), source, desc.size / desc.index_size, desc.index_size);
  std::memcpy(data, entry.cpu_copy.data(), desc.size);
  entry.buffer->Unlock();
  return true;
}

uint32_t IndexBuffers::MaxIndex(const IndexBufferDesc& desc, uint32_t start, uint32_t count) {
  const IndexBufferEntry* const entry = entries_.Find(KeyOf(desc));
  if (!entry || entry->cpu_copy.empty()) return 0;
  const uint64_t key = HashCombine(entry->content_hash, start, count, desc.index_size);
  if (const uint32_t* const known = max_index_memo_.Find(key)) return *known;
  const auto largest = desc.index_size == 4 ? Largest<uint32_t> : Largest<uint16_t>;
  return max_index_memo_.FindOrInsert(key) = largest(entry->cpu_copy, start, count);
}

void IndexBuffers::Evict(uint64_t oldest_kept_frame) {
  entries_.EraseIf(
      [&](const IndexBufferEntry& entry) { return entry.last_use_frame < oldest_kept_frame; });
  // Indices that change every frame add to it without end.
  max_index_memo_ = {};
}

}  // namespace qx4::d3d9
