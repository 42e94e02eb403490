// The GPU's registers: their indices, under the names of the hardware, and their fields.
//
//   const auto surface = regs.Get<reg::SurfaceInfo>();
//   const float scale = regs.Get<float>(reg::PA_CL_VPORT_XSCALE);
//
// The first field lies in the lowest bits. Bits that nothing reads have names too, so that a copy
// keeps them.
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

#include "zub/graphics/xenos.h"

namespace zub::graphics::reg {

enum Index : uint32_t {
#define ZUB_GPU_REGISTER(index, type, name) name = index,
#include "zub/graphics/register_names.inc"
#undef ZUB_GPU_REGISTER

  // The first registers of the blocks of constants.
  SHADER_CONSTANT_000_X = 0x4000,
  SHADER_CONSTANT_256_X = 0x4400,  // where the pixel shader's usually begin
  SHADER_CONSTANT_FETCH_00_0 = 0x4800,
  SHADER_CONSTANT_BOOL_000_031 = 0x4900,
  SHADER_CONSTANT_LOOP_00 = 0x4908,
  SHADER_CONSTANT_FLUSH_FETCH_0 = 0x5000,
};

inline constexpr Index kColorInfoRegisters[xenos::kColorTargetCount] = {
    RB_COLOR_INFO, RB_COLOR1_INFO, RB_COLOR2_INFO, RB_COLOR3_INFO};
inline constexpr Index kBlendControlRegisters[xenos::kColorTargetCount] = {
    RB_BLENDCONTROL0, RB_BLENDCONTROL1, RB_BLENDCONTROL2, RB_BLENDCONTROL3};

// A structure of fields that fill 32 bits exactly.
template <class Fields>
concept Word = sizeof(Fields) == 4 && std::has_unique_object_representations_v<Fields>;

template <Word Fields>
constexpr uint32_t ToWord(Fields fields) {
  return std::bit_cast<uint32_t>(fields);
}

template <Word Fields>
constexpr Fields FromWord(uint32_t word) {
  return std::bit_cast<Fields>(word);
}

// Draws.

struct DrawInitiator {
  static constexpr Index kIndex = VGT_DRAW_INITIATOR;
  xenos::PrimitiveType primitive_type : 6;
  xenos::SourceSelect source_select : 2;
  xenos::MajorMode major_mode : 2;
  uint32_t unused_10 : 1;
  xenos::IndexFormat index_format : 1;
  uint32_t unused_12 : 4;
  uint32_t index_count : 16;

