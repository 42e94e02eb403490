/*
 * Turns the guest's registers and a draw's derived state into the constants that translated
 * shaders read. UpdateSystemConstantValues runs the helpers in turn on one SystemConstants, whose
 * values last from draw to draw. The flags word comes first and is assigned whole, since the depth
 * and stencil step may later add bits to it. Fields that a draw has no use for, such as point
 * sizes for triangles, are left as they were. On the ROV path UpdateEdram adds where the targets
 * lie, how they blend and how depth and stencil are tested.
 */
#include "draw/system_constants.h"

#include <algorithm>
#include <bit>

#include "draw/draw.h"
#include "zub/core/bits.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::graphics::d3d12 {
namespace {

using xenos::ColorTargetFormat;
using xenos::CompareFunction;

constexpr uint32_t FlagIf(bool condition, uint32_t flag) { return condition ? flag : 0; }

// Builds the word from nothing, so no bit of the last draw survives. The alpha test's function
// goes in as a number shifted into place, not as a single bit, so its field must not overlap the
// other flags.
uint32_t ComputeFlags(const RegisterFile& regs, const Draw& draw, reg::ColorControl color_control,
                      const RenderTargetSettings& settings) {
  const auto transform = regs.Get<reg::ViewportTransformControl>();
  uint32_t flags =
      FlagIf(draw.uses_memexport, kSysFlagSharedMemoryIsUav) |
      FlagIf(transform.xy_divided_by_w, kSysFlagXyDividedByW) |
      FlagIf(transform.z_divided_by_w, kSysFlagZDividedByW) |
      FlagIf(transform.w_not_reciprocal, kSysFlagWNotReciprocal) |
      FlagIf(draw.polygonal, kSysFlagPrimitivePolygonal) |
      FlagIf(draw_util::IsPrimitiveLine(regs), kSysFlagPrimitiveLine) |
      FlagIf(regs.Get<reg::DepthInfo>().format == xenos::DepthRenderTargetFormat::kD24FS8,
             kSysFlagDepthFloat24) |
      static_cast<uint32_t>(GetAlphaTestFunction(color_control)) << kSysFlagAlphaTestFunctionShift;
  // With gamma targets held as 16-bit unorm the shader gets no gamma flags. Otherwise target i
  // sets the flag of target 0 shifted left by i, so those bits have to be adjacent.
  if (settings.gamma_as_unorm16) return flags;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    flags |= FlagIf(regs.GetColorInfo(i).format == ColorTargetFormat::k_8_8_8_8_GAMMA,
                    kSysFlagColor0Gamma << i);
  }
  return flags;
}

void UpdateVertices(const RegisterFile& regs, const Draw& draw, SystemConstants& constants) {
  // Both levels go up by one: registers of 0 and 14 give a range of 1 to 15.
  constants.yv_tessellation_factor_range = {regs.Get<float>(reg::VGT_HOS_MIN_TESS_LEVEL) + 1,
                                            regs.Get<float>(reg::VGT_HOS_MAX_TESS_LEVEL) + 1};
  constants.yv_line_loop_closing_index = draw.primitives.line_loop_closing_index;
  constants.yv_vertex_index_endian = static_cast<uint32_t>(draw.primitives.host_index_endian);
  constants.yv_vertex_index_offset = regs.Get<reg::VertexIndex>(reg::VGT_INDX_OFFSET).index;
  constants.yv_vertex_index_min_max = {regs.Get<reg::VertexIndex>(reg::VGT_MIN_VTX_INDX).index,
                                       regs.Get<reg::VertexIndex>(reg::VGT_MAX_VTX_INDX).index};
  constants.yv_ndc_scale = draw.viewport.ndc_scale;
  constants.yv_ndc_offset = draw.viewport.ndc_offset;

  const auto clip = regs.Get<reg::ClipControl>();
  auto slot = constants.yv_user_clip_planes.begin();
  // Takes the lowest set bit, then clears it. The planes are packed: with 0, 3 and 5 enabled they
  // land in slots 0, 1 and 2, and later slots keep old values. Readers must count enabled planes,
  // not use the guest's plane numbers, as UserPlane in the geometry shader does.
  for (uint32_t planes = clip.enabled_user_planes(); planes; planes &= planes - 1) {
    // A plane is four registers in a row, so plane 3 starts 12 after the first.
    const uint32_t first = reg::PA_CL_UCP_0_X + 4 * std::countr_zero(planes);
    *slot++ = {regs.Get<float>(first), regs.Get<float>(first + 1), regs.Get<float>(first + 2),
               regs.Get<float>(first + 3)};
  }
}

