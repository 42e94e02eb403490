// The calls of the guest's Direct3D library that the renderer does again.
//
// The library always runs first and as it is, so its records and its ring do not know of the
// renderer, and nothing that the renderer does comes back to the guest.

#include <atomic>

#include "d3d9/hooks/arguments.h"
#include "d3d9/hooks/forwarding.h"
#include "d3d9/renderer/recording/constant_binding_store.h"
#include "d3d9/timing.h"
#include "override_support.h"
#include "zub/core/log.h"

using namespace qx4::d3d9;
using zub::guest::CallGuest;

namespace {

constexpr uint32_t kSwapsPerReport = 60;

// The time that the guest's own library takes.
std::atomic<uint64_t> library_ns;
std::atomic<uint64_t> library_draws;
std::atomic<uint32_t> swaps;

void CountSwap() {
  if (++swaps % kSwapsPerReport != 0) return;
  const uint64_t ns = library_ns.exchange(0);
  const uint64_t draws = library_draws.exchange(0);
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/imp guest-D3D-library {:.2f} ms/frame over {} draws/frame",
           ns / (kSwapsPerReport * 1e6), draws / kSwapsPerReport);
}

// These run the guest's function, and return the renderer when the call is to be passed on to it.

Renderer* RunBody(RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  if (!CallGuest(body, ctx, base) || !IsForwarding()) return nullptr;
  return Renderer::Get().EnsureDevice() ? &Renderer::Get() : nullptr;
}

Renderer* RunDrawBody(RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  CountGuestDraw();
  if (!IsForwarding()) return RunBody(body, ctx, base);
  CaptureDirtyMasks(ctx.r3.u32);
  const uint64_t start_ns = NowNs();
  if (!CallGuest(body, ctx, base)) return nullptr;
  library_ns += NowNs() - start_ns;
  ++library_draws;
  return Renderer::Get().EnsureDevice() ? &Renderer::Get() : nullptr;
}

}  // namespace

// Draws

ZUB_GUEST_OVERRIDE(zub_D3DDevice_DrawIndexedVertices) {
  const auto [device, type, base_vertex, start_index, index_count] = ArgumentsOf<5>(ctx, base);
  if (Renderer* const renderer = RunDrawBody(__imp__zub_D3DDevice_DrawIndexedVertices, ctx, base)) {
    renderer->DrawIndexed(device, xenos::PrimitiveType{type}, base_vertex, start_index,
                          index_count);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_DrawVertices) {
  const auto [device, type, start_vertex, vertex_count] = ArgumentsOf<4>(ctx, base);
  if (Renderer* const renderer = RunDrawBody(__imp__zub_D3DDevice_DrawVertices, ctx, base)) {
    renderer->Draw(device, xenos::PrimitiveType{type}, start_vertex, vertex_count);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_DrawIndexedVerticesUP) {
  const auto [device, type, first_vertex, vertex_count, index_count, indices, index_format,
              vertices, stride] = ArgumentsOf<9>(ctx, base);
  if (Renderer* const renderer =
          RunDrawBody(__imp__zub_D3DDevice_DrawIndexedVerticesUP, ctx, base)) {
    renderer->DrawIndexedUP(device, xenos::PrimitiveType{type}, vertex_count, index_count, indices,
                            index_format, vertices, stride);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_DrawVerticesUP) {
  const auto [device, type, vertex_count, vertices, stride] = ArgumentsOf<5>(ctx, base);
  if (Renderer* const renderer = RunDrawBody(__imp__zub_D3DDevice_DrawVerticesUP, ctx, base)) {
    renderer->DrawUP(device, xenos::PrimitiveType{type}, vertex_count, vertices, stride);
  }
}

// The guest's function returns the place where the caller is to write the constants.
QX4_HOOK(ConstantBindingHook_820EAEB8, zub_820EAEB8) {
  const auto [device, is_pixel, first, count] = ArgumentsOf<4>(ctx, base);
  if (!CallGuest(body, ctx, base) || !device || !IsForwarding()) return;
  ConstantBindingStore::Find(device).RecordBinding(is_pixel ? kPixelStage : kVertexStage, first,
                                                   count, ctx.r3.u32);
}

// Targets

ZUB_GUEST_OVERRIDE(zub_D3DDevice_SetRenderTarget) {
  const auto [device, index, surface] = ArgumentsOf<3>(ctx, base);
  if (Renderer* const renderer = RunBody(__imp__zub_D3DDevice_SetRenderTarget, ctx, base)) {
    renderer->SetRenderTarget(index, surface);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_SetDepthStencilSurface) {
  const auto [device, surface] = ArgumentsOf<2>(ctx, base);
  if (Renderer* const renderer = RunBody(__imp__zub_D3DDevice_SetDepthStencilSurface, ctx, base)) {
    renderer->SetDepthStencilSurface(surface);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_Clear) {
  const auto [device, flags, rect, color, place_of_depth, stencil] = ArgumentsOf<6>(ctx, base);
  const float depth = ctx.f[1].f64;
  CaptureDirtyMasks(device);
  if (Renderer* const renderer = RunBody(__imp__zub_D3DDevice_Clear, ctx, base)) {
    renderer->Clear(flags, rect, color, depth, stencil);
  }
}

ZUB_GUEST_OVERRIDE(zub_D3DDevice_Resolve) {
  const auto [device, flags, rect, texture, point, level, slice, color, place_of_depth, stencil] =
      ArgumentsOf<10>(ctx, base);
  const float depth = ctx.f[1].f64;
  CaptureDirtyMasks(device);
  if (Renderer* const renderer = RunBody(__imp__zub_D3DDevice_Resolve, ctx, base)) {
    renderer->Resolve(texture, rect, point, flags, color, depth, stencil);
  }
}

// The short form of a resolve, which clears nothing.
QX4_HOOK(ResolveHook_820E8850, zub_820E8850) {
  const auto [device, flags, rect, texture, point] = ArgumentsOf<5>(ctx, base);
  CaptureDirtyMasks(device);
  if (Renderer* const renderer = RunBody(body, ctx, base)) {
    renderer->Resolve(texture, rect, point, 0, 0, 0, 0);
  }
}

// Frames

ZUB_GUEST_OVERRIDE(zub_D3DDevice_Swap) {
  if (Renderer* const renderer = RunBody(__imp__zub_D3DDevice_Swap, ctx, base)) {
    renderer->Present();
    renderer->BeginFrame();
  }
  CountSwap();
}

// Steps of the game's frame, which the renderer only lets pass.
QX4_HOOK(PassThroughHook_8242F130, zub_8242F130) { CallGuest(body, ctx, base); }
QX4_HOOK(PassThroughHook_8242F1C8, zub_8242F1C8) { CallGuest(body, ctx, base); }
QX4_HOOK(PassThroughHook_8242F460, zub_8242F460) { CallGuest(body, ctx, base); }
