// Clears host render targets to the guest's packed values.
#pragma once

#include <cstdint>

#include "render_target/host_targets.h"

namespace zub::graphics::d3d12 {

class RenderTargetClears {
 public:
  RenderTargetClears(const RenderTargetContext& context, HostRenderTargets& targets)
      : context_(context), targets_(targets) {}

  bool Initialize();

  // `value` is a sample as it lies in the EDRAM.
  void Clear(D3D12RenderTarget& target, const PixelRect& rect, uint64_t value);

 private:
  // A clear's colour is floats, which cannot carry every 32-bit integer.
  void ClearByDrawing(const D3D12RenderTarget& target, const D3D12_RECT& rect, uint64_t value);

  const RenderTargetContext& context_;
  HostRenderTargets& targets_;
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12PipelineState> pipelines_[2][3];  // by whether there are 64 bits, and MsaaSamples
};

}  // namespace zub::graphics::d3d12
