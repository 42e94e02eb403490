// Which draws take the title's precompiled shaders in place of translated ones.
#pragma once

#include <cstdint>
#include <set>
#include <string_view>
#include <tuple>

#include "pipeline_cache/pipeline_description.h"

namespace zub::graphics::d3d12 {

// Precompiled shaders need bindless resources: without those they have no root signature.
class PrecompiledPipelines {
 public:
  explicit PrecompiledPipelines(bool bindless) : bindless_(bindless) {}

  // Whether a draw with a pixel shader should wait for its pipeline, to be offered below.
  bool WantsColorDraw(const Draw& draw) const;
  // Marks the description if the draw can take precompiled shaders. Its own shaders have been
  // translated, which tells their textures.
  bool TryConfigureQx4NativePipeline(const Draw& draw, PipelineDescription& description);

 private:
  // Why a draw cannot take precompiled shaders. Empty when it can.
  std::string_view FindObstacle(const Draw& draw, const PipelineDescription& description) const;
  static void LogNativeFallback(const Draw& draw, std::string_view obstacle);
  static void LogPrecompiledPipeline(const Draw& draw);

  const bool bindless_;
  std::set<std::tuple<uint64_t, uint64_t, std::string_view>> logged_;
};

}  // namespace zub::graphics::d3d12
