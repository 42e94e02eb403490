/*
 * Decides which draws run on shaders compiled ahead of time, and marks their descriptions.
 * WantsColorDraw is the early question, answered from the flags and the cache alone;
 * TryConfigureQx4NativePipeline is the final one, and puts the draw through every condition in
 * FindObstacle. The obstacle's text is both verdict and log message: empty means that the draw
 * qualifies. The set logged_ keeps the log to one line for a pair of shaders and an outcome.
 */
#include "pipeline_cache/precompiled_pipelines.h"

#include <algorithm>
#include <optional>

#include "draw/draw.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr uint32_t kKnownSpecConstants = kSpecConstant0 | kSpecConstantAlphaTest;

// Nothing unless the cache has all the draw's shaders.
std::optional<uint32_t> FindSpecConstantMask(const Draw& draw) {
  // Gathers the bits of both shaders, so one check covers the pair. A missing pixel shader is
  // skipped and adds none.
  uint32_t mask = 0;
  for (const Shader* shader : {draw.vertex_shader, draw.pixel_shader}) {
    if (!shader) continue;
    const auto blob = GetQx4NativeDxilBlob(shader->ucode_data_hash());
    if (!blob) return std::nullopt;
    mask |= blob->spec_constant_mask;
  }
  return mask;
}

// A missing shader fits. Otherwise the fetch constant of each texture and sampler has to be below
// the count in the layout, as the index must stay inside it.
bool FetchConstantsFitNativeLayout(const DxbcShader* shader) {
  const auto fits = [](const auto& binding) {
    return binding.fetch_constant < PrecompiledShaderConstants::kFetchConstantCount;
  };
  return !shader || (std::ranges::all_of(shader->host_texture_bindings(), fits) &&
                     std::ranges::all_of(shader->host_sampler_bindings(), fits));
}

}  // namespace

bool PrecompiledPipelines::WantsColorDraw(const Draw& draw) const {
  if (!FLAGS(qx4_native_shader_cache) || !FLAGS(qx4_native_shader_cache_color) || !bindless_) {
    return false;
  }
  const std::optional<uint32_t> mask = FindSpecConstantMask(draw);
  // What is left after removing the known bits is a constant that nobody here can supply. The test
  // of mask itself comes first, since an absent one must not be read. Textures aren't looked at
  // yet; FindObstacle does that.
  return mask && !(*mask & ~kKnownSpecConstants);
}

bool PrecompiledPipelines::TryConfigureQx4NativePipeline(const Draw& draw,
                                                         PipelineDescription& description) {
  const std::string_view obstacle = FindObstacle(draw, description);
  description.is_precompiled = obstacle.empty();
  // The set is touched only while logging is on. It keeps the string_view and not the text, so
  // FindObstacle must go on returning literals. Success has an empty text and is logged once as
  // well.
  if (FLAGS(qx4_native_shader_cache_log) &&
      logged_.emplace(draw.vertex_shader_hash(), draw.pixel_shader_hash(), obstacle).second) {
    description.is_precompiled ? LogPrecompiledPipeline(draw) : LogNativeFallback(draw, obstacle);
  }
  return description.is_precompiled;
}

// The first obstacle found is the one reported, so the order shapes the log but not the verdict.
// The description must have its vertex shader's modification and its geometry shader by now.
std::string_view PrecompiledPipelines::FindObstacle(const Draw& draw,
                                                    const PipelineDescription& description) const {
  if (!bindless_) return "bindless resources are disabled";
  if (description.host_vertex_shader_kind() != HostVertexShaderKind::kVertex ||
      description.geometry_shader != GeometryShaderKind::kNone) {
    return "unsupported primitive shader path";
  }
  if (draw.uses_memexport) return "memexport draw";
  if (!draw.pixel_shader) {
    // Without a pixel shader only a draw that writes no colour can pass, and only if the flag
    // allows it.
    if (draw.color_mask) return "missing pixel shader for color-writing draw";
    if (!FLAGS(qx4_native_shader_cache_vs_only)) return "VS-only native shader path disabled";
  }
  const std::optional<uint32_t> mask = FindSpecConstantMask(draw);
  if (!mask) return "DXIL cache miss";
  if (*mask & ~kKnownSpecConstants) return "unsupported spec-constant mask";
  // Needs the bindings that translation finds, so it is meaningless for a shader that hasn't been
  // translated.
  if (!FetchConstantsFitNativeLayout(draw.vertex_shader) ||
      !FetchConstantsFitNativeLayout(draw.pixel_shader)) {
    return "texture/sampler fetch constant exceeds native shared layout";
  }
  return {};
}

void PrecompiledPipelines::LogNativeFallback(const Draw& draw, std::string_view obstacle) {
  if (draw.pixel_shader) {
    ZUB_INFO(Gpu, "[QX4 native shader] fallback: {} VS {:016X} PS {:016X}", obstacle,
             draw.vertex_shader_hash(), draw.pixel_shader_hash());
  } else {
    ZUB_INFO(Gpu, "[QX4 native shader] fallback: {} VS {:016X}", obstacle,
             draw.vertex_shader_hash());
  }
}

// They fetch their vertices themselves: there are no inputs and no vertex buffers.
void PrecompiledPipelines::LogPrecompiledPipeline(const Draw& draw) {
  if (draw.pixel_shader) {
    ZUB_INFO(Gpu,
             "[QX4 native shader] native PSO VS {:016X} PS {:016X} inputs=0 vb_mask=0x00000000",
             draw.vertex_shader_hash(), draw.pixel_shader_hash());
  } else {
    // FindObstacle lets no such draw through with a colour mask, so color_mask reads 0x0 here.
    ZUB_INFO(Gpu,
             "[QX4 native shader] native VS-only PSO VS {:016X} inputs=0 vb_mask=0x00000000 "
             "rt_bits=0x{:X} color_mask=0x{:X}",
             draw.vertex_shader_hash(), draw.render_targets.mask, draw.color_mask);
  }
}

}  // namespace zub::graphics::d3d12
