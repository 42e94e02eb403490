#pragma once

#include "render_target/context.h"
#include "render_target/dumps.h"
#include "render_target/edram_buffer.h"
#include "render_target/edram_clears.h"
#include "render_target/host_targets.h"
#include "render_target/resolve_copies.h"
#include "render_target/resolve_probe.h"
#include "render_target/resolved_picture.h"
#include "render_target/scene_probe.h"
#include "render_target/transfers.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"

namespace zub::graphics::d3d12 {

// What the cache is made of. Only the parts of the chosen path are initialised.
struct D3D12RenderTargetCache::Parts {
  explicit Parts(const RenderTargetContext& context) : context(context) {}

  const RenderTargetContext context;
  EdramBuffer edram{context};
  ResolveCopies copies{context, edram};
  ResolveProbe resolve_probe;

  // The ROV path.
  EdramClears edram_clears{context, edram};

  // The host path.
  HostRenderTargets targets{context};
  OwnershipTransfers transfers{context, edram, targets};
  RenderTargetDumps dumps{context, edram};
  ResolvedPicture resolved_picture{context.command_processor.shared_memory()};
  SceneProbe scene_probe{context};
  // These outlive a call only to keep their storage.
  std::vector<ResolveSpanOwner> span_owners;
  ResolveClear resolve_clear;

  // Traces.
  ComPtr<ID3D12Resource> trace_download_buffer;
  ui::d3d12::D3D12UploadBufferPool snapshot_upload_pool{context.provider(), xenos::kEdramSizeBytes};
};

}  // namespace zub::graphics::d3d12