void UpdatePoints(const RegisterFile& regs, const Draw& draw, ResolutionScale scale,
                  SystemConstants& constants) {
  if (!draw_util::IsPrimitivePoint(regs)) return;
  const auto limits = regs.Get<reg::PointMinMax>();
  const auto size = regs.Get<reg::PointSize>();
  // The register fields count eighths of a pixel of diameter: 8 becomes 1.0 and 12 becomes 1.5.
  constants.yv_point_vertex_diameter_min = limits.min_size / 8.0f;
  constants.yv_point_vertex_diameter_max = limits.max_size / 8.0f;
  constants.yv_point_constant_diameter = {size.width / 8.0f, size.height / 8.0f};
  // NDC spans 2 across the viewport and a radius is half a diameter, so the two factors cancel. At
  // a scale of 2 in a viewport 1280 wide, a guest diameter of 8 covers 16 host pixels, and its
  // radius is 8 * 2 / 1280 = 0.0125. An empty viewport counts as one pixel, to keep the division
  // finite.
  constants.yv_point_screen_diameter_to_ndc_radius = {
      static_cast<float>(scale.x) / std::max(draw.viewport.width, 1u),
      static_cast<float>(scale.y) / std::max(draw.viewport.height, 1u)};
}

void UpdateTextures(const Draw& draw, const D3D12TextureCache& textures,
                    SystemConstants& constants) {
  // Cleared first because the loop only sets bits; a slot that was scaled for an earlier draw
  // would otherwise stay marked.
  constants.yv_textures_resolution_scaled = 0;
  for (uint32_t used = draw.used_texture_mask; used; used &= used - 1) {
    const uint32_t slot = std::countr_zero(used);
    constants.yv_texture_swizzled_signs[slot] = textures.binding(slot).signs.bits;
    constants.yv_textures_resolution_scaled |=
        FlagIf(textures.binding(slot).is_resolution_scaled(), 1u << slot);
  }
}

void UpdateColorOutput(const RegisterFile& regs, reg::ColorControl control, bool is_rov_path,
                       SystemConstants& constants) {
  const xenos::MsaaSamples samples = regs.Get<reg::SurfaceInfo>().msaa_samples;
  constants.yv_sample_count_log2 = {SampleColumnsLog2(samples), SampleRowsLog2(samples)};
  constants.yv_alpha_test_reference = regs.Get<float>(reg::RB_ALPHA_REF);
  // Bit 8 says that alpha to mask is on, so that offsets of 0 still differ from the feature being
  // off.
  constants.yv_alpha_to_mask =
      FlagIf(control.alpha_to_mask_enable, 0x100 | control.alpha_to_mask_offsets);

  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    const reg::ColorInfo info = regs.GetColorInfo(i);
    const bool is_fixed_16 = info.format == ColorTargetFormat::k_16_16 ||
                             info.format == ColorTargetFormat::k_16_16_16_16;
    // The guest's -32 to 32 in a host target of -1 to 1.
    const bool is_shrunk = is_fixed_16 && !is_rov_path && FLAGS(snorm16_render_target_full_range);
    // Builds 2 to the power of the exponent straight from the bits of a float. An exponent of 0
    // gives 127 << 23, which is 1.0; a shrunk target with no bias of its own gives 122 << 23,
    // which is 1/32. The exponent must stay within -126 to 127 for this to be a normal number.
    const int32_t exponent = info.exp_bias - (is_shrunk ? 5 : 0);
    constants.yv_color_exp_bias[i] = std::bit_cast<float>((127 + exponent) << 23);
  }
}

