// Turns guest memory into Direct3D 9's textures, buffers, declarations and surfaces.
//
// One thread at a time calls it: the one that executes the renderer's records. What it returns
// stays its own, and is null for whatever it cannot make.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "d3d9/resources/geometry/vertex_layout.h"
#include "d3d9/resources/primitives.h"
#include "d3d9/resources/requests.h"
#include "d3d9/resources/resource_profile.h"
#include "d3d9/texture_fetch.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

struct DeviceResources;
struct GuestRange;
struct TrackerState;

class ResourceTracker {
 public:
  static ResourceTracker& Get();

  // Guest memory and the device have to last until Shutdown.
  void Initialize(IDirect3DDevice9Ex* device);
  void Shutdown();
  // Begins a frame: from here on, textures are as the guest has written them by now.
  void AdvanceFrame();

  // Any thread may call this, at any time.
  bool SetDefaultPixelsAddress(uint32_t address);

  // Called for writes to physical memory that no watch sees.
  void InvalidateRange(uint32_t address, uint32_t length);

  // Geometry.
  const VertexLayout* GetVertexLayout(uint32_t declaration, const StreamStrides& strides);
  const VertexLayout* GetShaderVertexLayout(uint32_t vertex_shader, uint32_t variant,
                                            const StreamStrides& strides);
  // The buffers hold at least what is about to be drawn.
  StreamBuffer GetVertexBuffer(const VertexStreamDesc& desc, uint32_t stream,
                               const VertexLayout& layout, ItemRange drawn);
  IndexedVertices GetIndexBuffer(const IndexBufferDesc& desc, ItemRange drawn,
                                 const std::optional<SplitStrips>& strips = {});
  VertexStreamDesc last_vertex_source() const;

  // Geometry that a draw's call brings along. The recording thread calls these, also while another
  // thread executes.
  const VertexLayout* GetUserVertexLayout(uint32_t declaration, uint32_t vertex_shader,
                                          uint32_t variant, uint32_t user_stride,
                                          const StreamStrides& strides);
  // Returns the stride of `out`, 0 when it cannot be made.
  uint32_t ConvertUserVertices(uint32_t address, uint32_t count, uint32_t stride,
                               const VertexLayout& layout, std::vector<uint8_t>& out);
  bool CopyUserIndices(uint32_t address, uint32_t count, uint32_t index_size,
                       const std::optional<SplitStrips>& strips, std::vector<uint8_t>& out);

  // Textures.
  IDirect3DBaseTexture9* GetTexture(const TextureFetchDesc& fetch, uint32_t sampler);
  IDirect3DBaseTexture9* PreferLargestTexture(uint64_t draw_key, uint32_t sampler,
                                              const TextureFetchDesc& fetch,
                                              IDirect3DBaseTexture9* texture);
  IDirect3DBaseTexture9* white_texture() const;
  void SetMaterialFilter(bool armed, bool match);

  // Surfaces and resolves.
  void SetBackBuffer(IDirect3DSurface9* back_buffer, uint32_t width, uint32_t height);
  IDirect3DSurface9* GetRenderTargetSurface(const SurfaceDesc& surface, uint32_t index);
  IDirect3DSurface9* GetDepthSurface(const SurfaceDesc& surface, uint32_t color_width,
                                     uint32_t color_height);
  IDirect3DTexture9* FindDepthTexture(const SurfaceDesc& surface);
  // The recording thread calls these two, also while another thread executes.
  bool WantResolveWriteback(const TextureFetchDesc& destination);
  // Returns `writes_before` for the two functions below: what the guest writes from here on is
  // newer than the resolve.
  uint64_t WatchResolve(const TextureFetchDesc& destination);
  void ResolveColor(const TextureFetchDesc& destination, const ResolveArea& area,
                    uint64_t writes_before, bool writeback);
  void ResolveDepth(const TextureFetchDesc& destination, const ResolveArea& area,
                    uint64_t writes_before, IDirect3DTexture9* depth);
  IDirect3DTexture9* FindResolvedTexture(uint32_t address);

  // Statistics and diagnostics.
  void SetProfiling(bool profiling);
  ResourceProfile TakeProfile();
  void LogCacheStats();
  void LearnTextureBaseline(uint32_t frames);
  void ReportEffectCandidates();

 private:
  ResourceTracker();
  ~ResourceTracker();

  void DrainMemoryWrites();
  void ForgetTexels(GuestRange range);
  void EvictUnusedResources();

  const std::unique_ptr<TrackerState> state_;
  std::unique_ptr<DeviceResources> resources_;  // null without a device
};

}  // namespace qx4::d3d9
