// One guest draw on its way through the command processor. Each step fills in what it finds out.
#pragma once

#include <array>
#include <cstdint>

#include "zub/graphics/d3d12/shader.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/graphics/primitive_processor.h"

namespace zub::graphics::d3d12 {

// By the render target cache's slots: depth, then the colour targets.
struct BoundRenderTargets {
  bool has_depth() const { return mask & 1; }
  bool has_color(uint32_t target) const { return mask >> (1 + target) & 1; }
  uint32_t color_format(uint32_t target) const { return formats[1 + target]; }

  uint32_t mask = 0;
  std::array<uint32_t, RenderTargetCache::kSlotCount> formats{};
};

struct Draw {
  uint32_t color_mask_of(uint32_t target) const { return color_mask >> (4 * target) & 0xF; }
  uint64_t vertex_shader_hash() const { return vertex_shader->ucode_data_hash(); }
  uint64_t pixel_shader_hash() const { return pixel_shader ? pixel_shader->ucode_data_hash() : 0; }
  bool is_indexed() const {
    return primitives.index_buffer_source != PrimitiveProcessor::IndexBufferSource::kNone;
  }

  // These are for messages alone: what is drawn comes from the registers.
  uint64_t frame = 0;
  uint64_t index = 0;  // among all calls
  xenos::PrimitiveType packet_primitive_type = xenos::PrimitiveType::kNone;
  uint32_t packet_index_count = 0;

  xenos::EdramMode edram_mode = xenos::EdramMode::kNoOperation;
  bool polygonal = false;
  bool can_rasterize = false;
  bool uses_memexport = false;
  D3D12Shader* vertex_shader = nullptr;
  D3D12Shader* pixel_shader = nullptr;  // null also when it would have no effect

  PrimitiveProcessor::ProcessingResult primitives;
  // Depth control and colour mask, without what has no effect.
  reg::DepthControl depth_control{};
  uint32_t color_mask = 0;
  BoundRenderTargets render_targets;  // none on the ROV path

  uint32_t used_texture_mask = 0;
  // Viewport and scissor, in the host's pixels.
  draw_util::HostViewport viewport{};
  draw_util::ScissorRect scissor{};
};

inline std::array<float, 4> GetBlendConstant(const RegisterFile& regs) {
  return {regs.Get<float>(reg::RB_BLEND_RED), regs.Get<float>(reg::RB_BLEND_GREEN),
          regs.Get<float>(reg::RB_BLEND_BLUE), regs.Get<float>(reg::RB_BLEND_ALPHA)};
}

inline xenos::CompareFunction GetAlphaTestFunction(reg::ColorControl control) {
  return control.alpha_test_enable ? control.alpha_function : xenos::CompareFunction::kAlways;
}

// The host has one reference and one pair of masks: those of the back faces when only they are
// drawn.
inline reg::StencilRefMask GetHostStencilRefMask(const RegisterFile& regs, const Draw& draw) {
  const bool only_back = draw.polygonal && draw.depth_control.back_stencil_enable &&
                         regs.Get<reg::SetupModeControl>().cull_front;
  return regs.Get<reg::StencilRefMask>(only_back ? reg::RB_STENCILREFMASK_BF
                                                 : reg::RB_STENCILREFMASK);
}

}  // namespace zub::graphics::d3d12
