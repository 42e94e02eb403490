/*
 * Hands requests for textures, buffers, layouts and surfaces to the caches held in
 * DeviceResources, and decides in which order these learn of new frames, guest writes and
 * resolves. Two objects carry the state: TrackerState lives as long as the tracker,
 * DeviceResources only from Initialize to Shutdown, so without a device requests get null or empty
 * answers. A frame begins with AdvanceFrame, which drains the noted writes before textures are
 * looked up. A resolve takes its write count from WatchResolve first and hands it to ResolveColor
 * or ResolveDepth later; GetTexture then prefers the resolved picture to one decoded from memory.
 */
#include "d3d9/resources/resource_tracker.h"

#include <cstring>
#include <utility>

#include "d3d9/resources/device_resources.h"
#include "d3d9/resources/diagnostics/bind_reports.h"
#include "d3d9/resources/diagnostics/dumps.h"
#include "d3d9/resources/diagnostics/tracked_address.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/locked_level.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint64_t kEvictionPeriod = 300;  // frames
constexpr uint64_t kEvictionAge = 600;
constexpr uint64_t kStreamedEvictionPeriod = 16;

}  // namespace

// A texture in the default pool without dynamic usage cannot be locked, so the pixel is written to
// a system memory twin and copied over with UpdateTexture. The results of CreateTexture are not
// looked at, because a failed call leaves its pointer null. Null comes back when either texture or
// the copy fails.
platform::ComPtr<IDirect3DTexture9> CreateWhiteTexture(IDirect3DDevice9Ex& device) {
  platform::ComPtr<IDirect3DTexture9> staging, texture;
  device.CreateTexture(1, 1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_SYSTEMMEM,
                       staging.ReleaseAndGetAddressOf(), nullptr);
  device.CreateTexture(1, 1, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT,
                       texture.ReleaseAndGetAddressOf(), nullptr);
  if (staging && texture) {
    if (const LockedLevel level({staging.Get()}, 0); level) {
      // Four bytes of 0xFF are one A8R8G8B8 pixel: opaque white.
      std::memset(level.rows().data, 0xFF, sizeof(D3DCOLOR));
    }
    if (SUCCEEDED(device.UpdateTexture(staging.Get(), texture.Get()))) return texture;
  }
  ZUB_WARN(Gpu, "qx4_d3d9: could not create the white fallback texture");
  return nullptr;
}

ResourceTracker::ResourceTracker() : state_(std::make_unique<TrackerState>()) {}
// Defined here because the header only declares the two types that the unique_ptrs delete.
ResourceTracker::~ResourceTracker() = default;

ResourceTracker& ResourceTracker::Get() {
  static ResourceTracker tracker;
  return tracker;
}

// Shutdown comes first so that the old resources are gone before the new ones are built; reset
// alone would build the new ones while the old still exist. The device must not be null. The frame
// count and the settings in TrackerState carry over.
void ResourceTracker::Initialize(IDirect3DDevice9Ex* device) {
  Shutdown();
  resources_.reset(new DeviceResources{*device, *state_});
}

void ResourceTracker::Shutdown() { resources_.reset(); }

// Without a device the frame count stands still too.
void ResourceTracker::AdvanceFrame() {
  if (!resources_) return;
  PollTrackedAddress(state_->frame);
  state_->newcomers.CountDownBaseline();
  ++state_->frame;
  ExpireDumpBudgets(*state_);
  // Drained before Prefill, or pages that Prefill has just copied would be forgotten again for
  // writes noted earlier.
  DrainMemoryWrites();
  resources_->mirror.Prefill();
  if (state_->frame % kStreamedEvictionPeriod == 0) {
    resources_->vertex_buffers.Evict();
    resources_->index_buffers.Evict();
    resources_->largest_textures.EvictPassing();
  }
  // The first condition keeps the subtraction in EvictUnusedResources from wrapping below zero.
  // The first pass runs at frame 600 with 0 as the oldest frame kept, the next at frame 900 with
  // 300.
  if (state_->frame >= kEvictionAge && state_->frame % kEvictionPeriod == 0) EvictUnusedResources();
}

