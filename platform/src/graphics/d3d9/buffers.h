// Vertex and index buffers. Callers write the memory that draws read, so a buffer that is locked
// while draws still wait for it moves to other memory.
//
// A card reads that memory over the bus. So a buffer that is drawn unchanged in a second batch gets
// a copy in the card's own, which later batches read. A dynamic one first has to rest for a while.
#pragma once

#include "d3d9/recorder.h"
#include "graphics/com_object.h"
#include "platform/d3d9.h"

namespace platform::d3d9 {

class BufferMemory {
 public:
  explicit BufferMemory(std::shared_ptr<Recorder> recorder) : recorder_(std::move(recorder)) {}

  HRESULT Create(UINT size, DWORD usage, D3DPOOL pool);
  HRESULT Map(UINT offset, UINT size, void** data, DWORD flags);

  UINT size() const { return size_; }
  // Under the recorder's lock.
  VkBuffer Use();

 private:
  bool Move(bool keeps_contents);

  const std::shared_ptr<Recorder> recorder_;
  UINT size_ = 0;
  bool is_dynamic_ = false;
  Used<graphics::Buffer> current_;  // of no batch until what was written is drawn
  Used<graphics::Buffer> copy_;
  uint64_t written_ = 0;                    // the batch that was being recorded then
  RingQueue<Used<graphics::Buffer>> left_;  // of a dynamic buffer, the oldest first
};

template <class Interface>
class BufferObject : public graphics::ComObject<Interface>, public BufferMemory {
 public:
  using BufferMemory::BufferMemory;

  HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) override {
    return Map(offset, size, data, flags);
  }
  HRESULT Unlock() override { return D3D_OK; }
};

using VertexBuffer = BufferObject<IDirect3DVertexBuffer9>;

class IndexBuffer final : public BufferObject<IDirect3DIndexBuffer9> {
 public:
  IndexBuffer(std::shared_ptr<Recorder> recorder, D3DFORMAT format)
      : BufferObject(std::move(recorder)), format_(format) {}

  D3DFORMAT format() const { return format_; }

 private:
  const D3DFORMAT format_;
};

}  // namespace platform::d3d9
