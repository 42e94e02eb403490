// A diagnostic for the title: looks at the host render target of its composed scene as it is
// resolved, and logs whether there is a picture in it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "render_target/host_targets.h"
#include "zub/core/flags.h"
#include "zub/core/log_limits.h"

ZUB_DECLARE_BOOL(qx4_probe_scene_composite_host_rt);

namespace zub::graphics::d3d12 {

class SceneProbe {
 public:
  explicit SceneProbe(const RenderTargetContext& context) : context_(context) {}

  void OnResolve(const TileSpan& span, std::span<const RenderTargetCache::ResolveSpanOwner> owners);

 private:
  struct Readback {
    uint64_t submission;
    uint64_t dump;
    RenderTargetKey key;
    ComPtr<ID3D12Resource> buffer;
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  };

  void LogOwners(const TileSpan& span,
                 std::span<const RenderTargetCache::ResolveSpanOwner> owners) const;
  void Schedule(D3D12RenderTarget& target);
  static void Report(const Readback& readback);

  const RenderTargetContext& context_;
  LogCounter<8, 240> dumps_;
  std::optional<Readback> pending_;
};

}  // namespace zub::graphics::d3d12