// The reference is good until the next DrainWrites, so both caches must be done with it before
// this returns.
void ResourceTracker::DrainMemoryWrites() {
  const GuestWrites& writes = resources_->mirror.DrainWrites();
  if (writes.list.empty()) return;
  resources_->resolves.ApplyWrites(writes);
  resources_->textures.ApplyWrites(writes);
}

void ResourceTracker::EvictUnusedResources() {
  const uint64_t oldest_kept = state_->frame - kEvictionAge;
  if (FLAGS(qx4_d3d9_evict_textures)) resources_->textures.Evict(oldest_kept);
  resources_->largest_textures.Evict(oldest_kept);
}

// The first address other than 0 wins. The exchange succeeds only while the stored value is 0, so
// later calls return false, even with the same address. It needs no device.
bool ResourceTracker::SetDefaultPixelsAddress(uint32_t address) {
  uint32_t unset = 0;
  return state_->default_pixels_address.compare_exchange_strong(unset, address);
}

// Unlike ForgetTexels alone, this drops resolved pictures in the range too, as the memory there no
// longer matches them.
void ResourceTracker::InvalidateRange(uint32_t address, uint32_t length) {
  if (!resources_ || !length) return;
  const GuestRange range{address & kPhysicalAddressMask, length};
  resources_->resolves.Invalidate(range);
  ForgetTexels(range);
}

// Callers must have checked that there is a device.
void ResourceTracker::ForgetTexels(GuestRange range) {
  resources_->mirror.ReportHostWrite(range);
  resources_->textures.Invalidate(range);
}

// Geometry

const VertexLayout* ResourceTracker::GetVertexLayout(uint32_t declaration,
                                                     const StreamStrides& strides) {
  return resources_ ? resources_->layouts.OfDeclaration(declaration, strides) : nullptr;
}

const VertexLayout* ResourceTracker::GetShaderVertexLayout(uint32_t vertex_shader, uint32_t variant,
                                                           const StreamStrides& strides) {
  return resources_ ? resources_->layouts.OfShader(vertex_shader, variant, 0, strides) : nullptr;
}

StreamBuffer ResourceTracker::GetVertexBuffer(const VertexStreamDesc& desc, uint32_t stream,
                                              const VertexLayout& layout, ItemRange drawn) {
  if (!resources_) return {};
  return resources_->vertex_buffers.Get(desc, stream, layout, drawn);
}

VertexStreamDesc ResourceTracker::last_vertex_source() const {
  return resources_ ? resources_->vertex_buffers.last_source() : VertexStreamDesc{};
}

IndexedVertices ResourceTracker::GetIndexBuffer(const IndexBufferDesc& desc, ItemRange drawn,
                                                const std::optional<SplitStrips>& strips) {
  return resources_ ? resources_->index_buffers.Get(desc, drawn, strips) : IndexedVertices{};
}

// Textures

IDirect3DBaseTexture9* ResourceTracker::GetTexture(const TextureFetchDesc& fetch,
                                                   uint32_t sampler) {
  if (!resources_ || !fetch.valid || !fetch.base_address || !fetch.width || !fetch.height) {
    return nullptr;
  }
  // Runs until the function returns, so it also times lookups that a resolved picture answers.
  const LookupTimer timer(*state_);
  ReportBind(*state_, fetch, sampler);
  // Asked before the texture cache, because a resolve reaches guest memory only when it is written
  // back; decoding the memory could give an older picture.
  if (IDirect3DTexture9* const resolved = resources_->resolves.Serve(fetch)) return resolved;
  switch (fetch.dimension) {
    case xenos::DataDimension::k3D:
      return resources_->textures.GetVolumeTexture(fetch, sampler);
    case xenos::DataDimension::kCube:
      return resources_->textures.GetCubeTexture(fetch, sampler);
    default:
      return resources_->textures.GetTexture(fetch, sampler);
  }
}

