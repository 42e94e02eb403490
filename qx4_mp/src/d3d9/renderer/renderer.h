// The title's second way to a picture: the calls of the guest's Direct3D library, done again on a
// Direct3D 9 device. The guest's own packets still run, but draw nothing.
//
// They are recorded (recording/) and executed in their order (execution/), at once or by a worker.
//
// Any guest thread may call, and without a device nothing happens. Numbers that stand for records
// are virtual addresses; they, and all counts, can be anything.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "d3d9/guest_library.h"
#include "platform/ranked_mutex.h"

struct IDirect3DDevice9Ex;

namespace zub::ui {
class Window;
}

namespace qx4::d3d9 {

class Renderer {
 public:
  static Renderer& Get();
  ~Renderer();

  // Has the UI thread make the device, if there is none. After a failure it waits a few seconds
  // before it tries again; without the cache's shaders it never does.
  bool EnsureDevice();

  // The UI thread calls these three. Without a window the renderer opens one. A shutdown is final.
  static zub::ui::Window* FindOutputWindow();
  bool Initialize(zub::ui::Window* window);
  void Shutdown();

  // Called before the guest's library sends the constants that it has marked, and clears the marks.
  void CaptureDirtyMasks(uint32_t device);

  void DrawIndexed(uint32_t device, xenos::PrimitiveType type, int32_t base_vertex,
                   uint32_t start_index, uint32_t index_count);
  void Draw(uint32_t device, xenos::PrimitiveType type, uint32_t start_vertex,
            uint32_t vertex_count);
  void DrawIndexedUP(uint32_t device, xenos::PrimitiveType type, uint32_t vertex_count,
                     uint32_t index_count, uint32_t indices, uint32_t index_format,
                     uint32_t vertices, uint32_t stride);
  void DrawUP(uint32_t device, xenos::PrimitiveType type, uint32_t vertex_count, uint32_t vertices,
              uint32_t stride);
  void Clear(uint32_t flags, uint32_t rect, uint32_t color, float depth, uint32_t stencil);
  void Resolve(uint32_t dest_texture, uint32_t source_rect, uint32_t dest_point, uint32_t flags,
               uint32_t clear_color, float clear_depth, uint32_t clear_stencil);
  void SetRenderTarget(uint32_t index, uint32_t surface);
  void SetDepthStencilSurface(uint32_t surface);

  // Called for physical memory that has changed where no write watch sees it.
  void InvalidateRange(uint32_t address, uint32_t length);

  void Present();
  void BeginFrame();

  // Null while the renderer has no device.
  IDirect3DDevice9Ex* device();

 private:
  class Session;

  Renderer();
  template <class Call>
  void WithSession(Call call);

  platform::RankedMutex<std::mutex> device_mutex_{1, "the native renderer's"};
  std::unique_ptr<Session> session_;
  std::atomic<bool> has_device_ = false;
  std::atomic<bool> is_shut_down_ = false;
  std::atomic<uint64_t> next_attempt_ns_ = 0;
};

}  // namespace qx4::d3d9