  constexpr bool IsMajorModeExplicit() const {
    return major_mode != xenos::MajorMode::kImplicit ||
           primitive_type >= xenos::PrimitiveType::kLinePatch;
  }
};
static_assert(Word<DrawInitiator>);

struct DmaSize {
  static constexpr Index kIndex = VGT_DMA_SIZE;
  uint32_t index_count : 24;
  uint32_t unused_24 : 6;
  xenos::Endian endian : 2;
};
static_assert(Word<DmaSize>);

// VGT_MAX_VTX_INDX, VGT_MIN_VTX_INDX, VGT_INDX_OFFSET and VGT_MULTI_PRIM_IB_RESET_INDX.
struct VertexIndex {
  uint32_t index : 24;
  uint32_t unused_24 : 8;
};
static_assert(Word<VertexIndex>);

struct OutputPathControl {
  static constexpr Index kIndex = VGT_OUTPUT_PATH_CNTL;
  xenos::OutputPath path : 2;
  uint32_t unused_2 : 30;
};
static_assert(Word<OutputPathControl>);

struct TessellationControl {
  static constexpr Index kIndex = VGT_HOS_CNTL;
  xenos::TessellationMode mode : 2;
  uint32_t unused_2 : 30;
};
static_assert(Word<TessellationControl>);

struct EventInitiator {
  static constexpr Index kIndex = VGT_EVENT_INITIATOR;
  uint32_t event_type : 6;
  uint32_t unused_6 : 26;
};
static_assert(Word<EventInitiator>);

// Shaders.

struct ProgramControl {
  static constexpr Index kIndex = SQ_PROGRAM_CNTL;
  uint32_t vertex_last_register : 6;
  uint32_t unused_6 : 2;
  uint32_t pixel_last_register : 6;
  uint32_t unused_14 : 4;
  uint32_t param_gen : 1;  // the pixel shader is given its position in an interpolator
  uint32_t unused_19 : 5;
  xenos::VertexExportMode vertex_export_mode : 3;
  uint32_t unused_27 : 5;
};
static_assert(Word<ProgramControl>);

struct ContextMisc {
  static constexpr Index kIndex = SQ_CONTEXT_MISC;
  uint32_t unused_0 : 2;
  xenos::SampleControl sample_control : 2;
  uint32_t unused_4 : 4;
  uint32_t param_gen_interpolator : 8;
  uint32_t unused_16 : 16;
};
static_assert(Word<ContextMisc>);

struct InterpolatorControl {
  static constexpr Index kIndex = SQ_INTERPOLATOR_CNTL;
  uint32_t unused_0 : 16;
  uint32_t sampled_at_center : 16;  // a bit for each interpolator
};
static_assert(Word<InterpolatorControl>);

// SQ_VS_CONST and SQ_PS_CONST: the float constants that a type of shader sees.
struct ConstantRange {
  uint32_t base : 9;
  uint32_t unused_9 : 3;
  uint32_t last_index : 9;
  uint32_t unused_21 : 11;
};
static_assert(Word<ConstantRange>);

// Clipping and rasterization.

struct ClipControl {
  static constexpr Index kIndex = PA_CL_CLIP_CNTL;
  uint32_t user_planes : 6;  // a bit for each
  uint32_t unused_6 : 8;
  uint32_t point_user_plane_mode : 2;
  uint32_t clip_disable : 1;
  uint32_t user_planes_cull_only : 1;
  uint32_t unused_18 : 1;
  uint32_t z_from_zero : 1;  // clip-space Z runs from 0 to W, not from -W
  uint32_t unused_20 : 1;
  uint32_t vertex_kill_or : 1;  // one killed vertex kills its primitive
  uint32_t unused_22 : 10;

  constexpr uint32_t enabled_user_planes() const { return clip_disable ? 0 : user_planes; }
};
static_assert(Word<ClipControl>);

struct ViewportTransformControl {
  static constexpr Index kIndex = PA_CL_VTE_CNTL;
  uint32_t x_scale_enable : 1;
  uint32_t x_offset_enable : 1;
  uint32_t y_scale_enable : 1;
  uint32_t y_offset_enable : 1;
  uint32_t z_scale_enable : 1;
  uint32_t z_offset_enable : 1;
  uint32_t unused_6 : 2;
  uint32_t xy_divided_by_w : 1;
  uint32_t z_divided_by_w : 1;
  uint32_t w_not_reciprocal : 1;
  uint32_t unused_11 : 21;
};
static_assert(Word<ViewportTransformControl>);

struct SetupModeControl {
  static constexpr Index kIndex = PA_SU_SC_MODE_CNTL;
  uint32_t cull_front : 1;
  uint32_t cull_back : 1;
  uint32_t front_is_clockwise : 1;
  xenos::PolygonMode polygon_mode : 2;
  xenos::PolygonFill front_fill : 3;
  xenos::PolygonFill back_fill : 3;
  uint32_t polygon_offset_front : 1;
  uint32_t polygon_offset_back : 1;
  uint32_t polygon_offset_other : 1;  // points, lines and rectangles
  uint32_t unused_14 : 2;
  uint32_t window_offset_enable : 1;
  uint32_t unused_17 : 4;
  uint32_t primitive_reset_enable : 1;
  uint32_t unused_22 : 10;
};
static_assert(Word<SetupModeControl>);

struct VertexControl {
  static constexpr Index kIndex = PA_SU_VTX_CNTL;
  uint32_t pixel_center_at_half : 1;  // clear: centres lie on whole numbers
  uint32_t unused_1 : 31;

