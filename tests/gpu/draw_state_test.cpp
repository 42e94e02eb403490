/*
 * Writes guest registers and checks the host state derived from them: culling, depth and colour
 * masks, viewports, scissors, memory exports and, in the second fixture, copies out of the EDRAM.
 * The helpers fill one register file and one memory, and the functions under test read both.
 * Registers keep their values within a test, so later checks build on earlier ones and the order
 * of the steps matters. Messages collected in the log show why something was refused or replaced.
 */
#include "gpu_fixture.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/resolve_info.h"
#include "zub/graphics/texture_layout.h"

namespace zub::graphics::draw_util {
namespace {

using testing::_;
using testing::FieldsAre;
using xenos::ColorTargetFormat;
using xenos::MsaaSamples;
using xenos::TextureFormat;

// Starts from a surface 1280 wide and a scissor of 8192 by 8192, so that nothing is cut before a
// test narrows it.
class DrawStateTest : public GpuStateTest {
 protected:
  DrawStateTest() {
    Set(reg::ModeControl{.edram_mode = xenos::EdramMode::kColorDepth});
    Set(reg::SurfaceInfo{.pitch = 1280});
    SetScissor(8192, 8192);
  }

  HostViewportOptions options{.x_limit = 0x7FFF, .y_limit = 0x7FFF};
};

TEST_F(DrawStateTest, FacesDecideCullingAndOffsets) {
  // Scale and offset of the front come first, then those of the back: an expected offset of 2 is
  // the front's, 4 the back's. 0x1800 gives the front's, and 0x1801, with the front culled, the
  // back's. With both faces culled polygons draw nothing, but lines and points have no faces and
  // still appear.
  SetFloats(reg::PA_SU_POLY_OFFSET_FRONT_SCALE, {1, 2, 3, 4});
  const struct {
    uint32_t mode;
    bool polygonal;
    bool rasterizes;
    float offset;
  } kCases[] = {{0x1800, true, true, 2},  {0x1801, true, true, 4},  {0x1000, true, true, 4},
                {0x1803, true, false, 0}, {0x1803, false, true, 0}, {0x2003, false, true, 2}};
  for (const auto& c : kCases) {
    regs.Set(reg::PA_SU_SC_MODE_CNTL, c.mode);
    EXPECT_EQ(CanRasterize(regs, c.polygonal), c.rasterizes) << c.mode;
    EXPECT_EQ(GetPolygonOffset(regs, c.polygonal).offset, c.offset) << c.mode;
  }
  // A surface without a pitch has no room for pixels, so not even lines and points are drawn.
  Set(reg::SurfaceInfo{});
  EXPECT_FALSE(CanRasterize(regs, false));
}

TEST_F(DrawStateTest, WhatCannotChangeAnythingIsLeftOut) {
  // Only the first word changes: 0x73 comes back without bit 1. The others have to pass as they
  // are.
  for (const auto& [control, effective] : {std::pair(0x73u, 0x71u), {0x76, 0x76}, {0x32, 0x32}}) {
    regs.Set(reg::RB_DEPTHCONTROL, control);
    EXPECT_EQ(reg::ToWord(GetEffectiveDepthControl(regs)), effective);
  }

  const auto shader = Analyze(xenos::ShaderType::kPixel, "exece\nmax oC0, r0, r0");
  Set(reg::ColorInfo{.format = ColorTargetFormat::k_32_FLOAT}, reg::RB_COLOR_INFO);
  regs.Set(reg::RB_COLOR_INFO + 3, 9 << 16);  // target 2 has no format
  // Four bits for each target, the lowest for target 0. Its format has a single component, so 1
  // already covers everything and becomes F. Target 1 keeps its 5, target 2 has no format, and
  // target 3 is not among those the shader writes: 0x5F.
  regs.Set(reg::RB_COLOR_MASK, 0xFF51);
  EXPECT_EQ(GetEffectiveColorMask(regs, 0b0111), 0x5Fu);
  EXPECT_TRUE(PixelShaderRequired(*shader, regs, true));
  // The 6 for target 0 names only components that its format lacks, and the shader writes no other
  // target. It is needed again once the alpha test can drop pixels, but not when only depth is
  // drawn.
  regs.Set(reg::RB_COLOR_MASK, 0xFFF6);
  EXPECT_FALSE(PixelShaderRequired(*shader, regs, true));
  Set(reg::ColorControl{.alpha_test_enable = true});
  EXPECT_TRUE(PixelShaderRequired(*shader, regs, true));
  Set(reg::ModeControl{.edram_mode = xenos::EdramMode::kDepthOnly});
  EXPECT_FALSE(PixelShaderRequired(*shader, regs, true));
}

TEST_F(DrawStateTest, TheHostsViewportPutsVerticesWhereTheGuestsDoes) {
  regs.Set(reg::PA_CL_VTE_CNTL, 0x3F);
  Set(reg::SetupModeControl{.window_offset_enable = true});
  Set(reg::WindowOffset{.x = -100, .y = 3});
  SetFloats(reg::PA_CL_VPORT_XSCALE, {640, 640, -360.25, 360, 1, 0});
  options.scale.x = 2;
  options.negate_y = true;
  for (const bool clip_disable : {false, true}) {
    // With clipping, the guest's viewport reaches from -100 to 1180 after the window offset. Cut
    // at 0 and doubled, that is 2360. Without clipping, vertices outside count too, so the host's
    // viewport covers 8192 pixels, doubled to 16384.
    Set(reg::ClipControl{.clip_disable = clip_disable});
    const HostViewport host = ComputeHostViewport(regs, options);
    EXPECT_EQ(host.width, clip_disable ? 16384u : 2360u);
    // Follows a vertex at 0.5 in both directions through the host's scale, offset and viewport,
    // and compares it with the guest's own formula: 320 + 640 - 100 + 0.5 is 860.5, doubled 1721.
    // The vertical axis is turned over because of negate_y.
    const float x = 0.5f * host.ndc_scale[0] + host.ndc_offset[0];
    const float y = 0.5f * host.ndc_scale[1] + host.ndc_offset[1];
    EXPECT_NEAR(host.left + (1 + x) / 2 * host.width, 2 * (320 + 640 - 100 + 0.5), 0.01);
    EXPECT_NEAR(host.top + (1 - y) / 2 * host.height, -180.125 + 360 + 3 + 0.5, 0.01);
  }

  Set(reg::ClipControl{});
  // Nothing of the viewport is left on the surface, or its place is no number. The horizontal
  // scale and offset then fall back to 1 and 0, since dividing by an empty width would give no
  // usable value.
  for (const float offset : {-2000.0f, NAN}) {
    Set(offset, reg::PA_CL_VPORT_XOFFSET);
    EXPECT_THAT(ComputeHostViewport(regs, options),
                FieldsAre(0, _, 0, _, _, _, ElementsAre(1, _, _), ElementsAre(0, _, _)));
  }
}

TEST_F(DrawStateTest, DepthRangesAreOrderedAndFitTheFormat) {
  const auto depth = [this] {
    const HostViewport host = ComputeHostViewport(regs, options);
    return std::array{host.z_min, host.z_max, host.ndc_scale[2], host.ndc_offset[2]};
  };
  regs.Set(reg::PA_CL_VTE_CNTL, 0x3F);
  // Depth is 0.5 - 0.25 z. For z from -1 to 1 that spans 0.25 to 0.75, for z from 0 only 0.25 to
  // 0.5. The range is given in rising order and the scale carries the minus sign, unless a
  // reversed range is allowed.
  SetFloats(reg::PA_CL_VPORT_ZSCALE, {-0.25, 0.5});
  EXPECT_THAT(depth(), ElementsAre(0.25, 0.75, -0.5, 0.5));
  Set(reg::ClipControl{.z_from_zero = true});
  EXPECT_THAT(depth(), ElementsAre(0.25, 0.5, -1, 1));
  options.allow_reversed_depth = true;
  EXPECT_THAT(depth(), ElementsAre(0.5, 0.25, 1, 0));

  Set(reg::DepthInfo{.format = xenos::DepthRenderTargetFormat::kD24FS8});
  // A shader that writes depth itself is not bound to the viewport's range, so the whole range of
  // the format is opened, here the lower half of the host's.
  options.depth_control.depth_test_enable = options.float24_in_half_range =
      options.pixel_shader_writes_depth = true;
  EXPECT_THAT(depth(), ElementsAre(0, 0.5, 1, 0));
}

TEST_F(DrawStateTest, ScissorsAreIntersected) {
  Set(reg::WindowScissorTopLeft{.x = 10, .y = 20});
  Set(reg::WindowOffset{.x = -30, .y = 5});
  Set(reg::ScreenScissor{.x = -7, .y = 0}, reg::PA_SC_SCREEN_SCISSOR_TL);
  Set(reg::ScreenScissor{.x = 2000, .y = 100}, reg::PA_SC_SCREEN_SCISSOR_BR);
  // The window corner moves to -20, 25. The screen's corner at -7 cuts it, and negative columns do
  // not exist, so x starts at 0; rows 25 to 100 are 75. With true as the last argument the
  // surface's pitch cuts too: 1280 - 10 is 1270.
  EXPECT_EQ(ComputeScissor(regs, false), (ScissorRect{0, 25, 2000, 75}));
  Set(reg::WindowScissorTopLeft{.x = 10, .y = 200, .window_offset_disable = true});
  EXPECT_EQ(ComputeScissor(regs, true), (ScissorRect{10, 200, 1270, 0}));
}

TEST_F(DrawStateTest, MemoryExportsNameTheirStreams) {
  std::string text;
  for (int i = 0; i < 4; ++i) {
    text += fmt::format("alloc export = 1\nexec\nmad eA, r0, c9, c{}\nmax eM0, r0, r0\n", i);
  }
  const auto shader = Analyze(xenos::ShaderType::kVertex, text + "exece\nnop");
  Set(reg::ConstantRange{.base = 16}, reg::SQ_VS_CONST);
  SetWords(reg::SHADER_CONSTANT_000_X + 4 * 16,
           {0x40000100, 0, 0x4B000600, 0x4B000010,    // 16 elements of 4 bytes
            0x40000100, 0, 0x4B002600, 0x4B000008,    // 8 of 16, at the same place
            0x40000200, 0, 0x4B001200, 0x4B000008,    // compressed
            0x00000300, 0, 0x4B000600, 0x4B000008});  // no address
  // The first two streams begin at the same address with 64 and 128 bytes and merge into the
  // longer one. The compressed one is dropped with a message, the one without an address silently.
  std::vector<MemExportRange> ranges;
  AddMemExportRanges(regs, *shader, ranges);
  EXPECT_THAT(ranges, ElementsAre(MemExportRange{0x100, 128}));
  EXPECT_THAT(log.Take(), ElementsAre("Unsupported memexport format k_DXT1"));
}

class ResolveTest : public DrawStateTest {
 protected:
  static constexpr uint32_t kDest = 0x1000000;

