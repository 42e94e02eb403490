/*
 * Keeps one device texture for each resolved guest address and decides when it may stand in for
 * guest memory. Watch takes a mark from the memory mirror when the guest asks for a resolve;
 * CopyColor or CopyDepth later receives that mark, renews the entry and copies the pixels.
 * ApplyWrites and Invalidate then flag the entries whose memory has changed, and Serve turns those
 * down while its size check is on. Entries are keyed by the masked address, so addresses that
 * differ just in the masked bits share one.
 */
#include "d3d9/resources/targets/resolves.h"

#include <algorithm>
#include <optional>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/diagnostics/tracked_address.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/decode_plan.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

bool HasPixels(const TextureFetchDesc& texture) {
  return texture.base_address && texture.width && texture.height;
}

bool IsEmpty(const RECT& rectangle) {
  return rectangle.left >= rectangle.right || rectangle.top >= rectangle.bottom;
}

// Each rectangle is cut to its own surface only. When one of them is cut more than the other, the
// copy scales.
std::optional<CopyRectangles> Clip(const ResolveArea& area, const D3DSURFACE_DESC& source,
                                   const TextureFetchDesc& destination) {
  // Edges come in as 64-bit values, so that a position plus a size can't overflow a LONG before it
  // is cut.
  const auto limit = [](int64_t edge, uint32_t size) {
    return static_cast<LONG>(std::min<int64_t>(edge, size));
  };
  // An empty source rectangle stands for the whole surface: its huge edges are cut to the
  // surface's size below.
  RECT from = IsEmpty(area.source) ? RECT{0, 0, INT32_MAX, INT32_MAX} : area.source;
  from.right = limit(from.right, source.Width);
  from.bottom = limit(from.bottom, source.Height);
  if (IsEmpty(from)) return std::nullopt;
  const auto [x, y] = area.destination;
  // A source 640 wide, put at x = 640 in a destination 1024 wide, gets the right edge min(1280,
  // 1024), so 640 columns are squeezed into 384.
  const RECT to = {x, y, limit(int64_t{x} + from.right - from.left, destination.width),
                   limit(int64_t{y} + from.bottom - from.top, destination.height)};
  if (IsEmpty(to)) return std::nullopt;
  return CopyRectangles{from, to};
}

bool IsWhole(const RECT& rectangle, const TextureFetchDesc& texture) {
  return rectangle.left <= 0 && rectangle.top <= 0 &&
         rectangle.right >= static_cast<LONG>(texture.width) &&
         rectangle.bottom >= static_cast<LONG>(texture.height);
}

bool HaveSameTexels(xenos::TextureFormat format, xenos::TextureFormat other) {
  return format == other || GetHostTextureFormat(format) == GetHostTextureFormat(other);
}

GuestRange MemoryOf(const TextureFetchDesc& destination) {
  return {destination.base_address & kPhysicalAddressMask, MeasureBaseLevel(destination).size()};
}

}  // namespace

// The mark has to date from the request, not from the copy: a guest write between the two then
// still counts as later than the resolve.
uint64_t Resolves::Watch(const TextureFetchDesc& destination) {
  return mirror_.WatchResolve(MemoryOf(destination));
}

ResolvedColor Resolves::CopyColor(const TextureFetchDesc& destination, const ResolveArea& area,
                                  uint64_t writes_before) {
  platform::ComPtr<IDirect3DSurface9> source, target;
  D3DSURFACE_DESC source_desc;
  if (!HasPixels(destination) ||
      FAILED(device_.GetRenderTarget(0, source.ReleaseAndGetAddressOf())) ||
      FAILED(source->GetDesc(&source_desc))) {
    return {};
  }
  ReportTrackedResolve(destination);
  const auto copy = Clip(area, source_desc, destination);
  const bool leaves_texels = !copy || !IsWhole(copy->destination, destination);
  ResolveEntry& entry = FindOrAddResolveEntry(destination.base_address);
  // This has to be worked out before Renew, which replaces the mark, the memory range and the flag
  // that are read here. Pending writes are asked for as well, since is_overwritten learns of
  // writes through ApplyWrites and Invalidate alone.
  const bool lacks_texels =
      leaves_texels &&
      (entry.is_overwritten || mirror_.HasPendingWrite(entry.writes_before, entry.memory));
  const bool is_new = Renew(entry, destination, writes_before, D3DFMT_A8R8G8B8);
  if (!entry.texture) {
    ZUB_ERROR(Gpu, "qx4_d3d9: resolve target CreateTexture({}x{}) failed", destination.width,
              destination.height);
    return {};
  }
  if (FAILED(entry.texture->GetSurfaceLevel(0, target.ReleaseAndGetAddressOf()))) return {};
  // A copy of 1280x360 into 1280x720 leaves half of the rows to older texels. A current texture
  // has them from earlier resolves; a new or overwritten one is filled from guest memory first,
  // and the copy then goes on top.
  if (lacks_texels || (leaves_texels && is_new)) CopyGuestTexels(destination, *target.Get());
  if (!copy || FAILED(device_.StretchRect(source.Get(), &copy->source, target.Get(),
                                          &copy->destination, D3DTEXF_POINT))) {
    // The area stays empty, so a writeback of this result stores no pixels.
    return {entry.texture.Get()};
  }
  return {entry.texture.Get(), copy->destination};
}