// The rest is for the ROV path, on which pixel shaders do the output merger's work.

// Whether a target that is written lies on the depth buffer.
bool UpdateEdramColorTargets(const RegisterFile& regs, const Draw& draw, uint32_t tile_dwords,
                             SystemConstants& constants) {
  constexpr uint32_t kBlendFields = 0x1FFF1FFF;
  bool covers_depth = false;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    const reg::ColorInfo info = regs.GetColorInfo(i);
    const RovColorPackInfo pack =
        RenderTargetCache::ComputeInterlockColorPackInfo(info.format, draw.color_mask_of(i));
    // The mask is stored even for a target that the draw leaves alone, since it is what tells the
    // shader so.
    constants.yv_edram_rt_keep_mask[i] = pack.keep_mask;
    // Ones in both words mean that no bit of the target changes. Its other constants then keep old
    // values, and it has no say in whether depth is covered.
    if ((pack.keep_mask[0] & pack.keep_mask[1]) == UINT32_MAX) continue;
    covers_depth |= info.base_tile == regs.Get<reg::DepthInfo>().base_tile;
    // Tiles are turned into dwords of the scaled EDRAM here, so the shader has no need of the
    // scale to find a target.
    constants.yv_edram_rt_base_dwords_scaled[i] = info.base_tile * tile_dwords;
    constants.yv_edram_rt_format_flags[i] = GetEdramFormatFlags(info.format);
    constants.yv_edram_rt_clamp[i] = pack.clamp;
    // Keeps the low 13 bits of each half, so that a change in the remaining bits does not look
    // like a new blend state.
    constants.yv_edram_rt_blend_factors_ops[i] =
        reg::ToWord(regs.GetBlendControl(i)) & kBlendFields;
  }
  constants.yv_edram_blend_constant = GetBlendConstant(regs);
  return covers_depth;
}

void UpdateEdramPolygonOffset(const RegisterFile& regs, const Draw& draw, ResolutionScale scale,
                              SystemConstants& constants) {
  // The guest's slopes are per sixteenth of its own pixel.
  const float slope_scale = std::max(scale.x, scale.y) / 16.0f;
  // A host pixel at a scale of 2 spans half a guest pixel and so sees half the depth slope, which
  // the factor makes up for. At 2x2 a register value of 16 becomes 16 * 2 / 16 = 2. The constant
  // offset does not depend on pixels and stays unscaled. A disabled offset is zero.
  const auto offset = [&](bool enabled, reg::Index scale_register, reg::Index offset_register) {
    return enabled ? SystemConstants::PolygonOffset{regs.Get<float>(scale_register) * slope_scale,
                                                    regs.Get<float>(offset_register)}
                   : SystemConstants::PolygonOffset{};
  };
  const auto mode = regs.Get<reg::SetupModeControl>();
  // Lines and points have an enable bit of their own but share the front registers. The back then
  // copies the front, so it does not matter which way the shader takes such a primitive to face.
  constants.yv_edram_poly_offset_front =
      offset(draw.polygonal ? mode.polygon_offset_front : mode.polygon_offset_other,
             reg::PA_SU_POLY_OFFSET_FRONT_SCALE, reg::PA_SU_POLY_OFFSET_FRONT_OFFSET);
  constants.yv_edram_poly_offset_back =
      draw.polygonal ? offset(mode.polygon_offset_back, reg::PA_SU_POLY_OFFSET_BACK_SCALE,
                              reg::PA_SU_POLY_OFFSET_BACK_OFFSET)
                     : constants.yv_edram_poly_offset_front;
}

