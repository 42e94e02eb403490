// Copies from the EDRAM buffer into guest memory, or into its scaled form.
#pragma once

#include <array>

#include "render_target/edram_buffer.h"
#include "zub/graphics/resolve_info.h"

namespace zub::graphics::d3d12 {

class D3D12SharedMemory;
class D3D12TextureCache;

class ResolveCopies {
 public:
  ResolveCopies(const RenderTargetContext& context, EdramBuffer& edram)
      : context_(context), edram_(edram) {}

  bool Initialize();

  bool Copy(const draw_util::ResolveInfo& info, const draw_util::ResolveCopyDispatch& copy,
            D3D12SharedMemory& shared_memory, D3D12TextureCache& texture_cache);

 private:
  bool is_scaled() const { return context_.settings.scale.is_scaled(); }
  // A scaled destination's view begins at its base, which the shader therefore is not told.
  uint32_t constant_count() const {
    return sizeof(draw_util::ResolveCopyShaderConstants) / sizeof(uint32_t) - is_scaled();
  }

  bool ObtainDestination(const draw_util::ResolveInfo& info, D3D12SharedMemory& shared_memory,
                         D3D12TextureCache& texture_cache) const;
  bool BindViews(const draw_util::ResolveCopyShaderInfo& shader, D3D12SharedMemory& shared_memory,
                 D3D12TextureCache& texture_cache) const;

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, draw_util::kResolveCopyShaderCount> pipelines_;
};

}  // namespace zub::graphics::d3d12
