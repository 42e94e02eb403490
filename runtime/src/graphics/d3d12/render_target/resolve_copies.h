// Copies from the EDRAM buffer, or from a render target's rows, into guest memory or its scaled
// form.
#pragma once

#include <array>
#include <optional>

#include "../command_processor/compute_pass.h"
#include "render_target/edram_buffer.h"
#include "render_target/target_rows.h"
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
            const std::optional<TargetRows>& rows, D3D12SharedMemory& shared_memory,
            D3D12TextureCache& texture_cache);

 private:
  using Constants = std::array<uint32_t, sizeof(draw_util::ResolveCopyShaderConstants) / 4>;

  struct Views {
    D3D12_GPU_DESCRIPTOR_HANDLE destination;
    D3D12_GPU_DESCRIPTOR_HANDLE source;
  };

  bool is_scaled() const { return context_.settings.scale.is_scaled(); }
  // A scaled destination's view begins at its base, which the shader therefore is not told.
  uint32_t constant_count() const { return std::tuple_size_v<Constants> - is_scaled(); }

  bool ObtainDestination(const draw_util::ResolveInfo& info, D3D12SharedMemory& shared_memory,
                         D3D12TextureCache& texture_cache) const;
  // Null on failure.
  ID3D12Resource* CopyToScratch(const TargetRows& rows) const;
  // The views of source and destination. The source is the EDRAM buffer unless there is a buffer of
  // rows.
  std::optional<Views> PrepareViews(const draw_util::ResolveCopyShaderInfo& shader,
                                    ID3D12Resource* rows, D3D12SharedMemory& shared_memory,
                                    D3D12TextureCache& texture_cache) const;

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  std::array<ComputePass, draw_util::kResolveCopyShaderCount> passes_;
  ComputePass full_8888_;
};

}  // namespace zub::graphics::d3d12
