// The values of `yv_system_cbuffer` for a draw.
#pragma once

#include "zub/graphics/pipeline/shader/system_constants.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics::d3d12 {

class D3D12RenderTargetCache;
class D3D12TextureCache;
struct Draw;

// Updates the constants for a draw. Those that its shaders do not read keep their values, which
// saves uploads.
void UpdateSystemConstantValues(const RegisterFile& regs, const Draw& draw,
                                reg::ColorControl color_control,
                                const D3D12RenderTargetCache& render_target_cache,
                                const D3D12TextureCache& texture_cache, SystemConstants& constants);

}  // namespace zub::graphics::d3d12
