// The device's calls that draw.

#include <algorithm>
#include <cstring>

#include "d3d9/device.h"
#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

// Even at three vertices each this makes 50331645, so the count of vertices fits in 32 bits.
constexpr UINT kMostPrimitives = 0xFFFFFF;

// By D3DPRIMITIVETYPE.
constexpr struct {
  // A draw has primitives * for_each + to_begin vertices. The types start at 1, so the first entry
  // is an empty filler.
  uint32_t for_each;
  uint32_t to_begin;
} kVerticesOfPrimitives[] = {{}, {1, 0}, {2, 0}, {1, 1}, {3, 0}, {1, 2}, {1, 2}};

// No buffer without memory.
Source CopyForDraw(Recorder& recorder, const void* data, size_t size) {
  // If there is no memory, the source has a null buffer, which callers must check before they
  // draw.
  const Upload upload = recorder.Allocate(size);
  if (upload.buffer) std::memcpy(upload.data, data, size);
  return {upload.buffer, upload.offset};
}

}  // namespace

HRESULT Device::BeginScene() {
  const auto lock = recorder_->Lock();
  // The flag is set even when the call is refused, so a second BeginScene leaves the scene open.
  // In the same way, a stray EndScene leaves it closed.
  return std::exchange(is_in_scene_, true) ? Refuse("a scene has begun already") : D3D_OK;
}

HRESULT Device::EndScene() {
  const auto lock = recorder_->Lock();
  return std::exchange(is_in_scene_, false) ? D3D_OK : Refuse("no scene has begun");
}

HRESULT Device::Clear(DWORD count, const D3DRECT* rectangles, DWORD flags, D3DCOLOR color,
                      float depth, DWORD stencil) {
  if (count && !rectangles) return Refuse("a clear's rectangles are missing");
  const auto lock = recorder_->Lock();
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  // Unlike a draw, a clear is accepted outside of a scene.
  return drawing_.Clear({rectangles, count}, flags, color, depth, stencil);
}

// The caller holds the lock. Opening the recorder comes last, so a refused draw does not open a
// batch.
HRESULT Device::BeginDraw(D3DPRIMITIVETYPE type, UINT primitives, Draw& draw) {
  if (!is_in_scene_) return Refuse("a draw is outside of a scene");
  if (type < D3DPT_POINTLIST || type > D3DPT_TRIANGLEFAN || primitives > kMostPrimitives) {
    return Refuse("there are no such primitives, or not so many");
  }
  const auto [for_each, to_begin] = kVerticesOfPrimitives[type];
  draw.type = type;
  // A strip of 10 triangles has 10 * 1 + 2 = 12 vertices. Zero primitives are a case of their own,
  // as the formula would still give 2.
  draw.count = primitives ? primitives * for_each + to_begin : 0;
  return recorder_->Open() ? D3D_OK : D3DERR_DEVICEREMOVED;
}

HRESULT Device::DrawPrimitive(D3DPRIMITIVETYPE type, UINT first_vertex, UINT primitives) {
  const auto lock = recorder_->Lock();
  Draw draw{.first = first_vertex};
  const HRESULT status = BeginDraw(type, primitives, draw);
  return FAILED(status) ? status : drawing_.Record(draw);
}

// Indices behind the buffer's end draw nothing.
HRESULT Device::DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT base_vertex, UINT, UINT,
                                     UINT first_index, UINT primitives) {
  const auto lock = recorder_->Lock();
  IndexBuffer* indices = state_.indices.Get();
  if (!indices) return Refuse("an indexed draw has no indices");
  Draw draw{.first = first_index, .index_format = indices->format(), .base_vertex = base_vertex};
  const HRESULT status = BeginDraw(type, primitives, draw);
  if (FAILED(status)) return status;
  const uint32_t available = indices->size() / IndexSize(indices->format());
  // The inner minimum keeps the subtraction from wrapping. Of 100 indices, a draw of 30 from index
  // 90 keeps 10, and one from index 120 keeps none.
  draw.count = std::min(draw.count, available - std::min(available, first_index));
  // Use depends on the current batch, so it has to follow BeginDraw, which opens the recorder.
  draw.indices = {indices->Use(), 0};
  return drawing_.Record(draw);
}

HRESULT Device::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices,
                                UINT stride) {
  const auto lock = recorder_->Lock();
  Draw draw{};
  const HRESULT status = BeginDraw(type, primitives, draw);
  return FAILED(status) ? status : DrawOwnVertices(draw, vertices, draw.count, stride);
}

HRESULT Device::DrawIndexedPrimitiveUP(D3DPRIMITIVETYPE type, UINT min_index, UINT vertex_count,
                                       UINT primitives, const void* indices, D3DFORMAT index_format,
                                       const void* vertices, UINT stride) {
  if (!indices || !IndexSize(index_format)) return Refuse("an indexed draw has no indices");
  const auto lock = recorder_->Lock();
  Draw draw{.index_format = index_format};
  const HRESULT status = BeginDraw(type, primitives, draw);
  if (FAILED(status)) return status;
  // Direct3D 9 documents that no index buffer is set after this call.
  state_.indices.Reset();
  draw.indices = CopyForDraw(*recorder_, indices, draw.count * IndexSize(index_format));
  if (!draw.indices.buffer) return E_OUTOFMEMORY;
  // Indices count from the start of the caller's vertices, so those below min_index are copied
  // too. A min_index of 5 with 10 vertices copies 15.
  return DrawOwnVertices(draw, vertices, uint64_t{min_index} + vertex_count, stride);
}

HRESULT Device::DrawOwnVertices(Draw& draw, const void* vertices, uint64_t count, UINT stride) {
  if (!vertices || !stride || stride > kLargestStride) return Refuse("a draw has no vertices");
  draw.own_vertices = CopyForDraw(*recorder_, vertices, count * stride);
  if (!draw.own_vertices.buffer) return E_OUTOFMEMORY;
  // Stream 0 carries just the stride while the draw is recorded, as the vertices come from
  // own_vertices. It is emptied afterwards even if recording fails, and the caller's earlier
  // stream is not restored, which is what Direct3D 9 documents.
  state_.streams[0] = {.stride = stride};
  const HRESULT status = drawing_.Record(draw);
  state_.streams[0] = {};
  return status;
}

}  // namespace platform::d3d9
