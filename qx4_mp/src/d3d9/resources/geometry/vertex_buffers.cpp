#include "d3d9/resources/geometry/vertex_buffers.h"

#include <xxhash.h>

#include <algorithm>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/wild_range.h"
#include "d3d9/timing.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kUploadsUntilDynamic = 3;

}  // namespace

std::span<const uint8_t> VertexBuffers::Vertices::Source() const {
  const uint64_t size = layout.SourceSize(stream, source_stride(), count);
  const uint8_t* const source =
      host_bytes() <= kPhysicalMemorySize ? GuestPhysicalToHost(address, size) : nullptr;
  return {source, source ? size : 0};
}

StreamBuffer VertexBuffers::Get(const VertexStreamDesc& desc, uint32_t stream,
                                const VertexLayout& layout, uint32_t needed_vertices) {
  if (stream >= kStreamCount) return {};
  ResourceProfile::VertexBuffers& profile = state_.profile.vertex_buffers;
  profile.calls += state_.profiling;
  Vertices vertices{desc.address, layout, stream, 0};
  VertexBufferEntry* entry;
  uint32_t available;
  {
    const ScopedNsTimer timer(state_.profiling, profile.fast_ns);
    const uint32_t stride = vertices.source_stride();
    if (!stride || !layout.host_stride[stream] || !desc.address || desc.size < stride) return {};
    entry = &entries_.FindOrInsert(HashCombine(desc.address, layout.layout_hash, stream));
    available = desc.size / stride;
    vertices.count = std::max(needed_vertices ? std::min(needed_vertices, available) : available,
                              entry->vertex_count);
    if (entry->last_use_frame == state_.frame && entry->bytes == vertices.host_bytes()) {
      return {entry->buffer.Get(), entry->vertex_count};
    }
  }
  entry->last_use_frame = state_.frame;
  if (entry->vertex_count && vertices.count > entry->vertex_count) {
    const Vertices all{desc.address, layout, stream, available};
    if (!all.Source().empty()) vertices.count = available;
  }
  if (!Validate(*entry, vertices)) return {};
  return {entry->buffer.Get(), entry->vertex_count};
}

bool VertexBuffers::Validate(VertexBufferEntry& entry, const Vertices& vertices) {
  const std::span<const uint8_t> source = vertices.Source();
  if (source.empty()) {
    ReportWildRange("vertices", vertices.address,
                    uint64_t{vertices.count} * vertices.source_stride());
    return false;
  }
  last_source_ = {vertices.address, static_cast<uint32_t>(source.size())};
  const uint32_t bytes = vertices.host_bytes();
  const uint64_t hash = HashOnceAFrame(vertices.address, source);
  if (entry.bytes == bytes && entry.content_hash == hash) return true;

  const bool dynamic = ++entry.upload_count >= kUploadsUntilDynamic;
  const bool fits = entry.bytes == bytes && entry.dynamic == dynamic;
  if ((!fits && !Create(entry, bytes, dynamic)) || !Fill(entry, vertices, source)) return false;
  entry.bytes = bytes;
  entry.vertex_count = vertices.count;
  entry.content_hash = hash;
  return true;
}

uint64_t VertexBuffers::HashOnceAFrame(uint32_t address, std::span<const uint8_t> bytes) {
  ResourceProfile::VertexBuffers& profile = state_.profile.vertex_buffers;
  const ScopedNsTimer timer(state_.profiling, profile.hash_ns);
  HashOfFrame& known = hashes_.FindOrInsert(HashCombine(address, bytes.size()));
  if (known.stamp == state_.frame + 1) return known.hash;
  known = {state_.frame + 1, XXH3_64bits(bytes.data(), bytes.size())};
  if (state_.profiling) {
    ++profile.hashes;
    profile.hashed_bytes += bytes.size();
  }
  return known.hash;
}

bool VertexBuffers::Create(VertexBufferEntry& entry, uint32_t bytes, bool dynamic) {
  entry.bytes = 0;
  const DWORD usage = D3DUSAGE_WRITEONLY | (dynamic ? D3DUSAGE_DYNAMIC : 0);
  if (FAILED(device_.CreateVertexBuffer(bytes, usage, 0, D3DPOOL_DEFAULT,
                                        entry.buffer.ReleaseAndGetAddressOf(), nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateVertexBuffer({} bytes, {}) failed", bytes,
              dynamic ? "dynamic" : "default");
    return false;
  }
  entry.dynamic = dynamic;
  return true;
}

bool VertexBuffers::Fill(VertexBufferEntry& entry, const Vertices& vertices,
                         std::span<const uint8_t> source) {
  ResourceProfile::VertexBuffers& profile = state_.profile.vertex_buffers;
  const ScopedNsTimer timer(state_.profiling, profile.fill_ns);
  if (state_.profiling) {
    ++profile.fills;
    profile.filled_bytes += vertices.host_bytes();
    profile.dynamic_fills += entry.dynamic;
  }
  void* data;
  if (FAILED(entry.buffer->Lock(0, 0, &data, entry.dynamic ? D3DLOCK_DISCARD : 0))) return false;
  vertices.layout.Convert(vertices.stream, vertices.source_stride(), vertices.count, source.data(),
                          static_cast<uint8_t*>(data));
  entry.buffer->Unlock();
  return true;
}

void VertexBuffers::Evict(uint64_t oldest_kept_frame) {
  entries_.EraseIf(
      [&](const VertexBufferEntry& entry) { return entry.last_use_frame < oldest_kept_frame; });
  hashes_.EraseIf([&](const HashOfFrame& hash) { return hash.stamp < oldest_kept_frame; });
}

}  // namespace qx4::d3d9
