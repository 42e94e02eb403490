/*
 * Owns the three buffers that are shown in a window, and the render target views through which
 * they are drawn to. Initialize makes the view heap once, and Connect and Resize then fill it
 * through GetBuffers each time the buffers change. A frame is drawn to the back buffer and shown
 * with Present, after which another buffer is the back buffer. The tearing choice is made in
 * Connect and kept in flags_, because both resizing and presenting have to agree with it.
 */
#include "d3d12_swap_chain.h"

#include <algorithm>

#include "zub/core/display_settings.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"

ZUB_FLAG_BOOL(d3d12_allow_variable_refresh_rate_and_tearing, true, "UI/D3D12",
              "Allow variable refresh rate, and tearing while vsync is off")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(d3d12_present_wait_for_vblank, false, "UI/D3D12",
              "Wait for host vblank during D3D12 presentation for smoother 60 FPS pacing");

namespace zub::ui::d3d12 {

// Each side is limited on its own: a surface of 20000x1080 gets buffers of 16384x1080, and Connect
// then has them stretched over the window.
PixelSize D3D12SwapChain::SizeFor(PixelSize surface_size) {
  return {std::min(surface_size.width, D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION),
          std::min(surface_size.height, D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION)};
}

D3D12_GRAPHICS_PIPELINE_STATE_DESC D3D12SwapChain::PipelineDesc(
    ID3D12RootSignature* root_signature, std::span<const uint32_t> vertex_shader,
    std::span<const uint32_t> pixel_shader) {
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc =
      util::PlainPipelineDesc(root_signature, vertex_shader, pixel_shader);
  // The plain description leaves the render targets out; a pipeline can draw to these buffers only
  // if its format matches that of their views.
  desc.NumRenderTargets = 1;
  desc.RTVFormats[0] = kFormat;
  return desc;
}

bool D3D12SwapChain::Initialize() {
  // Render target views are read when commands are recorded, so the heap needs no shader
  // visibility. It outlives each swap chain, whose views overwrite the previous ones.
  view_heap_ = util::CreateDescriptorHeap(provider_.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                          kBufferCount, D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
  if (!view_heap_) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to create an RTV descriptor heap with {} descriptors",
              kBufferCount);
    return false;
  }
  return true;
}

// False if the factory is too old for the IDXGIFactory5 interface or if the query fails, so
// tearing is used only where it was confirmed.
bool D3D12SwapChain::IsTearingSupported() const {
  const auto factory = ComPtr(provider_.GetDxgiFactory()).As<IDXGIFactory5>();
  BOOL supported = FALSE;
  return factory &&
         SUCCEEDED(factory->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &supported,
                                                sizeof(supported))) &&
         supported;
}

bool D3D12SwapChain::Connect(HWND window, PixelSize surface_size) {
  const PixelSize size = SizeFor(surface_size);
  const bool tearing = FLAGS(d3d12_allow_variable_refresh_rate_and_tearing) && IsTearingSupported();
  const DXGI_SWAP_CHAIN_DESC1 desc{
      .Width = size.width,
      .Height = size.height,
      .Format = kFormat,
      .SampleDesc = {1, 0},
      .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
      .BufferCount = kBufferCount,
      // Unscaled, a frame keeps its shape while the window is dragged to another size.
      .Scaling = size == surface_size ? DXGI_SCALING_NONE : DXGI_SCALING_STRETCH,
      .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
      .AlphaMode = DXGI_ALPHA_MODE_IGNORE,
      .Flags = tearing ? DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING : 0,
  };
  IDXGIFactory2* const factory = provider_.GetDxgiFactory();
  ComPtr<IDXGISwapChain1> created;
  // With Direct3D 12, a swap chain is made for a command queue and not for the device, as
  // presentation is ordered with the work on that queue.
  if (FAILED(factory->CreateSwapChainForHwnd(provider_.GetDirectQueue(), window, &desc, nullptr,
                                             nullptr, created.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to create a swap chain for the HWND");
    return false;
  }
  // The window itself goes to full screen, not the swap chain.
  factory->MakeWindowAssociation(window, DXGI_MWA_NO_ALT_ENTER);
  // Version 3 brings GetCurrentBackBufferIndex, on which the back buffer getters depend.
  swap_chain_ = created.As<IDXGISwapChain3>();
  if (!swap_chain_) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to get version 3 of the swap chain interface");
    return false;
  }
  size_ = size;
  flags_ = desc.Flags;
  // The count is also the index of the buffer that failed: if buffers 0 and 1 were fetched but not
  // 2, it is 2.
  if (const uint32_t count = GetBuffers(); count < kBufferCount) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to get buffer {} of a {}-buffer swap chain", count,
              kBufferCount);
    Disconnect();
    return false;
  }
  return true;
}

// Requires a connected swap chain, as swap_chain_ is used without a check. Any failure ends in
// Disconnect, so no half-resized state remains.
bool D3D12SwapChain::Resize(PixelSize surface_size) {
  // ResizeBuffers fails while references to the old buffers are held, so these go first.
  buffers_ = {};
  size_ = SizeFor(surface_size);
  // A count of 0 and an unknown format keep what the swap chain has. The flags are passed again
  // since the tearing flag can't change after creation.
  if (FAILED(
          swap_chain_->ResizeBuffers(0, size_.width, size_.height, DXGI_FORMAT_UNKNOWN, flags_)) ||
      GetBuffers() < kBufferCount) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to resize a swap chain");
    Disconnect();
    return false;
  }
  return true;
}

void D3D12SwapChain::Disconnect() {
  buffers_ = {};
  swap_chain_.Reset();
  size_ = {};
}

// Stops at the first failure and answers its index, so only kBufferCount means success. Each view
// gets the index of its buffer, which back_buffer_view relies on.
uint32_t D3D12SwapChain::GetBuffers() {
  constexpr D3D12_RENDER_TARGET_VIEW_DESC kView{kFormat, D3D12_RTV_DIMENSION_TEXTURE2D};
  for (uint32_t i = 0; i < kBufferCount; ++i) {
    if (FAILED(swap_chain_->GetBuffer(i, IID_PPV_ARGS(buffers_[i].ReleaseAndGetAddressOf())))) {
      return i;
    }
    provider_.GetDevice()->CreateRenderTargetView(buffers_[i].Get(), &kView, ViewOf(i));
  }
  return kBufferCount;
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SwapChain::ViewOf(uint32_t buffer) const {
  return provider_.OffsetDescriptor(D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                    view_heap_->GetCPUDescriptorHandleForHeapStart(), buffer);
}

// The index changes with every Present, so the result holds for one frame only and must not be
// kept.
ID3D12Resource* D3D12SwapChain::back_buffer() const {
  return buffers_[swap_chain_->GetCurrentBackBufferIndex()].Get();
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SwapChain::back_buffer_view() const {
  return ViewOf(swap_chain_->GetCurrentBackBufferIndex());
}

HRESULT D3D12SwapChain::Present() {
  const bool vsync = FLAGS(vsync);
  // An interval of 1 holds the frame until the next vblank. Otherwise the interval is 0, and
  // DXGI_PRESENT_RESTART drops frames still queued in favour of the new one.
  if (vsync && FLAGS(d3d12_present_wait_for_vblank)) return swap_chain_->Present(1, 0);
  // DXGI accepts the tearing flag only with an interval of 0 and a swap chain made with the
  // matching flag; both hold here.
  const bool tearing = !vsync && flags_ & DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING;
  return swap_chain_->Present(0, DXGI_PRESENT_RESTART | (tearing ? DXGI_PRESENT_ALLOW_TEARING : 0));
}

}  // namespace zub::ui::d3d12
