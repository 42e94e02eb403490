// The common resolve: one render target has all the tiles, and its texels are the guest's words.
// Then its rows can be copied as they are, and need not go through the EDRAM buffer.
#pragma once

#include <optional>
#include <span>

#include "render_target/host_targets.h"

namespace zub::graphics::d3d12 {

struct TargetRows {
  uint32_t pitch() const;  // bytes
  uint32_t size() const { return pitch() * (box.bottom - box.top); }

  D3D12RenderTarget* target;
  D3D12_BOX box;  // from the origin's tile on
};

// The resolve counts its pixels from the origin's tile, which may be the one before the span.
// Nothing for a span that has to be dumped.
std::optional<TargetRows> FindTargetRows(
    uint32_t origin_tile, const TileSpan& span,
    std::span<const RenderTargetCache::ResolveSpanOwner> owners,
    const RenderTargetSettings& settings);

}  // namespace zub::graphics::d3d12