  ResolveTest() {
    Set(reg::CopyDestPitch{.pitch = 1280, .height = 720});
    Set(reg::CopyDestInfo{.format = TextureFormat::k_8_8_8_8});
    regs.Set(reg::RB_COPY_DEST_BASE, kDest);
    SetRectangle(0, 0, 1280, 720);
  }

  // As the guest's library gives it.
  void SetRectangle(float left, float top, float right, float bottom) {
    // Three corners are enough, as the fourth follows from them. All are moved back by half a
    // pixel.
    SetVertices({left - 0.5f, top - 0.5f, right - 0.5f, top - 0.5f, right - 0.5f, bottom - 0.5f});
  }
  // For copies that must succeed: value() throws if the copy was refused.
  ResolveInfo Resolve() {
    return GetResolveInfo(regs, GuestMemoryReader(memory), resolve_options).value();
  }
  // Compares only the last message, so it does not matter what was logged before.
  void ExpectRefusal(const char* message) {
    EXPECT_FALSE(GetResolveInfo(regs, GuestMemoryReader(memory), {}));
    EXPECT_THAT(log.Take().back(), HasSubstr(message));
  }

  ResolveOptions resolve_options;
};

TEST_F(ResolveTest, FindsARectangleInTheEdramAndInTheTexture) {
  Set(reg::SurfaceInfo{.pitch = 1280, .msaa_samples = MsaaSamples::k2X});
  Set(reg::CopyControl{.color_target = 1, .depth_clear_enable = true});
  Set(reg::ColorInfo{.base_tile = 2000, .format = ColorTargetFormat::k_32_32_FLOAT},
      reg::RB_COLOR1_INFO);
  Set(reg::DepthInfo{.base_tile = 100});
  Set(reg::CopyDestInfo{.format = TextureFormat::k_32_32_FLOAT});
  SetRectangle(107, 41, 200.5, 57);
  const ResolveInfo info = Resolve();

  // Pixels 104 to 200 and 40 to 64: from the second tile of the sixth row.
  EXPECT_EQ(reg::ToWord(info.color_edram),
            32u | 1 << 10 | (2000 + 162 - 2048) << 13 | 15 << 24 | 1 << 28);
  EXPECT_EQ(reg::ToWord(info.depth_edram), 16u | 1 << 10 | 1 << 12 | 181 << 13);
  EXPECT_EQ(reg::ToWord(info.coordinates), 3u | 12 << 5 | 1 << 16 | 1 << 19);
  EXPECT_EQ(reg::ToWord(info.dest_coordinates), 40u | 23 << 10 | 1 << 20 | 1 << 24);
  // The texture is stored in blocks of 32 by 32 texels, 8192 bytes each and 40 to a row. Pixel
  // 104, 40 lies in the second row, fourth block, and columns 104 to 200 touch four blocks.
  EXPECT_EQ(info.dest_base, kDest + (40 + 3) * 8192);
  EXPECT_EQ(info.dest_range_start, info.dest_base);
  EXPECT_EQ(info.dest_range_length, 4u * 8192);
  EXPECT_EQ(ComputeResolveEdramTileSpan(info.color_edram, info.coordinates, info.height_div_8),
            (ResolveEdramTileSpan{114, 3, 3}));
  // 96 by 24 pixels become 192 by 72 at this scale, which makes 6 by 9 groups of 32 by 8.
  EXPECT_THAT(info.GetCopyShader({2, 3}),
              FieldsAre(ResolveCopyShaderIndex::kFast64bpp1x2xMsaa, _, 6, 9));
}

TEST_F(ResolveTest, TheRangeHoldsEveryTexelOfEverySlice) {
  SetRectangle(72, 40, 200, 72);
  constexpr TextureFormat kBySize[] = {TextureFormat::k_8, TextureFormat::k_16,
                                       TextureFormat::k_16_16, TextureFormat::k_32_32_FLOAT,
                                       TextureFormat::k_32_32_32_32_FLOAT};
  // Five sizes of texel times eight slices. The low part of the round is the slice, the rest the
  // size.
  for (uint32_t round = 0; round < 8 * std::size(kBySize); ++round) {
    const uint32_t slice = round % 8;
    const uint32_t size_log2 = round / 8;
    Set(reg::CopyDestInfo{.is_3d = true, .slice = slice, .format = kBySize[size_log2]});
    const ResolveInfo info = Resolve();
    EXPECT_EQ(info.dest_coordinates.offset_x_div_8, 1u);
    for (uint32_t i = 0; i < 128 * 32; ++i) {
      const uint32_t address = kDest + texture_layout::TiledOffset3D(72 + i % 128, 40 + i / 128,
                                                                     slice, 1280, 720, size_log2);
      // The difference is unsigned, so an address before the start wraps to a huge number and
      // fails as well: one comparison covers both ends.
      ASSERT_LT(address - info.dest_range_start, info.dest_range_length) << round << ' ' << i;
    }
  }
}

TEST_F(ResolveTest, CopiesBitsUnlessSomethingHasToBeComputed) {
  using enum ResolveCopyShaderIndex;
  using enum xenos::CopySampleSelect;
  Set(reg::SurfaceInfo{.pitch = 1280, .msaa_samples = MsaaSamples::k4X});
  // Bits can be copied as they are if the layouts agree. Averaged samples, an exponent bias or
  // another size of pixel need the full shader, and a compressed destination has none, which
  // leaves an empty range. For depth the bias and the swap are ignored, so the last case is a
  // plain copy again.
  const struct {
    reg::CopyControl control;
    reg::CopyDestInfo dest;
    ResolveCopyShaderIndex shader;
  } kCases[] = {
      {{}, {.format = TextureFormat::k_8_8_8_8_A}, kFast32bpp4xMsaa},
      {{.sample_select = k0123}, {.format = TextureFormat::k_8_8_8_8}, kFull32bpp},
      {{}, {.format = TextureFormat::k_8_8_8_8, .exp_bias = -1}, kFull32bpp},
      {{}, {.format = TextureFormat::k_5_6_5}, kFull16bpp},
      {{}, {.format = TextureFormat::k_DXT1}, kNone},
      {{.source_is_depth = true, .sample_select = k23},
       {.exp_bias = 3, .swap_red_blue = true},
       kFast32bpp4xMsaa},
  };
  for (const auto& c : kCases) {
    log.Take();
    Set(c.control);
    Set(c.dest);
    const ResolveInfo info = Resolve();
    EXPECT_EQ(info.GetCopyShader({1, 1}).shader, c.shader);
    EXPECT_EQ(info.dest_range_length == 0, c.shader == kNone);
  }
  EXPECT_THAT(
      log.Take(),
      ElementsAre("Incorrect resolve sample selected for 4-sample depth: 5, treating like 2"));
  EXPECT_EQ(reg::ToWord(Resolve().dest_info), 22u << 7);

  Set(reg::CopyControl{});
  Set(reg::ColorInfo{.format = ColorTargetFormat::k_16_16}, reg::RB_COLOR_INFO);
  // The destination still asks for the bias of 3 from the last case, which counts again now that
  // the source is colour. The reduced range takes 5 off: -2.
  resolve_options = {.scale = {2, 1}, .rg16_range_reduced = true};
  EXPECT_EQ(Resolve().dest_info.exp_bias, -2);
  EXPECT_TRUE(Resolve().color_edram.fill_half_pixel_offset);
}

TEST_F(ResolveTest, IsCutToTheSurfaceOrRefused) {
  SetScissor(0x3FFF, 0x3FFF);
  SetRectangle(-50, -50, 1e9, 1e9);
  // The surface ends the width at 1280, which is 160 blocks of 8. The scissor ends the height at
  // 16383, which holds 2047 whole ones.
  EXPECT_EQ(Resolve().coordinates.width_div_8, 160u);
  EXPECT_EQ(Resolve().height_div_8, 2047u);

  // Each fault stays in the registers while the next is added, and the newest has to be the one
  // reported. This fixes the order of the checks: command, vertex format, samples, and the empty
  // region last.
  SetRectangle(1280, 0, 1300, 8);
  ExpectRefusal("Resolve region is empty");
  regs.Set(reg::RB_SURFACE_INFO, 3 << 16);
  ExpectRefusal("8x MSAA");
  regs.Set(reg::SHADER_CONSTANT_FETCH_00_0, 0x1FFFFFF3);
  ExpectRefusal("Unsupported resolve vertex buffer format");
  regs.Set(reg::RB_COPY_CONTROL, 2 << 20);
  ExpectRefusal("Unsupported resolve copy command 2");
}

}  // namespace
}  // namespace zub::graphics::draw_util
