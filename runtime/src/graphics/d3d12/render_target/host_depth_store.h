// A depth target that takes tiles back may still have them more precisely than their last owner.
// A transfer cannot read its own destination, so that depth is put aside in the EDRAM buffer.
#pragma once

#include <array>

#include "../command_processor/compute_pass.h"
#include "host_targets.h"
#include "render_target/edram_buffer.h"
#include "zub/graphics/pipeline/render_target/cache.h"

namespace zub::graphics::d3d12 {

class HostDepthStore {
 public:
  HostDepthStore(const RenderTargetContext& context, EdramBuffer& edram)
      : context_(context), edram_(edram), views_(context) {}

  bool Initialize();

  // Stores depth for the transfers that name their destination as the source of host depth. Answers
  // whether there are any.
  bool Store(const RenderTargetCache::Destination& destination);

 private:
  ShaderView EdramView() const { return edram_.TypedUav(4); }
  bool Begin(D3D12RenderTarget& source);
  void StoreRect(const D3D12RenderTarget& source, const PixelRect& rect);

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  ShaderViews views_;
  std::array<ComputePass, 3> passes_;  // by MsaaSamples
};

}  // namespace zub::graphics::d3d12
