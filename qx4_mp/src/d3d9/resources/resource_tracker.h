// Turns guest memory into Direct3D 9's textures, buffers, declarations and surfaces.
//
// One thread at a time calls it: the one that executes the renderer's records. What it returns
// stays its own, and is null for whatever it cannot make.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "d3d9/guest_library.h"
#include "d3d9/resources/resource_profile.h"
#include "d3d9/texture_fetch.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

using StreamStrides = std::array<uint32_t, kStreamCount>;  // in bytes

struct VertexLayout {
  platform::ComPtr<IDirect3DVertexDeclaration9> declaration;
  StreamStrides host_stride{};
  uint32_t stream_count = 0;
};

struct VertexStreamDesc {
  uint32_t address = 0;
  uint32_t size = 0;
};

struct StreamBuffer {
  IDirect3DVertexBuffer9* buffer = nullptr;
  uint32_t vertex_count = 0;
};

struct IndexBufferDesc {
  uint32_t address = 0;
  uint32_t size = 0;
  uint32_t index_size = 2;
};

// Where a resolve copies from and to. An empty rectangle is the whole source.
struct ResolveArea {
  RECT source{};
  POINT destination{};
};

class ResourceTracker {
 public:
  static ResourceTracker& Get();

  void Initialize(IDirect3DDevice9Ex* device);
  void Shutdown();
  void AdvanceFrame();

  // Any thread, at any time.
  bool SetDefaultPixelsAddress(uint32_t address);

  void InvalidateRange(uint32_t address, uint32_t length);

  // Geometry.
  const VertexLayout* GetVertexLayout(uint32_t declaration, const StreamStrides& strides);
  const VertexLayout* GetShaderVertexLayout(uint32_t vertex_shader, uint32_t variant,
                                            uint32_t user_stride, const StreamStrides& strides);
  StreamBuffer GetVertexBuffer(const VertexStreamDesc& desc, uint32_t stream,
                               const VertexLayout& layout, uint32_t needed_vertices);
  VertexStreamDesc last_vertex_source() const;
  IDirect3DIndexBuffer9* GetIndexBuffer(const IndexBufferDesc& desc);
  uint32_t MaxIndex(const IndexBufferDesc& desc, uint32_t start, uint32_t count);
  // Returns the stride of `out`, 0 when it cannot be made.
  uint32_t ConvertUserVertices(uint32_t address, uint32_t count, uint32_t stride,
                               const VertexLayout& layout, std::vector<uint8_t>& out);
  bool CopyUserIndices(uint32_t address, uint32_t count, uint32_t index_size,
                       std::vector<uint8_t>& out);

  // Textures.
  IDirect3DBaseTexture9* GetTexture(const TextureFetchDesc& fetch, uint32_t sampler);
  IDirect3DBaseTexture9* PreferLargestTexture(uint64_t draw_key, uint32_t sampler,
                                              const TextureFetchDesc& fetch,
                                              IDirect3DBaseTexture9* texture);
  IDirect3DBaseTexture9* white_texture() const;
  void SetMaterialFilter(bool armed, bool match);

  // Surfaces and resolves. `surface` is the address of the guest's object.
  void SetBackBuffer(IDirect3DSurface9* back_buffer, uint32_t width, uint32_t height);
  IDirect3DSurface9* GetRenderTargetSurface(uint32_t surface, uint32_t index);
  IDirect3DSurface9* GetDepthSurface(uint32_t surface, uint32_t color_width, uint32_t color_height);
  IDirect3DTexture9* FindDepthTexture(uint32_t surface);
  // The recording thread's, also while another executes.
  bool WantResolveWriteback(const TextureFetchDesc& destination);
  void ResolveColor(const TextureFetchDesc& destination, const ResolveArea& area, bool writeback);
  void ResolveDepth(const TextureFetchDesc& destination, const ResolveArea& area,
                    IDirect3DTexture9* depth);
  IDirect3DTexture9* FindResolvedTexture(uint32_t address);

  // Statistics and diagnostics.
  void SetProfiling(bool profiling);
  ResourceProfile TakeProfile();
  void LogCacheStats();
  void LearnTextureBaseline(uint32_t frames);
  void ReportEffectCandidates();
};

}  // namespace qx4::d3d9
