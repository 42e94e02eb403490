// The title draws its scene at 1024 x 600 into surfaces that lie close together in the EDRAM. A
// draw whose height is overestimated would take tiles of the next surface away.
#pragma once

#include <cstdint>

#include "zub/graphics/pipeline/render_target/key.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics {

struct SceneDraw {
  const RegisterFile& regs;
  RenderTargetKey surface;
  reg::DepthControl depth_control;
  uint32_t color_mask;
  bool uses_depth;
  uint32_t render_height;
};

// How many rows a draw to a surface of the scene's pitch takes, for the estimate `height`.
uint32_t AdjustSceneHeight(const SceneDraw& draw, uint32_t height);

}  // namespace zub::graphics