// Resolved pictures are left alone: several sizes of them are drawn with the same quad, and none
// stands for another.
IDirect3DBaseTexture9* ResourceTracker::PreferLargestTexture(uint64_t draw_key, uint32_t sampler,
                                                             const TextureFetchDesc& fetch,
                                                             IDirect3DBaseTexture9* texture) {
  // A null texture also returns here when nothing was resolved to the address, since both sides
  // are then null.
  if (!resources_ || texture == FindResolvedTexture(fetch.base_address)) return texture;
  return resources_->largest_textures.Prefer(draw_key, sampler, fetch, texture);
}

IDirect3DBaseTexture9* ResourceTracker::white_texture() const {
  return resources_ ? resources_->white_texture.Get() : nullptr;
}

void ResourceTracker::SetMaterialFilter(bool armed, bool match) {
  state_->material_filter = {armed, match};
}

// Surfaces and resolves

void ResourceTracker::SetBackBuffer(IDirect3DSurface9* back_buffer, uint32_t width,
                                    uint32_t height) {
  if (resources_) resources_->surfaces.SetBackBuffer(back_buffer, width, height);
}

IDirect3DSurface9* ResourceTracker::GetRenderTargetSurface(const SurfaceDesc& surface,
                                                           uint32_t index) {
  return resources_ ? resources_->surfaces.GetColor(surface, index) : nullptr;
}

IDirect3DSurface9* ResourceTracker::GetDepthSurface(const SurfaceDesc& surface,
                                                    uint32_t color_width, uint32_t color_height) {
  return resources_ ? resources_->surfaces.GetDepth(surface, color_width, color_height) : nullptr;
}

IDirect3DTexture9* ResourceTracker::FindDepthTexture(const SurfaceDesc& surface) {
  return resources_ ? resources_->surfaces.FindDepthTexture(surface) : nullptr;
}

bool ResourceTracker::WantResolveWriteback(const TextureFetchDesc& destination) {
  return resources_ && resources_->writeback.Grant(destination);
}

uint64_t ResourceTracker::WatchResolve(const TextureFetchDesc& destination) {
  return resources_ ? resources_->resolves.Watch(destination) : 0;
}

void ResourceTracker::ResolveColor(const TextureFetchDesc& destination, const ResolveArea& area,
                                   uint64_t writes_before, bool writeback) {
  if (!resources_) return;
  const ResolvedColor resolved = resources_->resolves.CopyColor(destination, area, writes_before);
  if (!resolved.texture) return;
  // The write-back changes guest memory behind the mirror, so copies of that range are dropped.
  // The resolved picture itself stays, which is why this does not go through InvalidateRange.
  if (writeback) ForgetTexels(resources_->writeback.ResolveWriteback(resolved, destination));
  if (FLAGS(qx4_d3d9_dbg_framediff)) {
    DumpResolveComparison(resources_->device, *state_, *resolved.texture, destination);
  }
}

void ResourceTracker::ResolveDepth(const TextureFetchDesc& destination, const ResolveArea& area,
                                   uint64_t writes_before, IDirect3DTexture9* depth) {
  if (resources_ && depth) {
    resources_->resolves.CopyDepth(destination, area, writes_before, *depth);
  }
}

IDirect3DTexture9* ResourceTracker::FindResolvedTexture(uint32_t address) {
  return resources_ ? resources_->resolves.FindTexture(address) : nullptr;
}

// Statistics and diagnostics

void ResourceTracker::SetProfiling(bool profiling) { state_->profiling = profiling; }

// Taking the profile zeroes it, so each one covers the time since the last was taken.
ResourceProfile ResourceTracker::TakeProfile() { return std::exchange(state_->profile, {}); }

void ResourceTracker::LearnTextureBaseline(uint32_t frames) {
  state_->newcomers.LearnBaseline(frames);
}

void ResourceTracker::ReportEffectCandidates() { state_->newcomers.Report(); }

}  // namespace qx4::d3d9
