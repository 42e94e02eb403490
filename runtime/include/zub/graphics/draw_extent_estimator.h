// How far down a draw can reach, and which pixels it surely covers.
//
// A render target has a pitch and no height: only this tells which tiles of the EDRAM a draw takes.
#pragma once

#include <cstdint>

#include "zub/graphics/pipeline/render_target/tile_rects.h"
#include "zub/graphics/shader_interpreter.h"

namespace zub::graphics {

class Shader;

class DrawExtentEstimator {
 public:
  DrawExtentEstimator(const RegisterFile& register_file, const GuestMemoryReader& memory_reader)
      : register_file_(register_file),
        memory_reader_(memory_reader),
        interpreter_(register_file, memory_reader) {}

  // The row below the last one, in guest pixels. Without clipping the viewport says nothing: then,
  // if the caller and the settings allow it, the analysed vertex shader is run for every vertex.
  uint32_t EstimateDrawHeight(bool try_vertex_shader, const Shader& vertex_shader);

  // Pixels of which the draw has all samples, at any resolution; mostly none. The analysed vertex
  // shader is run only for a single rectangle without indices, or a strip that may be one: so
  // titles clear, and filter whole pictures.
  PixelRect FindCoveredRect(const Shader& vertex_shader);

 private:
  uint32_t EstimateVertexMaxY(const Shader& vertex_shader);
  // Runs the shader for every vertex that is no reset. False when that cannot be done.
  bool ForEachVertex(const Shader& vertex_shader, auto visit);

  const RegisterFile& register_file_;
  const GuestMemoryReader memory_reader_;
  ShaderInterpreter interpreter_;
};

}  // namespace zub::graphics
