// Everything of a draw's state that is built into a pipeline.
//
// Descriptions are compared, hashed and stored as their bytes: what has no effect stays 0.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>

#include "zub/graphics/d3d12/geometry_shader.h"
#include "zub/graphics/pipeline/shader/modification.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics::d3d12 {

struct Draw;

enum class StripCut : uint32_t { kNone, kFFFF, kFFFFFFFF };
enum class TopologyType : uint32_t { kPoint, kLine, kTriangle };
enum class CullMode : uint32_t { kNone, kFront, kBack, kEverything };

// The values index the table of D3D12_BLEND in pipeline_state.cpp, so both must keep one order.
// They are stored in four bits, which leaves room for three more.
enum class PipelineBlendFactor : uint32_t {
  kZero,
  kOne,
  kSourceColor,
  kInverseSourceColor,
  kSourceAlpha,
  kInverseSourceAlpha,
  kDestColor,
  kInverseDestColor,
  kDestAlpha,
  kInverseDestAlpha,
  kConstant,
  kInverseConstant,
  kSourceAlphaSaturated,
};

struct PipelineRenderTarget {
  // One, zero and add give the source unchanged, which is the same as no blending. A zeroed target
  // has kZero as its source and would count as blending, so check used first.
  bool blends() const {
    using enum PipelineBlendFactor;
    return color_source != kOne || color_dest != kZero || color_op != xenos::BlendOp::kAdd ||
           alpha_source != kOne || alpha_dest != kZero || alpha_op != xenos::BlendOp::kAdd;
  }

  uint32_t used : 1;
  xenos::ColorTargetFormat format : 4;
  PipelineBlendFactor color_source : 4;
  PipelineBlendFactor color_dest : 4;
  xenos::BlendOp color_op : 3;
  PipelineBlendFactor alpha_source : 4;
  PipelineBlendFactor alpha_dest : 4;
  xenos::BlendOp alpha_op : 3;
  uint32_t write_mask : 4;
  // Named so that value initialization clears it; the fields add up to 32 bits and no stray bits
  // enter the comparison.
  uint32_t unused_31 : 1;
};

struct PipelineDescription {
  // Compares bits, not values: a bias of -0.0 differs from 0.0.
  bool operator==(const PipelineDescription& other) const {
    return std::memcmp(this, &other, sizeof other) == 0;
  }
  uint64_t Hash() const;

  // Meaningful once the vertex shader's modification has been set.
  HostVertexShaderKind host_vertex_shader_kind() const {
    return ShaderModificationBits(vertex_shader_modification).vertex.host_vertex_shader_kind;
  }
  bool is_tessellated() const { return IsDomainShaderKind(host_vertex_shader_kind()); }
  // A test that always passes, without a write, needs no depth buffer.
  bool uses_depth() const {
    return depth_function != xenos::CompareFunction::kAlways || depth_write;
  }
  bool uses_depth_stencil() const { return uses_depth() || stencil_enable; }

  uint64_t vertex_shader_hash;
  uint64_t vertex_shader_modification;
  uint64_t pixel_shader_hash;  // 0: none
  uint64_t pixel_shader_modification;

  int32_t depth_bias;
  // DescribeRasterizer multiplies it by the resolution scale, so one description serves at any
  // scale.
  float slope_scaled_depth_bias;  // for the guest's pixels

  StripCut strip_cut : 2;
  // is_tessellated() tells which of the two it is.
  uint32_t topology_or_tessellation : 2;  // a TopologyType or a xenos::TessellationMode
  GeometryShaderKind geometry_shader : 2;
  uint32_t wireframe : 1;
  CullMode cull_mode : 2;
  uint32_t front_counter_clockwise : 1;
  uint32_t depth_clip : 1;
  // Set by PrecompiledPipelines. As part of the bytes it keeps such a pipeline apart from the
  // translated one for the same draw.
  uint32_t is_precompiled : 1;  // made of the title's precompiled shaders
  xenos::MsaaSamples samples : 2;
  xenos::DepthRenderTargetFormat depth_format : 1;
  xenos::CompareFunction depth_function : 3;
  uint32_t depth_write : 1;
  uint32_t stencil_enable : 1;
  uint32_t stencil_read_mask : 8;
  // Fills the word: the fields from strip_cut on take 28 bits.
  uint32_t unused_28 : 4;

  uint32_t stencil_write_mask : 8;
  xenos::StencilOp front_fail : 3;
  xenos::StencilOp front_depth_fail : 3;
  xenos::StencilOp front_pass : 3;
  xenos::CompareFunction front_function : 3;
  xenos::StencilOp back_fail : 3;
  xenos::StencilOp back_depth_fail : 3;
  xenos::StencilOp back_pass : 3;
  xenos::CompareFunction back_function : 3;

  std::array<PipelineRenderTarget, xenos::kColorTargetCount> render_targets;
};
// 32 bytes of hashes and modifications, 8 of bias, two words of bits and 16 bytes of targets. A
// new field that breaks this sum also changes what is stored.
static_assert(sizeof(PipelineDescription) == 64);

// Fills in all but the shaders' modifications.
PipelineDescription DescribePipeline(const RegisterFile& regs, const Draw& draw, bool edram_is_rov);

// Nothing for a pipeline without a geometry shader.
std::optional<GeometryShaderKey> ComputeGeometryShaderKey(const PipelineDescription& description);

}  // namespace zub::graphics::d3d12
