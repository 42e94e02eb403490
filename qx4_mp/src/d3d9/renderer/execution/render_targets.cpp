/*
 * Carries out the recorded binds, clears and resolves on the Direct3D 9 device, with
 * ResourceTracker finding the host's surface for a guest address. The binds keep the size of
 * colour target 0 and the current depth surface, on which later depth binds, clears and depth
 * resolves rely, so commands have to run in their recorded order. Colour resolves also note which
 * picture may be the front buffer, and ShowFrontBuffer falls back on that note.
 */
#include "execution/render_targets.h"

#include "zub/core/display_settings.h"
#include "zub/core/log.h"
#include "zub/kernel/video_mode.h"

namespace qx4::d3d9 {
namespace {

using platform::ComPtr;

Extent GuestDisplaySize() {
  const zub::ui::VideoMode mode = zub::ui::CurrentVideoMode();
  return {mode.width, mode.height};
}

bool IsDepthFormat(xenos::TextureFormat format) {
  return format == xenos::TextureFormat::k_24_8 || format == xenos::TextureFormat::k_24_8_FLOAT;
}

}  // namespace

RenderTargets::RenderTargets(IDirect3DDevice9Ex& device, DeviceState& state, Extent output_size)
    : device_(device),
      state_(state),
      output_size_(output_size),
      guest_display_size_(GuestDisplaySize()),
      size_(output_size) {}

void RenderTargets::Bind(const RenderTargetCommand& command) {
  const auto& [address, surface] = command.surface;
  if (!address) {
    // Direct3D 9 does not accept null for target 0, so that one stays bound and size_ keeps its
    // value.
    if (command.index != 0) state_.SetRenderTarget(command.index, nullptr);
    return;
  }
  IDirect3DSurface9* const target = tracker_.GetRenderTargetSurface(command.surface, command.index);
  if (!target) return;
  state_.SetRenderTarget(command.index, target);
  if (command.index != 0) return;

  color_surface_ = address;
  size_ = {surface.width(), surface.height()};
  state_.SetRenderState(D3DRS_SRGBWRITEENABLE,
                        surface.info.value().format == xenos::ColorTargetFormat::k_8_8_8_8_GAMMA);
}

void RenderTargets::Bind(const DepthStencilCommand& command) {
  // Kept even when the tracker finds no surface below. The lookup takes the size of colour target
  // 0, so that target must be bound first.
  depth_surface_ = command.surface;
  if (!depth_surface_.address) {
    device_.SetDepthStencilSurface(nullptr);
  } else if (auto* const target =
                 tracker_.GetDepthSurface(depth_surface_, size_.width, size_.height)) {
    device_.SetDepthStencilSurface(target);
  }
}

void RenderTargets::Clear(const ClearCommand& command) {
  DWORD flags = command.flags & ClearCommand::kColorTargets ? D3DCLEAR_TARGET : 0;
  // Direct3D 9 fails the whole clear if depth or stencil is asked for with no depth surface bound,
  // and the colour would be lost with it. Hence both depend on the address.
  if (depth_surface_.address && command.flags & ClearCommand::kDepth) flags |= D3DCLEAR_ZBUFFER;
  if (depth_surface_.address && command.flags & ClearCommand::kStencil) flags |= D3DCLEAR_STENCIL;
  if (!flags) return;
  const auto [left, top, right, bottom] = command.rect.value_or(RECT{});
  const D3DRECT rect = {left, top, right, bottom};
  ClearDevice(command.rect ? &rect : nullptr, flags, command.values);
}

// The device clears no further than its viewport, and the guest's GPU all of the target. A depth
// format without stencil refuses to have it cleared.
void RenderTargets::ClearDevice(const D3DRECT* rect, DWORD flags, const ClearValues& values) {
  D3DVIEWPORT9 previous;
  const bool has_previous = SUCCEEDED(device_.GetViewport(&previous));
  const D3DVIEWPORT9 whole = {0, 0, size_.width, size_.height, 0, 1};
  // This goes to the device directly and DeviceState does not learn of it, so the previous
  // viewport has to be put back at the end.
  device_.SetViewport(&whole);
  const DWORD count = rect ? 1 : 0;
  const D3DCOLOR color = PackColor(values.color);
  // The failed call may have included colour and depth, so the second try repeats them and drops
  // only the stencil.
  if (FAILED(device_.Clear(count, rect, flags, color, values.depth, values.stencil)) &&
      flags & D3DCLEAR_STENCIL) {
    device_.Clear(count, rect, flags & ~D3DCLEAR_STENCIL, color, values.depth, 0);
  }
  if (has_previous) device_.SetViewport(&previous);
}

void RenderTargets::ResolveCopy(const ResolveCommand& command) {
  if (!command.dest_texture) return;
  const TextureFetchDesc destination = DecodeTextureFetch(command.destination);
  if (reported_destinations_.Take(destination.base_address)) {
    ZUB_INFO(Gpu, "qx4_d3d9: RESOLVEDST {:08X} {}x{} fmt={} tiled={:d} (dest_texture {:08X})",
             destination.base_address, destination.width, destination.height, destination.format,
             destination.tiled, command.dest_texture);
  }
  if (!destination.base_address) return;

  // Depth is copied from the bound depth surface and leaves here, so a depth picture of the
  // display's size is never noted as the front buffer. If the tracker has no texture for the
  // surface, nothing is copied.
  if (IsDepthFormat(destination.format)) {
    if (IDirect3DTexture9* const depth = tracker_.FindDepthTexture(depth_surface_)) {
      tracker_.ResolveDepth(destination, command.area, command.writes_before, depth);
    }
    return;
  }
  tracker_.ResolveColor(destination, command.area, command.writes_before, command.writeback);
  // A picture of the window's size, or of the guest's display's, is taken for the front buffer.
  const Extent size = {destination.width, destination.height};
  // With a window of 1920x1080 and a guest display of 1280x720, a resolve of either size moves the
  // front buffer address, while one of 1024x600 leaves it as it was.
  if (size == output_size_ || size == guest_display_size_) {
    front_buffer_address_ = destination.base_address;
  }
}

void RenderTargets::ResolveClear(const ResolveCommand& command) {
  DWORD flags = command.flags & ResolveCommand::kClearsColor ? D3DCLEAR_TARGET : 0;
  if (depth_surface_.address && command.flags & ResolveCommand::kClearsDepth) {
    flags |= D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
  }
  if (flags) ClearDevice(nullptr, flags, command.values);
}

// What the game told the kernel of its front buffer goes before the guess by size: its internal
// resolution may be neither the window's nor the display's.
void RenderTargets::ShowFrontBuffer() {
  // If neither address has a resolved texture, the back buffer keeps its contents. Otherwise the
  // linear filter scales the picture to the back buffer's size.
  IDirect3DTexture9* texture =
      tracker_.FindResolvedTexture(zub::kernel::xboxkrnl::SwappedFrontBuffer());
  if (!texture) texture = tracker_.FindResolvedTexture(front_buffer_address_);
  ComPtr<IDirect3DSurface9> front, back;
  if (!texture || FAILED(texture->GetSurfaceLevel(0, front.ReleaseAndGetAddressOf())) ||
      FAILED(device_.GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back.ReleaseAndGetAddressOf()))) {
    return;
  }
  device_.StretchRect(front.Get(), nullptr, back.Get(), nullptr, D3DTEXF_LINEAR);
}

}  // namespace qx4::d3d9
