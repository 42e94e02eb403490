/*
 * Works out from the guest's registers what a host draw needs: the viewport and scissor, the
 * depth, colour and offset state, whether pixels can be drawn at all, and the memory that a shader
 * exports to. No state is kept between calls, so the registers must already describe the draw. The
 * viewport is fitted one axis at a time in guest pixels and scaled to host pixels at the end; what
 * the host's viewport cannot express goes into a scale and an offset for the vertex's position.
 */
#include "zub/graphics/draw_util.h"

#include <algorithm>
#include <cmath>

#include "clamp.h"
#include "zub/core/log.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/number_formats.h"
#include "zub/graphics/pipeline/shader/shader.h"
#include "zub/graphics/texture_formats.h"

ZUB_FLAG_BOOL(half_pixel_offset, true, "GPU", "Enable half pixel offset");

namespace zub::graphics::draw_util {
namespace {

using xenos::EdramMode;
using xenos::PrimitiveType;

constexpr uint32_t kAllComponents = 0b1111;

EdramMode GetEdramMode(const RegisterFile& regs) { return regs.Get<reg::ModeControl>().edram_mode; }

bool DrawsIntoEdram(const RegisterFile& regs) {
  return GetEdramMode(regs) == EdramMode::kColorDepth ||
         GetEdramMode(regs) == EdramMode::kDepthOnly;
}

// One direction of the guest's viewport.
struct GuestAxis {
  float scale;
  float offset;
  // Holds the shift to the pixel's centre as well.
  float window_offset;
};

// One direction of the host's viewport, in guest pixels.
struct HostAxis {
  uint32_t start;
  uint32_t size;
  // A position becomes position * ndc_scale + ndc_offset, which spans -1 to 1 over the host's
  // viewport.
  float ndc_scale;
  float ndc_offset;
};

// The host always clips, so its viewport is made as large as a render target can be.
HostAxis FitUnclipped(const GuestAxis& guest, uint32_t limit) {
  // The whole guest transform goes into the scale and offset: with a size of 1000, a scale of 1
  // and no offsets, position 250 becomes 250 * 0.002 - 1 = -0.5.
  const uint32_t size = std::min(limit, xenos::kMaxCoordinate);
  const float to_ndc = 2.0f / size;
  return {0, size, guest.scale * to_ndc,
          (guest.offset - size * 0.5f + guest.window_offset) * to_ndc};
}

// Cuts the viewport to the target and stretches positions to make up for it. With a scale of 640,
// no offsets and a limit of 1280, the part from 0 to 640 is left; position 0.5, at pixel 320,
// becomes 0.5 * 2 - 1 = 0, its middle.
HostAxis FitClipped(const GuestAxis& guest, uint32_t limit) {
  const float centre = guest.offset + guest.window_offset;
  const auto start = static_cast<uint32_t>(Clamp(centre - std::abs(guest.scale), 0, limit));
  const auto end = static_cast<uint32_t>(Clamp(centre + std::abs(guest.scale), 0, limit));
  // Nothing is left to draw into, and a division by zero is avoided.
  if (end <= start) return {start, 0, 1, 0};
  const float size = end - start;
  return {start, end - start, guest.scale * 2 / size, (centre - (0.5f * size + start)) * 2 / size};
}

struct HostDepth {
  float min;
  float max;
  float ndc_scale;
  float ndc_offset;
};

// Puts the guest's depth transform into the viewport's range where it can. A guest clip space from
// -1 to 1 with a scale and offset of 0.5 gives the range 0 to 1, and 0.5 * z + 0.5 takes -1 to 0.
HostDepth FitDepth(reg::ClipControl clip, float scale, float offset,
                   const HostViewportOptions& options) {
  if (clip.clip_disable) return {0, 1, scale, offset};

  // The host's clip space begins at 0.
  HostDepth depth = clip.z_from_zero
                        ? HostDepth{offset, offset + scale, 1, 0}
                        : HostDepth{offset - scale, offset - scale + 2 * scale, 0.5f, 0.5f};
  // The host would clamp the shader's depth to the viewport's range.
  if (options.pixel_shader_writes_depth) return {0, 1, depth.ndc_scale, depth.ndc_offset};
  depth.min = Saturate(depth.min);
  depth.max = Saturate(depth.max);
  if (depth.min <= depth.max || options.allow_reversed_depth) return depth;
  // Swapping the ends and mirroring the position cancel out: for a range from 1 to 0, a position
  // of 0 becomes 1, and the depth is still 1.
  return {depth.max, depth.min, -depth.ndc_scale, 1 - depth.ndc_offset};
}

}  // namespace

bool IsTessellated(const RegisterFile& regs) {
  return regs.Get<reg::DrawInitiator>().IsMajorModeExplicit() &&
         regs.Get<reg::OutputPathControl>().path == xenos::OutputPath::kTessellation;
}

// Patches are polygons only when tessellated. Rectangle lists are not among the cases and so do
// not count.
bool IsPrimitivePolygonal(const RegisterFile& regs) {
  using enum PrimitiveType;
  switch (regs.Get<reg::DrawInitiator>().primitive_type) {
    case kTriangleList:
    case kTriangleFan:
    case kTriangleStrip:
    case kTriangleWithWFlags:
    case kQuadList:
    case kQuadStrip:
    case kPolygon:
      return true;
    case kTrianglePatch:
    case kQuadPatch:
      return IsTessellated(regs);
    default:
      return false;
  }
}

bool IsPrimitiveLine(const RegisterFile& regs) {
  using enum PrimitiveType;
  const PrimitiveType type = regs.Get<reg::DrawInitiator>().primitive_type;
  return type == kLineList || type == kLineStrip || type == kLineLoop || type == k2DLineStrip ||
         (type == kLinePatch && IsTessellated(regs));
}

bool IsPrimitivePoint(const RegisterFile& regs) {
  return regs.Get<reg::DrawInitiator>().primitive_type == PrimitiveType::kPointList;
}

// False when no pixel can come of the draw. Culling both faces matters to polygons alone.
bool CanRasterize(const RegisterFile& regs, bool polygonal) {
  const auto mode = regs.Get<reg::SetupModeControl>();
  return DrawsIntoEdram(regs) &&
         regs.Get<reg::ProgramControl>().vertex_export_mode !=
             xenos::VertexExportMode::kMultipass &&
         regs.Get<reg::SurfaceInfo>().pitch != 0 &&
         !(polygonal && mode.cull_front && mode.cull_back);
}

reg::DepthControl GetEffectiveDepthControl(const RegisterFile& regs) {
  if (!DrawsIntoEdram(regs)) return {};
  auto control = regs.Get<reg::DepthControl>();
  // A test that passes everything and writes nothing has no effect, so it is turned off.
  if (!control.depth_write_enable && control.depth_function == xenos::CompareFunction::kAlways) {
    control.depth_test_enable = false;
  }
  return control;
}

// One offset is returned for both faces. The front's comes first, and the back's is used when the
// front is culled, disabled or zero. Other primitives have a switch of their own but take the
// front's values.
PolygonOffset GetPolygonOffset(const RegisterFile& regs, bool polygonal) {
  const auto mode = regs.Get<reg::SetupModeControl>();
  PolygonOffset result;
  if (polygonal ? mode.polygon_offset_front && !mode.cull_front : mode.polygon_offset_other) {
    result = {regs.Get<float>(reg::PA_SU_POLY_OFFSET_FRONT_SCALE),
              regs.Get<float>(reg::PA_SU_POLY_OFFSET_FRONT_OFFSET)};
  }
  if (polygonal && mode.polygon_offset_back && !mode.cull_back && result.scale == 0 &&
      result.offset == 0) {
    result = {regs.Get<float>(reg::PA_SU_POLY_OFFSET_BACK_SCALE),
              regs.Get<float>(reg::PA_SU_POLY_OFFSET_BACK_OFFSET)};
  }
  return result;
}

// False means that the draw can do without its pixel shader. Alpha can remove samples even when
// the colour mask is empty, so it is asked about separately.
bool PixelShaderRequired(const Shader& shader, const RegisterFile& regs, bool count_memory_export) {
  if (GetEdramMode(regs) != EdramMode::kColorDepth) return false;
  return shader.kills_pixels() || shader.writes_depth() ||
         (count_memory_export && shader.memexport_eM_written()) ||
         (shader.writes_color_target(0) && regs.Get<reg::ColorControl>().AlphaAffectsCoverage()) ||
         GetEffectiveColorMask(regs, shader.writes_color_targets());
}

uint32_t GetEffectiveColorMask(const RegisterFile& regs, uint32_t written_targets) {
  if (GetEdramMode(regs) != EdramMode::kColorDepth) return 0;
  uint32_t mask = 0;
  for (uint32_t target = 0; target < xenos::kColorTargetCount; ++target) {
    if (!(written_targets >> target & 1)) continue;
    const auto format = static_cast<uint32_t>(regs.GetColorInfo(target).format);
    const uint32_t existing = (1u << xenos::kColorTargetComponentCount[format]) - 1;
    if (const uint32_t written = regs[reg::RB_COLOR_MASK] >> 4 * target & existing) {
      // Components that the format lacks are marked as written, so that writing all that exist
      // gives a full mask. For two components, 0b0011 becomes 0b1111, which for target 1 is 0xF0.
      // If only lacking components are enabled, the target is left out.
      mask |= (written | (kAllComponents & ~existing)) << 4 * target;
    }
  }
  return mask;
}

reg::WindowOffset GetVertexWindowOffset(const RegisterFile& regs) {
  return regs.Get<reg::SetupModeControl>().window_offset_enable ? regs.Get<reg::WindowOffset>()
                                                                : reg::WindowOffset{};
}

// A disabled term is replaced by the one that changes nothing: 1 for a scale, 0 for an offset.
GuestViewport GetGuestViewport(const RegisterFile& regs) {
  const auto enables = regs.Get<reg::ViewportTransformControl>();
  const auto term = [&regs](bool enabled, reg::Index index, float otherwise) {
    return enabled ? regs.Get<float>(index) : otherwise;
  };
  return {.scale = {term(enables.x_scale_enable, reg::PA_CL_VPORT_XSCALE, 1),
                    term(enables.y_scale_enable, reg::PA_CL_VPORT_YSCALE, 1),
                    term(enables.z_scale_enable, reg::PA_CL_VPORT_ZSCALE, 1)},
          .offset = {term(enables.x_offset_enable, reg::PA_CL_VPORT_XOFFSET, 0),
                     term(enables.y_offset_enable, reg::PA_CL_VPORT_YOFFSET, 0),
                     term(enables.z_offset_enable, reg::PA_CL_VPORT_ZOFFSET, 0)}};
}

HostViewport ComputeHostViewport(const RegisterFile& regs, const HostViewportOptions& options) {
  const auto [scale, offset] = GetGuestViewport(regs);
  const auto clip = regs.Get<reg::ClipControl>();
  const reg::WindowOffset window = GetVertexWindowOffset(regs);
  const float to_centre =
      FLAGS(half_pixel_offset) ? regs.Get<reg::VertexControl>().to_pixel_center() : 0;

  const auto fit = clip.clip_disable ? FitUnclipped : FitClipped;
  // The limits are in host pixels and the fitting is in guest ones: 2560 at a scale of 2 is 1280.
  const HostAxis x =
      fit({scale[0], offset[0], window.x + to_centre}, options.x_limit / options.scale.x);
  const HostAxis y =
      fit({scale[1], offset[1], window.y + to_centre}, options.y_limit / options.scale.y);
  HostDepth z = FitDepth(clip, scale[2], offset[2], options);

  if (options.depth_control.depth_test_enable &&
      regs.Get<reg::DepthInfo>().format == xenos::DepthRenderTargetFormat::kD24FS8) {
    for (float* bound : {&z.min, &z.max}) {
      // Rounds the bound to a value that the guest's float depth can hold. This has to come before
      // the halving, as the guest's values span the full range.
      if (options.convert_z_to_float24) *bound = xenos::Decode20e4(xenos::Encode20e4(*bound, true));
      if (options.float24_in_half_range) *bound *= 0.5f;
    }
  }

  const float y_sign = options.negate_y ? -1 : 1;
  return {.left = x.start * options.scale.x,
          .top = y.start * options.scale.y,
          .width = x.size * options.scale.x,
          .height = y.size * options.scale.y,
          .z_min = z.min,
          .z_max = z.max,
          .ndc_scale = {x.ndc_scale, y.ndc_scale * y_sign, z.ndc_scale},
          .ndc_offset = {x.ndc_offset, y.ndc_offset * y_sign, z.ndc_offset}};
}

// The window's scissor moves with the window offset, the screen's does not, and the result is what
// both allow. It may be negative or have its ends crossed.
ScissorBounds GetScissorBounds(const RegisterFile& regs) {
  const auto start = regs.Get<reg::WindowScissorTopLeft>();
  const auto end = regs.Get<reg::WindowScissorBottomRight>();
  const auto offset =
      start.window_offset_disable ? reg::WindowOffset{} : regs.Get<reg::WindowOffset>();
  const auto screen_start = regs.Get<reg::ScreenScissor>(reg::PA_SC_SCREEN_SCISSOR_TL);
  const auto screen_end = regs.Get<reg::ScreenScissor>(reg::PA_SC_SCREEN_SCISSOR_BR);
  return {.left = std::max<int32_t>(start.x + offset.x, screen_start.x),
          .top = std::max<int32_t>(start.y + offset.y, screen_start.y),
          .right = std::min<int32_t>(end.x + offset.x, screen_end.x),
          .bottom = std::min<int32_t>(end.y + offset.y, screen_end.y)};
}

ScissorRect ComputeScissor(const RegisterFile& regs, bool clamp_to_surface_pitch) {
  const ScissorBounds bounds = GetScissorBounds(regs);
  const int32_t limit = clamp_to_surface_pitch ? regs.Get<reg::SurfaceInfo>().pitch : INT32_MAX;
  const uint32_t left = std::clamp(bounds.left, 0, limit);
  const uint32_t top = std::max(bounds.top, 0);
  // Not below the left edge, so crossed bounds give a width of 0: from 100 to 40 becomes 100 to
  // 100. The left edge is already within the limit, as std::clamp needs.
  const uint32_t right = std::clamp<int32_t>(bounds.right, left, limit);
  const uint32_t bottom = std::max<int32_t>(bounds.bottom, top);
  return {left, top, right - left, bottom - top};
}

// Adds to the list without clearing it, so the ranges of several shaders can be gathered in one.
void AddMemExportRanges(const RegisterFile& regs, const Shader& shader,
                        std::vector<MemExportRange>& ranges) {
  using enum xenos::TextureFormat;
  if (!shader.memexport_eM_written()) return;
  const uint32_t first_constant = regs.GetConstantRange(shader.type()).base;
  for (const uint32_t constant : shader.memexport_stream_constants()) {
    if (first_constant + constant >= xenos::kFloatConstantCount) continue;
    const auto stream =
        regs.GetFloatConstant<xenos::MemExportStreamConstant>(first_constant + constant);
    if (!stream.IsValid()) continue;
    const TextureFormatTraits& traits = GetTextureFormatTraits(stream.format);
    if (traits.kind != TextureFormatKind::kPlain) {
      ZUB_ERROR(Gpu, "Unsupported memexport format {}", traits.name);
      continue;
    }
    if (stream.format == k_8_A || stream.format == k_8_B || stream.format == k_8_8_8_8_A) {
      ZUB_WARN(Gpu,
               "Memexport done to an unresearched format {}, report the game to Yarvik developers!",
               traits.name);
    }

    const MemExportRange range{stream.base_words, stream.element_count * traits.bytes_per_block()};
    const auto same = std::ranges::find(ranges, range.base, &MemExportRange::base);
    if (same == ranges.end()) {
      ranges.push_back(range);
    } else {
      // Streams with the same base share one range of the larger size: 400 and 256 bytes give 400.
      // Ranges that overlap from different bases stay apart.
      same->size = std::max(same->size, range.size);
    }
  }
}

}  // namespace zub::graphics::draw_util
