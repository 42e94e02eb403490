// Writes what host render targets hold back into the EDRAM buffer, where resolves and traces read
// it.
#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "render_target/edram_buffer.h"
#include "render_target/generated_shaders.h"
#include "render_target/scene_probe.h"
#include "zub/graphics/pipeline/render_target/cache.h"

namespace zub::graphics::d3d12 {

class RenderTargetDumps {
 public:
  RenderTargetDumps(const RenderTargetContext& context, const RenderTargetCache& cache,
                    EdramBuffer& edram)
      : context_(context), cache_(cache), edram_(edram), scene_probe_(context), views_(context) {}

  bool Initialize();

  // Tiles without an owner stay as they are. False when some with one had to stay too.
  bool DumpRenderTargets(const TileSpan& span);

  // The same, but only if the span has owners and all of them can be dumped.
  bool TryDirectHostResolve(const TileSpan& span);

 private:
  using Owner = RenderTargetCache::ResolveSpanOwner;

  // Null, also later, when it could not be made.
  ID3D12PipelineState* GetOrCreateDumpPipeline(DumpPipelineKey key);
  ShaderView EdramView() const { return edram_.TypedUav(4); }
  bool PrepareOwners();
  bool Dump(const TileSpan& span, const Owner& owner, RootArguments& root);

  const RenderTargetContext& context_;
  const RenderTargetCache& cache_;
  EdramBuffer& edram_;
  SceneProbe scene_probe_;
  std::array<ComPtr<ID3D12RootSignature>, 2> root_signatures_;           // colour, depth
  std::unordered_map<uint32_t, ComPtr<ID3D12PipelineState>> pipelines_;  // by key

  // Only their storage outlives a call.
  ShaderViews views_;
  std::vector<Owner> owners_;
};

}  // namespace zub::graphics::d3d12