void Resolves::CopyGuestTexels(const TextureFetchDesc& destination, IDirect3DSurface9& target) {
  // For guest formats with another host format nothing is filled in, and the target keeps what it
  // had.
  if (GetHostTextureFormat(destination.format).format != D3DFMT_A8R8G8B8) return;
  // The cache may hold texels from before the guest's latest writes, so they are invalidated
  // before the texture is requested.
  textures_.Invalidate(MemoryOf(destination));
  IDirect3DBaseTexture9* const texels = textures_.GetTexture(destination, kSamplerCount);
  platform::ComPtr<IDirect3DSurface9> source;
  if (texels && SUCCEEDED(static_cast<IDirect3DTexture9*>(texels)->GetSurfaceLevel(
                    0, source.ReleaseAndGetAddressOf()))) {
    device_.StretchRect(source.Get(), nullptr, &target, nullptr, D3DTEXF_POINT);
  }
}

// Unlike CopyColor, this doesn't decode guest memory: around the area an old texture keeps its
// earlier depth, and a new one is cleared to 0. The shader is checked before the entry is touched,
// so a failure there leaves an earlier resolve as it was.
void Resolves::CopyDepth(const TextureFetchDesc& destination, const ResolveArea& area,
                         uint64_t writes_before, IDirect3DTexture9& depth) {
  D3DSURFACE_DESC source;
  if (!HasPixels(destination) || FAILED(depth.GetLevelDesc(0, &source)) ||
      !depth_blit_.EnsureDepthBlit()) {
    return;
  }
  ReportTrackedResolve(destination);
  ResolveEntry& entry = FindOrAddResolveEntry(destination.base_address);
  const bool is_new = Renew(entry, destination, writes_before, D3DFMT_R32F);
  if (!entry.texture) {
    ZUB_ERROR(Gpu, "qx4_d3d9: depth resolve target R32F {}x{} failed", destination.width,
              destination.height);
    return;
  }
  if (is_new) {
    ZUB_INFO(Gpu, "qx4_d3d9: depth resolve atlas R32F {}x{} for 0x{:08X} (src surface {}x{})",
             entry.width, entry.height, destination.base_address & kPhysicalAddressMask,
             source.Width, source.Height);
  }

  platform::ComPtr<IDirect3DSurface9> target;
  const auto copy = Clip(area, source, destination);
  if (!copy || FAILED(entry.texture->GetSurfaceLevel(0, target.ReleaseAndGetAddressOf()))) return;
  depth_blit_.Copy(depth, *target, *copy, is_new);
}

// Gives the texture even when Serve would call it stale. The pointer carries no reference of its
// own, so it must not be kept past a Renew that replaces the texture.
IDirect3DTexture9* Resolves::FindTexture(uint32_t address) {
  const ResolveEntry* const entry = entries_.Find(address & kPhysicalAddressMask);
  return address && entry ? entry->texture.Get() : nullptr;
}

IDirect3DTexture9* Resolves::Serve(const TextureFetchDesc& fetch) {
  const ResolveEntry* const entry = entries_.Find(fetch.base_address & kPhysicalAddressMask);
  if (!entry || !entry->texture) return nullptr;
  const bool is_stale = entry->is_overwritten || entry->width != fetch.width ||
                        entry->height != fetch.height ||
                        !HaveSameTexels(entry->guest_format, fetch.format);
  // With the flag off, a stale texture is served all the same.
  if (is_stale && FLAGS(qx4_d3d9_resolve_size_check)) {
    ++state_.stats.resolve_rejected_stale;
    static OncePerKey once(32);
    if (once.Take(fetch.base_address)) {
      ZUB_WARN(
          Gpu,
          "qx4_d3d9: RESOLVESTALE {:08X} bind {}x{} fmt={} but resolve target is {}x{} fmt={}{} "
          "-- decoding guest memory instead of serving the stale target",
          fetch.base_address, fetch.width, fetch.height, fetch.format, entry->width, entry->height,
          entry->guest_format, entry->is_overwritten ? ", overwritten" : "");
    }
    return nullptr;
  }
  ++state_.stats.resolve_served;
  if (IsTracked(fetch.base_address)) ReportTrackedServe(state_.frame, entry->width, entry->height);
  return entry->texture.Get();
}

ResolveEntry& Resolves::FindOrAddResolveEntry(uint32_t address) {
  return entries_.FindOrInsert(address & kPhysicalAddressMask);
}

bool Resolves::Renew(ResolveEntry& entry, const TextureFetchDesc& destination,
                     uint64_t writes_before, D3DFORMAT format) {
  const bool fits = entry.texture && entry.width == destination.width &&
                    entry.height == destination.height && entry.format == format;
  if (!fits) {
    // The fresh entry releases the old texture, also when just the format differs, as when depth
    // is resolved where colour was. If the creation fails, the texture stays null, which the
    // callers test, and the next resolve tries again because a null texture doesn't fit.
    entry = {.width = destination.width, .height = destination.height, .format = format};
    device_.CreateTexture(entry.width, entry.height, 1, D3DUSAGE_RENDERTARGET, format,
                          D3DPOOL_DEFAULT, entry.texture.ReleaseAndGetAddressOf(), nullptr);
  }
  entry.guest_format = destination.format;
  entry.memory = MemoryOf(destination);
  entry.writes_before = writes_before;
  entry.is_overwritten = false;
  return !fits;
}

void Resolves::ApplyWrites(const GuestWrites& writes) {
  entries_.ForEach([&](uint64_t, ResolveEntry& entry) {
    // Or-ing keeps a flag that was set earlier; Renew is what clears it.
    entry.is_overwritten |= writes.HasWriteSince(entry.writes_before, entry.memory);
  });
}

void Resolves::Invalidate(GuestRange range) {
  entries_.ForEach(
      [&](uint64_t, ResolveEntry& entry) { entry.is_overwritten |= entry.memory.Overlaps(range); });
}

}  // namespace qx4::d3d9
