// Which translations of its shaders a draw needs.
#pragma once

#include <cstdint>

#include "zub/graphics/register_file.h"

namespace zub::graphics::d3d12 {

class D3D12RenderTargetCache;
struct Draw;

struct ShaderModifications {
  uint64_t vertex = 0;
  uint64_t pixel = 0;  // also without a pixel shader
};

ShaderModifications ComputeShaderModifications(const RegisterFile& regs, const Draw& draw,
                                               const D3D12RenderTargetCache& render_target_cache);

}  // namespace zub::graphics::d3d12