  // What has to be added to a position for a host, whose pixel centres lie at halves.
  constexpr float to_pixel_center() const { return pixel_center_at_half ? 0.0f : 0.5f; }
};
static_assert(Word<VertexControl>);

// Diameters, in eighths of a pixel.
struct PointSize {
  static constexpr Index kIndex = PA_SU_POINT_SIZE;
  uint32_t height : 16;
  uint32_t width : 16;
};
static_assert(Word<PointSize>);

// Diameters, in eighths of a pixel.
struct PointMinMax {
  static constexpr Index kIndex = PA_SU_POINT_MINMAX;
  uint32_t min_size : 16;
  uint32_t max_size : 16;
};
static_assert(Word<PointMinMax>);

struct WindowOffset {
  static constexpr Index kIndex = PA_SC_WINDOW_OFFSET;
  int32_t x : 15;
  uint32_t unused_15 : 1;
  int32_t y : 15;
  uint32_t unused_31 : 1;
};
static_assert(Word<WindowOffset>);

struct WindowScissorTopLeft {
  static constexpr Index kIndex = PA_SC_WINDOW_SCISSOR_TL;
  uint32_t x : 14;
  uint32_t unused_14 : 2;
  uint32_t y : 14;
  uint32_t unused_30 : 1;
  uint32_t window_offset_disable : 1;
};
static_assert(Word<WindowScissorTopLeft>);

struct WindowScissorBottomRight {
  static constexpr Index kIndex = PA_SC_WINDOW_SCISSOR_BR;
  uint32_t x : 14;
  uint32_t unused_14 : 2;
  uint32_t y : 14;
  uint32_t unused_30 : 2;
};
static_assert(Word<WindowScissorBottomRight>);

// PA_SC_SCREEN_SCISSOR_TL and PA_SC_SCREEN_SCISSOR_BR.
struct ScreenScissor {
  int32_t x : 15;
  uint32_t unused_15 : 1;
  int32_t y : 15;
  uint32_t unused_31 : 1;
};
static_assert(Word<ScreenScissor>);

struct VizQuery {
  static constexpr Index kIndex = PA_SC_VIZ_QUERY;
  uint32_t enable : 1;
  uint32_t unused_1 : 6;
  uint32_t kill_pixels : 1;  // the draw only serves the query, and draws nothing
  uint32_t unused_8 : 24;
};
static_assert(Word<VizQuery>);

// Render targets.

struct ModeControl {
  static constexpr Index kIndex = RB_MODECONTROL;
  xenos::EdramMode edram_mode : 3;
  uint32_t unused_3 : 29;
};
static_assert(Word<ModeControl>);

struct SurfaceInfo {
  static constexpr Index kIndex = RB_SURFACE_INFO;
  uint32_t pitch : 14;  // in pixels
  uint32_t unused_14 : 2;
  xenos::MsaaSamples msaa_samples : 2;
  uint32_t unused_18 : 14;
};
static_assert(Word<SurfaceInfo>);

// One for each target: kColorInfoRegisters.
struct ColorInfo {
  uint32_t base_tile : 11;
  uint32_t base_bit_11 : 1;  // beyond the EDRAM: wraps
  uint32_t unused_12 : 4;
  xenos::ColorTargetFormat format : 4;
  int32_t exp_bias : 6;
  uint32_t unused_26 : 6;
};
static_assert(Word<ColorInfo>);

struct DepthInfo {
  static constexpr Index kIndex = RB_DEPTH_INFO;
  uint32_t base_tile : 11;
  uint32_t base_bit_11 : 1;  // beyond the EDRAM: wraps
  uint32_t unused_12 : 4;
  xenos::DepthRenderTargetFormat format : 1;
  uint32_t unused_17 : 15;
};
static_assert(Word<DepthInfo>);

struct ColorControl {
  static constexpr Index kIndex = RB_COLORCONTROL;
  xenos::CompareFunction alpha_function : 3;
  uint32_t alpha_test_enable : 1;
  uint32_t alpha_to_mask_enable : 1;
  uint32_t unused_5 : 19;
  uint32_t alpha_to_mask_offsets : 8;  // two bits for each pixel of a quad

