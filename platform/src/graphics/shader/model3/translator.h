// Turns shaders of model 3 into SPIR-V modules.
//
// Direct3D 9 links by semantics when it draws, so a vertex shader is translated for the vertices
// that it reads and the pixel shader that it feeds. Where a translated shader expects things:
//
// - Its descriptors are those of set 0, the pixel shader's from `first_binding` on: the constants
//   if it reads any, then an image with its sampler for each of Program::samplers.
// - An input travels in the location that has its register's number. What nothing provides reads
//   (0, 0, 0, 1). Colour output n is location n.
// - Clip space is Direct3D's, and the viewport has to lie half a pixel further right and down.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "shader/model3/program.h"
#include "shader/translator.h"

namespace platform::shader::model3 {

// By input register: what the driver makes of its vertex element; none without one.
using VertexInputs = std::array<ComponentType, kVertexInputs>;

std::vector<uint32_t> TranslateVertexShader(const Program& program, const VertexInputs& inputs,
                                            std::span<const Varying> pixel_inputs);
std::vector<uint32_t> TranslatePixelShader(const Program& program, uint32_t first_binding);

}  // namespace platform::shader::model3
