// A window's swap chain, its buffers and their views.
//
// The GPU has to be done with the buffers before it is resized or disconnected.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/paint_flow.h"

namespace zub::ui::d3d12 {

class D3D12SwapChain {
 public:
  static constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_B8G8R8A8_UNORM;

  // The buffers' size for a surface, which may be larger than a texture can be.
  static PixelSize SizeFor(PixelSize surface_size);
  // The description from which every pipeline that draws to a buffer starts.
  static D3D12_GRAPHICS_PIPELINE_STATE_DESC PipelineDesc(ID3D12RootSignature* root_signature,
                                                         std::span<const uint32_t> vertex_shader,
                                                         std::span<const uint32_t> pixel_shader);

  explicit D3D12SwapChain(const D3D12Provider& provider) : provider_(provider) {}

  bool Initialize();

  // When one of these two fails, the swap chain is not connected.
  bool Connect(HWND window, PixelSize surface_size);
  bool Resize(PixelSize surface_size);
  void Disconnect();

  bool is_connected() const { return static_cast<bool>(swap_chain_); }
  PixelSize size() const { return size_; }

  // The buffer that is presented next.
  ID3D12Resource* back_buffer() const;
  D3D12_CPU_DESCRIPTOR_HANDLE back_buffer_view() const;
  // With vsync, only whole frames are shown.
  HRESULT Present();

 private:
  static constexpr uint32_t kBufferCount = 3;

  bool IsTearingSupported() const;
  // Fetches the buffers, and answers how many there are.
  uint32_t GetBuffers();
  D3D12_CPU_DESCRIPTOR_HANDLE ViewOf(uint32_t buffer) const;

  const D3D12Provider& provider_;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  ComPtr<IDXGISwapChain3> swap_chain_;
  std::array<ComPtr<ID3D12Resource>, kBufferCount> buffers_;
  PixelSize size_;
  UINT flags_ = 0;  // that the swap chain was made with
};

}  // namespace zub::ui::d3d12
