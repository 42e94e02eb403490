/*
 * Copies guest vertex streams, one for each call of Get, into host buffers in the form that a
 * VertexLayout describes. Get cuts the draw to the whole vertices in the stream, resolves the
 * guest address and finds the entry for the address, layout and stream. Then it calls MakeRoom,
 * Read and Write in that order, and Write calls back to VertexLayout::Convert. Evict drops the
 * entries that count as unused at the current frame.
 */
#include "d3d9/resources/geometry/vertex_buffers.h"

#include <algorithm>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/wild_range.h"
#include "d3d9/timing.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

StreamBuffer VertexBuffers::Get(const VertexStreamDesc& desc, uint32_t stream,
                                const VertexLayout& layout, ItemRange drawn) {
  if (stream >= kStreamCount) return {};
  ResourceProfile::VertexBuffers& profile = state_.profile.vertex_buffers;
  profile.calls += state_.profiling;
  const uint32_t stride = layout.source_stride[stream];
  if (!stride || !layout.host_stride[stream] || !desc.address) return {};
  const uint32_t available = desc.size / stride;
  drawn.end = std::min(drawn.end, available);
  if (drawn.empty()) return {};

  // May exceed drawn.end strides, since elements of the last vertex can lie behind its stride.
  const uint64_t size = layout.SourceSize(stream, stride, drawn.end);
  const uint8_t* const source = GuestPhysicalToHost(desc.address, size);
  if (!source) {
    ReportWildRange("vertices", desc.address, size);
    return {};
  }
  const uint32_t offset = drawn.first * stride;
  // Set before the copy is made, so it names this stream even when making room or writing fails
  // below.
  last_source_ = {desc.address + offset, static_cast<uint32_t>(size - offset)};

  Stopwatch stopwatch(state_.profiling);
  // The last field is what the final vertex reads behind its stride. With a stride of 16, 10
  // vertices and an element that ends at byte 20, size is 9 * 16 + 20 = 164 and the field is 4.
  const GuestArray array{source, stride,
                         static_cast<uint32_t>(size - drawn.end * uint64_t{stride})};
  // The layout's hash includes the source strides, so the same memory read with another stride
  // gets its own entry. The stream's size is no part of the key.
  Entry& entry = entries_.FindOrInsert(HashCombine(desc.address, layout.layout_hash, stream));
  // Must be set before MakeRoom, whose `create` multiplies by it.
  entry.stride = layout.host_stride[stream];
  stopwatch.Lap(profile.fast_ns);
  const auto create = [&](uint32_t count) { return Create(uint64_t{count} * entry.stride); };
  if (!entry.MakeRoom(drawn.end, available, array, create)) return {};
  const uint64_t checked_bytes = entry.Read(drawn, array, state_.frame);
  stopwatch.Lap(profile.check_ns);
  if (state_.profiling) {
    profile.checks += checked_bytes != 0;
    profile.checked_bytes += checked_bytes;
  }

  const auto convert = [&](ItemRange items, const uint8_t* from, uint8_t* vertices) {
    const ScopedNsTimer timer(state_.profiling, profile.fill_ns);
    if (state_.profiling) {
      ++profile.fills;
      profile.dynamic_fills += entry.was_rewritten();
      profile.filled_bytes += items.count() * entry.stride;
    }
    // `from` is the start of the array, so the first item is added here, while `vertices` already
    // points to where that item goes.
    layout.Convert(stream, stride, items.count(), from + items.first * stride, vertices);
  };
  if (!entry.Write(drawn, entry.stride, convert)) return {};
  return {entry.buffer(), available};
}

platform::ComPtr<IDirect3DVertexBuffer9> VertexBuffers::Create(uint64_t bytes) {
  platform::ComPtr<IDirect3DVertexBuffer9> buffer;
  if (bytes > kPhysicalMemorySize ||
      FAILED(device_.CreateVertexBuffer(bytes, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, 0,
                                        D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(),
                                        nullptr))) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateVertexBuffer({} bytes) failed", bytes);
  }
  return buffer;
}

void VertexBuffers::Evict() {
  entries_.EraseIf([&](const Entry& entry) { return entry.IsUnused(state_.frame); });
}

}  // namespace qx4::d3d9