  // Whether the alpha of target 0 can take samples away.
  constexpr bool AlphaAffectsCoverage() const {
    return alpha_to_mask_enable ||
           (alpha_test_enable && alpha_function != xenos::CompareFunction::kAlways);
  }
};
static_assert(Word<ColorControl>);

// One for each target: kBlendControlRegisters.
struct BlendControl {
  // Whether the result can be another than the source.
  constexpr bool blends() const {
    using enum xenos::BlendFactor;
    using enum xenos::BlendOp;
    return color_source != kOne || color_dest != kZero || color_op != kAdd ||
           alpha_source != kOne || alpha_dest != kZero || alpha_op != kAdd;
  }

  xenos::BlendFactor color_source : 5;
  xenos::BlendOp color_op : 3;
  xenos::BlendFactor color_dest : 5;
  uint32_t unused_13 : 3;
  xenos::BlendFactor alpha_source : 5;
  xenos::BlendOp alpha_op : 3;
  xenos::BlendFactor alpha_dest : 5;
  uint32_t unused_29 : 3;
};
static_assert(Word<BlendControl>);

struct DepthControl {
  static constexpr Index kIndex = RB_DEPTHCONTROL;

  // Whether the depth or stencil that is already there can take samples away. For primitives
  // without faces.
  constexpr bool tests() const {
    using enum xenos::CompareFunction;
    return (depth_test_enable && depth_function != kAlways) ||
           (stencil_enable && stencil_function != kAlways);
  }

  uint32_t stencil_enable : 1;
  uint32_t depth_test_enable : 1;
  uint32_t depth_write_enable : 1;
  uint32_t unused_3 : 1;
  xenos::CompareFunction depth_function : 3;
  uint32_t back_stencil_enable : 1;  // clear: back faces are treated as front faces
  xenos::CompareFunction stencil_function : 3;
  xenos::StencilOp stencil_fail : 3;
  xenos::StencilOp stencil_pass : 3;
  xenos::StencilOp stencil_depth_fail : 3;
  xenos::CompareFunction back_stencil_function : 3;
  xenos::StencilOp back_stencil_fail : 3;
  xenos::StencilOp back_stencil_pass : 3;
  xenos::StencilOp back_stencil_depth_fail : 3;
};
static_assert(Word<DepthControl>);

// RB_STENCILREFMASK, and RB_STENCILREFMASK_BF for back faces.
struct StencilRefMask {
  uint32_t reference : 8;
  uint32_t read_mask : 8;
  uint32_t write_mask : 8;
  uint32_t unused_24 : 8;
};
static_assert(Word<StencilRefMask>);

// Resolves.

struct CopyControl {
  static constexpr Index kIndex = RB_COPY_CONTROL;
  uint32_t color_target : 2;
  uint32_t source_is_depth : 1;
  uint32_t unused_3 : 1;
  xenos::CopySampleSelect sample_select : 3;
  uint32_t unused_7 : 1;
  uint32_t color_clear_enable : 1;
  uint32_t depth_clear_enable : 1;
  uint32_t unused_10 : 10;
  xenos::CopyCommand command : 2;
  uint32_t unused_22 : 10;
};
static_assert(Word<CopyControl>);

struct CopyDestInfo {
  static constexpr Index kIndex = RB_COPY_DEST_INFO;
  xenos::Endian128 endian : 3;
  uint32_t is_3d : 1;
  uint32_t slice : 3;
  xenos::TextureFormat format : 6;
  uint32_t unused_13 : 3;
  int32_t exp_bias : 6;
  uint32_t unused_22 : 2;
  uint32_t swap_red_blue : 1;
  uint32_t unused_25 : 7;
};
static_assert(Word<CopyDestInfo>);

struct CopyDestPitch {
  static constexpr Index kIndex = RB_COPY_DEST_PITCH;
  uint32_t pitch : 14;
  uint32_t unused_14 : 2;
  uint32_t height : 14;
  uint32_t unused_30 : 2;
};
static_assert(Word<CopyDestPitch>);

// The host's side.

struct CoherencyStatus {
  static constexpr Index kIndex = COHER_STATUS_HOST;
  uint32_t unused_0 : 24;
  uint32_t vertex_cache : 1;
  uint32_t texture_cache : 1;
  uint32_t unused_26 : 5;
  uint32_t pending : 1;
};
static_assert(Word<CoherencyStatus>);

}  // namespace zub::graphics::reg