void UpdateEdramDepthStencil(const RegisterFile& regs, const Draw& draw,
                             reg::ColorControl color_control, SystemConstants& constants) {
  const reg::DepthControl control = draw.depth_control;
  // The ROV depth bits are still clear from ComputeFlags, so leaving here turns the shader's depth
  // and stencil work off.
  if (!control.stencil_enable && !control.depth_test_enable) return;
  // Stencil can be on without the depth test; depth then has to pass whatever the register's
  // function says, and is not written.
  const CompareFunction function =
      control.depth_test_enable ? control.depth_function : CompareFunction::kAlways;
  // The early write is for draws whose alpha cannot remove samples, since those are settled before
  // the shader has its colour.
  constants.yv_flags |=
      kSysFlagRovDepthStencil | static_cast<uint32_t>(function) << kSysFlagRovDepthFunctionShift |
      FlagIf(control.depth_test_enable && control.depth_write_enable, kSysFlagRovDepthWrite) |
      FlagIf(control.stencil_enable, kSysFlagRovStencilTest) |
      FlagIf(!color_control.AlphaAffectsCoverage(), kSysFlagRovDepthStencilEarlyWrite);
  if (!control.stencil_enable) return;

  // The operations are 12 bits of the depth control word: bits 8 to 19 for the front, 20 to 31 for
  // the back. The reference and masks come from a register for each face.
  const auto face = [&](reg::Index masks_register, uint32_t operations_shift) {
    const auto masks = regs.Get<reg::StencilRefMask>(masks_register);
    return SystemConstants::Stencil{masks.reference, masks.read_mask, masks.write_mask,
                                    reg::ToWord(control) >> operations_shift & 0xFFF};
  };
  const SystemConstants::Stencil front = face(reg::RB_STENCILREFMASK, 8);
  // Without a back face of its own, the back repeats the front.
  const bool has_back = draw.polygonal && control.back_stencil_enable;
  constants.yv_edram_stencil = {front, has_back ? face(reg::RB_STENCILREFMASK_BF, 20) : front};
}

void UpdateEdram(const RegisterFile& regs, const Draw& draw, reg::ColorControl color_control,
                 ResolutionScale scale, SystemConstants& constants) {
  // One tile's size in the scaled EDRAM, by which bases and pitch below are multiplied; both must
  // use the same unit.
  const uint32_t tile_dwords =
      xenos::kEdramTileWidthSamples * xenos::kEdramTileHeightSamples * scale.area();
  const auto surface = regs.Get<reg::SurfaceInfo>();
  // A part of a tile takes up a whole one: if a tile is 80 pixels wide, a pitch of 1290 needs 17.
  constants.yv_edram_32bpp_tile_pitch_dwords_scaled =
      DivideRoundingUp(surface.pitch, TileWidthPixels(surface.msaa_samples)) * tile_dwords;
  constants.yv_edram_depth_base_dwords_scaled = regs.Get<reg::DepthInfo>().base_tile * tile_dwords;

  UpdateEdramPolygonOffset(regs, draw, scale, constants);
  // A written colour target with depth's base tile shares its memory. Colour wins there: the depth
  // and stencil flags stay clear, so the two do not overwrite each other.
  const bool color_covers_depth = UpdateEdramColorTargets(regs, draw, tile_dwords, constants);
  if (!color_covers_depth) UpdateEdramDepthStencil(regs, draw, color_control, constants);
}

}  // namespace

void UpdateSystemConstantValues(const RegisterFile& regs, const Draw& draw,
                                reg::ColorControl color_control,
                                const D3D12RenderTargetCache& render_target_cache,
                                const D3D12TextureCache& texture_cache,
                                SystemConstants& constants) {
  const bool is_rov_path = render_target_cache.RenderTargetPathInUse() == RenderTargetPath::kRov;
  const ResolutionScale scale = render_target_cache.draw_resolution_scale();
  // Has to come before UpdateEdram, which ors into this word; afterwards it would wipe the depth
  // and stencil bits.
  constants.yv_flags = ComputeFlags(regs, draw, color_control, render_target_cache.settings());
  UpdateVertices(regs, draw, constants);
  UpdatePoints(regs, draw, scale, constants);
  UpdateTextures(draw, texture_cache, constants);
  UpdateColorOutput(regs, color_control, is_rov_path, constants);
  if (is_rov_path) UpdateEdram(regs, draw, color_control, scale, constants);
}

}  // namespace zub::graphics::d3d12
