// Writes what host render targets hold back into the EDRAM buffer, where resolves and traces read
// it.
#pragma once

#include <array>
#include <span>
#include <unordered_map>

#include "render_target/edram_buffer.h"
#include "render_target/generated_shaders.h"
#include "zub/graphics/pipeline/render_target/cache.h"

namespace zub::graphics::d3d12 {

class RenderTargetDumps {
 public:
  using Owner = RenderTargetCache::ResolveSpanOwner;

  RenderTargetDumps(const RenderTargetContext& context, EdramBuffer& edram)
      : context_(context), edram_(edram), views_(context) {}

  bool Initialize();

  // Dumps the span's tiles from their `owners`, whose order changes. Tiles without an owner stay as
  // they are. False when others had to stay too.
  bool DumpRenderTargets(const TileSpan& span, std::span<Owner> owners);

 private:
  // Null when the pipeline could not be made, which is not tried again.
  ID3D12PipelineState* GetOrCreateDumpPipeline(DumpPipelineKey key);
  ShaderView EdramView() const { return edram_.TypedUav(4); }
  bool PrepareOwners(std::span<const Owner> owners);
  bool Dump(const TileSpan& span, const Owner& owner, RootArguments& root);

  const RenderTargetContext& context_;
  EdramBuffer& edram_;
  std::array<ComPtr<ID3D12RootSignature>, 2> root_signatures_;           // colour, depth
  std::unordered_map<uint32_t, ComPtr<ID3D12PipelineState>> pipelines_;  // by key
  ShaderViews views_;  // only their storage outlives a call
};

}  // namespace zub::graphics::d3d12
