// Draws, from packets to the picture in guest memory.

#include "draw/draw.h"

#include <atomic>
#include <thread>

#include "backend_test.h"
#include "draw/title_workarounds.h"

namespace zub::test {
namespace {

using enum xenos::PrimitiveType;
using Vertices = std::vector<GuestScene::Vertex>;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_P(PathTest, EveryPrimitiveTypeCoversItsPixels) {
  // Pictures are rows from the top, with a dot where nothing was drawn. The triangle ends at 4.9
  // because at 5 the centre of pixel (3, 1) would lie right on its edge. A rectangle has three
  // corners given and the fourth worked out: (0, 0), (2, 0) and (0, 1) are completed by (2, 1).
  const struct {
    xenos::PrimitiveType type;
    Vertices vertices;
    const char* picture;
  } cases[] = {
      {kPointList, {{1, 1}, {3, 3}}, "RR.. RR.. ..RR ..RR"},
      {kTriangleList, {{0, 0}, {4.9f, 0}, {0, 4.9f}}, "RRRR RRR. RR.. R..."},
      {kTriangleStrip, {{1, 0}, {3, 0}, {1, 2}, {3, 2}, {1, 3}, {3, 3}}, ".RR. .RR. .RR. ...."},
      {kTriangleFan, {{1, 1}, {4, 1}, {4, 3}, {1, 3}}, ".... .RRR .RRR ...."},
      {kRectangleList, {{0, 0}, {2, 0}, {0, 1}, {4, 2}, {4, 4}, {3, 2}}, "RR.. .... ...R ...R"},
      {kQuadList,
       {{0, 0}, {1, 0}, {1, 4}, {0, 4}, {2, 1}, {4, 1}, {4, 2}, {2, 2}},
       "R... R.RR R... R..."},
  };
  // This reaches one pixel to each side, so the point at (1, 1) covers pixels 0 and 1 in both
  // directions.
  scene().Set(reg::PointSize{16, 16});
  for (const auto& [type, vertices, picture] : cases) {
    scene().SetVertices(vertices);
    scene().Draw(type, vertices.size());
    // The resolve also leaves the target black for the next case, whose picture shows nothing of
    // this one.
    EXPECT_EQ(ResolveAndSketch(4, 4), picture) << static_cast<int>(type);
  }
}

// Which of its ends a line covers is the device's matter: these end outside of what is looked at.
TEST_F(BackendTest, LinesJoinAsTheirTypeSays) {
  const std::pair<xenos::PrimitiveType, const char*> cases[] = {
      {kLineList, ".... RRRR .... RRRR"},
      {kLineStrip, ".... RRRR .... RRRR"},
      {kLineLoop, ".... RRRR .... RRRR"},
  };
  Start();
  for (const auto& [type, picture] : cases) {
    // As a list these are two lines, in rows 1 and 3. A strip and a loop also join the second
    // corner to the third, which is the line through pixel (9, 2).
    scene().SetVertices({{0, 1.5f}, {9.5f, 1.5f}, {9.5f, 3.5f}, {0, 3.5f}});
    scene().Draw(type, 4);
    scene().Resolve();
    EXPECT_EQ(scene().Sketch(4, 4), picture);
    EXPECT_EQ(scene().PictureAt(9, 2) != 0, type != kLineList);

    // The edge from the last corner back to the first is the one that passes pixel (2, 6), and a
    // loop alone draws it. For a list, the third corner has no partner and is left out.
    scene().SetVertices({{2.5f, 0}, {9, 9}, {2.5f, 9}});
    scene().Draw(type, 3);
    scene().Resolve();
    EXPECT_EQ(scene().PictureAt(2, 6) != 0, type == kLineLoop);
  }
}

TEST_F(BackendTest, IndicesAreSwappedOffsetAndRestarted) {
  // The first vertex is never meant to be used: with the offset of 1 set below, index 0 reads (0,
  // 0).
  Start().SetVertices({{9, 9}, {0, 0}, {4, 0}, {0, 1}, {4, 1}, {0, 3}, {4, 3}, {0, 4}, {4, 4}});
  scene().Set(reg::VGT_INDX_OFFSET, 1u);
  scene().Set(reg::SetupModeControl{.primitive_reset_enable = true});

  // The host restarts at all ones only: the others are converted.
  for (const uint16_t restart : {0xFFFF, 77}) {
    scene().Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, uint32_t{restart});
    // Four indices make row 0 and four more make row 3. Were the restart missed, the strip would
    // run on through the rows between.
    scene().DrawIndexed<be_u16>(kTriangleStrip, {0, 1, 2, 3, restart, 4, 5, 6, 7});
    EXPECT_EQ(ResolveAndSketch(4, 4), "RRRR .... .... RRRR");
    // In 32 bits 0xFFFF is not all ones, so here both restart values have to be converted. The two
    // fans cover rows 1 and 2, and row 3.
    scene().DrawIndexed<be_u32>(kTriangleFan, {2, 3, 5, 4, restart, 4, 5, 7, 6});
    EXPECT_EQ(ResolveAndSketch(4, 4), ".... RRRR RRRR RRRR");
  }
  // The index in the buffer has all 32 bits set and still restarts: bits above the mask do not
  // count in the comparison.
  scene().Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, xenos::kVertexIndexMask);
  scene().DrawIndexed<be_u32>(kTriangleStrip, {0, 1, 2, 3, UINT32_MAX, 4, 5, 6, 7});
  EXPECT_EQ(ResolveAndSketch(4, 4), "RRRR .... .... RRRR");
}

TEST_F(BackendTest, PolygonsCanBeDrawnAsTheirEdges) {
  Start().Set(reg::SetupModeControl{.polygon_mode = xenos::PolygonMode::kPerFace,
                                    .front_fill = xenos::PolygonFill::kLines,
                                    .back_fill = xenos::PolygonFill::kLines});
  // The upper edge runs through the centres of row 1, where pixel (4, 1) is looked at. Pixel (4,
  // 4) is well inside and must stay empty.
  scene().SetVertices({{0, 1.5f}, {30, 1.5f}, {0, 30}});
  scene().Draw(kTriangleList, 3);
  scene().Resolve();
  EXPECT_NE(scene().PictureAt(4, 1), 0);
  EXPECT_EQ(scene().PictureAt(4, 4), 0);
}

TEST_P(PathTest, DepthStencilCullingAndBlendingApply) {
  using xenos::CompareFunction;
  reg::DepthControl control{.depth_test_enable = true, .depth_write_enable = true};
  // Row 0 shows the depth test. Red lies at 0.25, green at 0.5 fails behind it and is left with
  // pixel 2, and blue at 0.125 passes in front: "BRG.".
  control.depth_function = CompareFunction::kLess;
  scene().Set(control);
  scene().Fill(0, 0, 2, 1, 0.25f);
  scene().SetColor(GuestScene::kGreen);
  scene().Fill(0, 0, 3, 1, 0.5f);
  scene().SetColor(GuestScene::kBlue);
  scene().Fill(0, 0, 1, 1, 0.125f);

  // Marks two pixels without a pixel shader, then draws where the mark is.
  control = {.stencil_enable = true};
  control.stencil_function = CompareFunction::kAlways;
  control.stencil_pass = xenos::StencilOp::kReplace;
  scene().Set(control);
  scene().Set(reg::RB_STENCILREFMASK, reg::StencilRefMask{5, 0xFF, 0xFF});
  // With depth only, the fill writes the mark 5 into pixels 1 and 2 of row 1 and no colour.
  scene().Set(reg::ModeControl{xenos::EdramMode::kDepthOnly});
  scene().Fill(1, 1, 3, 2);
  scene().Set(reg::ModeControl{xenos::EdramMode::kColorDepth});
  // Only where the stencil holds 5 does the blue fill over the whole row pass, which gives ".BB.".
  control.stencil_function = CompareFunction::kEqual;
  scene().Set(control);
  scene().Fill(0, 1, 4, 2);
  scene().Set(reg::DepthControl{});

  scene().Set(reg::SetupModeControl{.cull_back = true, .front_is_clockwise = true});
  // On the screen the first quad runs clockwise and is a front. The second starts downwards, runs
  // the other way and is culled, which leaves "BB..".
  scene().SetVertices({{0, 2}, {2, 2}, {2, 3}, {0, 3}, {2, 2}, {2, 3}, {4, 3}, {4, 2}});
  scene().Draw(kQuadList, 8);
  scene().Set(reg::SetupModeControl{});

  scene().Fill(0, 3, 3, 4);
  // White times the green constant is added to what is there: blue turns into cyan, and the empty
  // pixel 3 turns green.
  scene().SetBlending(xenos::BlendFactor::kConstantColor, xenos::BlendFactor::kOne);
  scene().Set(reg::RB_BLEND_RED, GuestScene::kGreen);
  scene().SetColor({1, 1, 1, 1});
  scene().Fill(1, 3, 4, 4);

  EXPECT_EQ(ResolveAndSketch(4, 4), "BRG. .BB. BB.. BCCG");
}

// Eight draws differ in one or two pieces of state each, most of them with no wait in between. If
// a draw took over what belongs to another, its letter in the final row would be wrong.
TEST_P(PathTest, EachDrawHasItsOwnConstantsTexturesAndSamplers) {
  // The colour is the texel at the place that constant 7 names, so the constant, the texture and
  // the sampler each show in the picture.
  constexpr std::string_view kTextured = R"(
      exec
        max r0, c7, c7
        tfetch2D r0, r0.xy, tf3
      alloc colors
      exece
        max oC0, r0, r0)";
  // Two texels in a row, red and green or blue and white.
  GuestTexture first{.width = 2, .height = 1, .tiled = false}, second = first;
  second.base += 0x1000;
  scene().Write(first.base, std::array{0x0000FFu, 0x00FF00u});
  scene().Write(second.base, std::array{0xFF0000u, 0xFFFFFFu});
  // The same texture as the second but with another sampler, so that nothing else changes between
  // the third and the fourth draw.
  xenos::TextureFetchConstant clamped = second.Fetch();
  clamped.clamp_x = xenos::ClampMode::kClampToEdge;

  scene().SetVertices({{0, 0}, {8, 0}, {0, 1}});
  uint32_t x = 0;
  const auto draw = [&] {
    // Each draw covers everything from its own column to the right, and the next one leaves that
    // column alone. In the end column x shows the colour of draw x.
    scene().Set(reg::WindowScissorTopLeft{.x = x++});
    scene().Draw(kRectangleList, 3);
  };
  scene().SetShader(xenos::ShaderType::kPixel, kTextured);
  scene().SetTexture(3, first.Fetch());
  scene().SetPixelConstant(7, {0.25f, 0.5f});
  draw();
  // Writes the x of constant 7 alone, as a single register. 1.75 wraps around to 0.75, the green
  // texel.
  scene().Set(reg::SHADER_CONSTANT_256_X + 4 * 7, 1.75f);
  draw();
  scene().SetTexture(3, second.Fetch());
  // Wrapped around, 1.25 is 0.25 and gives blue. Clamped, in the next draw, it is the right edge
  // and gives white.
  scene().SetPixelConstant(7, {1.25f, 0.5f});
  draw();
  scene().SetTexture(3, clamped);
  draw();
  // A constant changes while no shader reads it.
  scene().SetShader(xenos::ShaderType::kPixel, GuestScene::kPlainPixelShader);
  draw();
  // Set between a draw that does not use the constant and one that does. A stale 1.25 would give
  // white here, not blue.
  scene().SetPixelConstant(7, {0.25f, 0.5f});
  scene().SetShader(xenos::ShaderType::kPixel, kTextured);
  draw();
  // So does the texture's memory, and then everything is forgotten.
  scene().Execute();
  // Turns the first texel yellow. Both draws that follow must show it, the second after the caches
  // were emptied.
  scene().Write(second.base, std::array{0x00FFFFu});
  draw();
  scene().system.ClearCaches();
  scene().Swap();
  draw();

  scene().Set(reg::WindowScissorTopLeft{});
  EXPECT_EQ(ResolveAndSketch(8, 1), "RGBWRBYY");
}

// It takes the place of one that was white.
TEST_F(BackendTest, ATextureOutsideMemoryIsBlack) {
  GuestTexture texture{.width = 1024, .height = 1024};
  Start().Write(texture.base, std::vector<uint32_t>(1024 * 1024, 0xFFFFFF));
  scene().SetShader(xenos::ShaderType::kPixel,
                    "exec\n tfetch2D r0, r0.xy, tf1\n alloc colors\n exece\n max oC0, r0, r0");
  // The first round proves that the shader reads the texture at all, as black alone could also
  // mean that nothing was drawn.
  for (const char* color : {"W", "."}) {
    scene().SetTexture(1, texture.Fetch());
    scene().Fill(0, 0, 1, 1);
    EXPECT_EQ(ResolveAndSketch(1, 1), color);
    scene().system.ClearCaches();
    scene().Swap();
    // The texture takes 4 MiB but starts 4 KiB below 0x20000000, so it runs past the end of guest
    // memory.
    texture.base = 0x1FFFF000;
  }
}

TEST_F(BackendTest, VerticesRewrittenInPlaceAreReadInTheNextFrame) {
  Start().Fill(0, 0, 1, 1);
  scene().Swap();
  // Goes to the address that the fill has used, with no change to the fetch constant. Only the
  // memory tells that the vertices are new.
  scene().Write(GuestScene::kVertices, Vertices{{2, 0}, {3, 0}, {2, 1}});
  scene().Draw(kRectangleList, 3);
  EXPECT_EQ(ResolveAndSketch(4, 1), "R.R.");
}

TEST_F(BackendTest, WritesThatNoWatchHasSeenAreReadOnceMemoryIsInvalidated) {
  Start().Fill(0, 0, 1, 1);
  scene().Execute();
  // Changes guest memory directly, not through Write, so nothing announces it. The rectangle grows
  // from one pixel to three.
  scene().At<GuestScene::Vertex>(GuestScene::kVertices)[1].x = 3;
  scene().system.InvalidateGpuMemory();
  scene().Draw(kRectangleList, 3);
  EXPECT_EQ(ResolveAndSketch(4, 1), "RRR.");
}

TEST_F(BackendTest, VerticesWrittenWithinAFrameAreReadAfterAKickOrACoherencyRequest) {
  constexpr uint32_t kRing = 0x00600000;
  constexpr uint32_t kPollsUntilEqual = 3;
  Start().Fill(0, 0, 1, 1);
  scene().Execute();

  scene().Write(GuestScene::kVertices, Vertices{{2, 0}, {3, 0}, {2, 1}});
  // The first of the two ways: the guest asks for the vertex cache to be made coherent and waits
  // until the status register reads zero.
  scene().Set(reg::CoherencyStatus{.vertex_cache = true});
  scene().Send(pm4::PM4_WAIT_REG_MEM, {kPollsUntilEqual, reg::COHER_STATUS_HOST, 0, UINT32_MAX, 0});
  scene().Draw(kRectangleList, 3);
  scene().Execute();

  // One word of filler, through the ring.
  scene().system.ConfigureRingBuffer(kRing, 4);
  // The number of words read is written back to this address. The loop below waits for it to leave
  // 0, which shows that the kick has been taken in.
  scene().system.ConfigureReadPointerWriteBack(kRing + 0x100, 2);
  scene().processor().SetRingWritePointer(1);
  while (std::atomic_ref(*scene().At<uint32_t>(kRing + 0x100)) == 0) std::this_thread::yield();
  // The second way: these are written after the kick, with no request for coherency.
  scene().Write(GuestScene::kVertices, Vertices{{4, 0}, {5, 0}, {4, 1}});
  scene().Draw(kRectangleList, 3);

  EXPECT_EQ(ResolveAndSketch(6, 1), "R.R.R.");
}

// Also when a submission has ended since the first of them, and a write beside them was seen.
TEST_F(BackendTest, VerticesThatSeveralDrawsReadAreUploadedBeforeTheyAreRewritten) {
  Start().Fill(0, 0, 1, 1);
  scene().Execute();
  // Touches memory near the vertices but not the vertices themselves, so they must not count as
  // rewritten.
  scene().Write(GuestScene::kVertices + 0x800, Vertices{{}});
  // Ends the submission between the two draws that read the same vertices.
  scene().Run([&] { scene().processor().EndSubmission(false); });
  scene().SetColor(GuestScene::kGreen);
  scene().Draw(kRectangleList, 3);
  // The green draw must have its vertices by now. If it read these, pixel 0 would stay red and the
  // picture would be "R.B.".
  scene().SetVertices({{2, 0}, {3, 0}, {2, 1}});
  scene().SetColor(GuestScene::kBlue);
  scene().Draw(kRectangleList, 3);
  EXPECT_EQ(ResolveAndSketch(4, 1), "G.B.");
}

TEST_F(BackendTest, DepthWithoutAPixelShaderGetsTheGuestsPrecision) {
  // The format has 4 bits of exponent and 20 of mantissa. The third depth is 0.5 and 14/16 of the
  // last mantissa bit, which is cut off or rounded up to 1. The fourth is 3.5 times the smallest
  // step of 2 to the power of -34, so it becomes 3 or 4.
  const struct {
    float depth;
    uint32_t truncated, rounded;
  } cases[] = {
      {0, 0, 0},
      {1, 0xF00000, 0xF00000},
      {0x1.00000Ep-1f, 0xE00000, 0xE00001},
      {0x1.cp-33f, 3, 4},  // without an exponent
  };
  for (const bool rounds : {false, true}) {
    Start({{"render_target_path_d3d12", "rtv"},
           {"depth_float24_convert_in_pixel_shader", "true"},
           {"depth_float24_round", rounds ? "true" : "false"}});
    reg::DepthInfo info{.base_tile = GuestScene::kDepthTile};
    info.format = xenos::DepthRenderTargetFormat::kD24FS8;
    scene().Set(info);
    reg::DepthControl control{.depth_test_enable = true, .depth_write_enable = true};
    control.depth_function = xenos::CompareFunction::kAlways;
    scene().Set(control);
    // Turns the guest's pixel shader off, so the conversion has to happen without one.
    scene().Set(reg::ModeControl{xenos::EdramMode::kDepthOnly});
    for (size_t x = 0; x < std::size(cases); ++x) scene().Fill(x, 0, x + 1, 1, cases[x].depth);

    // Only a depth that was converted when it was drawn is equal to the converted one.
    control.depth_write_enable = false;
    control.depth_function = xenos::CompareFunction::kEqual;
    scene().Set(control);
    scene().Set(reg::ModeControl{xenos::EdramMode::kColorDepth});
    for (size_t x = 0; x < std::size(cases); ++x) scene().Fill(x, 0, x + 1, 1, cases[x].depth);

    scene().Resolve(xenos::TextureFormat::k_24_8_FLOAT, true);
    for (size_t x = 0; x < std::size(cases); ++x) {
      // The depth is in the upper 24 bits and the stencil in the lower 8.
      EXPECT_EQ(scene().PictureAt(x, 0) >> 8, rounds ? cases[x].rounded : cases[x].truncated) << x;
    }
    // Four pixels are red, one for each depth. The fifth was not drawn and shows that the target
    // was empty.
    EXPECT_EQ(ResolveAndSketch(5, 1), "RRRR.");
  }
}

TEST_F(BackendTest, AConvertedDepthPassMatchesItsColorPassInEverySample) {
  Start({{"render_target_path_d3d12", "rtv"}, {"depth_float24_convert_in_pixel_shader", "true"}});
  reg::SurfaceInfo surface{.pitch = 80};
  surface.msaa_samples = xenos::MsaaSamples::k4X;
  scene().Set(surface);
  reg::DepthInfo info{.base_tile = GuestScene::kDepthTile};
  info.format = xenos::DepthRenderTargetFormat::kD24FS8;
  scene().Set(info);
  scene().Resolve();

  // The depth rises from left to right, so the samples of one pixel differ. A conversion done once
  // per pixel would not suit them all.
  scene().SetVertices({{0, 0, 0.1f}, {4, 0, 0.9f}, {0, 1, 0.1f}});
  reg::DepthControl control{.depth_test_enable = true, .depth_write_enable = true};
  for (const bool is_color : {false, true}) {
    // The first pass writes the depths and the second draws the same rectangle where they are
    // equal. A sample that the two convert differently is lost from the picture.
    control.depth_function =
        is_color ? xenos::CompareFunction::kEqual : xenos::CompareFunction::kAlways;
    scene().Set(control);
    scene().Set(
        reg::ModeControl{is_color ? xenos::EdramMode::kColorDepth : xenos::EdramMode::kDepthOnly});
    scene().Draw(kRectangleList, 3);
  }
  EXPECT_EQ(ResolveAndSketch(5, 1), "RRRR.");
}

TEST_F(BackendTest, TheTitlesCompositeCanBeFreedOfItsTests) {
  Start();
  reg::DepthControl depth{.depth_test_enable = true};  // never passes
  scene().Set(depth);
  scene().Set(reg::ColorControl{.alpha_test_enable = true});  // nor does this
  scene().Set(reg::DepthInfo{.base_tile = 1024});
  // The last case alone has both flags and the base tile 98. Each of the others lacks one of the
  // three, and then a test that never passes hides the fill.
  const struct {
    const char *no_depth, *no_alpha_test;
    uint32_t base_tile;
    const char* picture;
  } cases[] = {{"true", "false", 98, "."},
               {"false", "true", 98, "."},
               {"true", "true", 97, "."},
               {"true", "true", 98, "R"}};
  scene().Set(reg::SurfaceInfo{.pitch = 1040});
  for (const auto& test : cases) {
    // Set while the scene is running, so the flags have to be looked at for each draw and not just
    // at the start.
    SetFlags({{"qx4_disable_scene_composite_depth", test.no_depth},
              {"qx4_disable_scene_composite_alpha_test", test.no_alpha_test}});
    scene().Set(reg::RB_COLOR_INFO, reg::ColorInfo{.base_tile = test.base_tile});
    scene().Fill(0, 0, 1, 1);
    EXPECT_EQ(ResolveAndSketch(1, 1), test.picture);
  }
}

TEST(TitleWorkarounds, ShowTheFinalCompositeTheSceneInPlaceOfTheBlackPicture) {
  constexpr uint64_t kComposite = 0xA3B77B5C4D9E1E4A;
  constexpr uint32_t kBlack = 0x1F938000;
  // In the first case the shader, the used texture and the address all match, and the scene's
  // address is put in. Each of the others differs in one of them and keeps its own.
  const struct {
    uint64_t shader_hash;
    uint32_t used_textures, address, sampled;
  } cases[] = {{kComposite, 0b01, kBlack, 0x1F6D8000},
               {kComposite, 0b10, kBlack, kBlack},
               {kComposite, 0b01, 0x1000, 0x1000},
               {1, 0b01, kBlack, kBlack}};
  SetFlags({{"qx4_bypass_black_scene_composite", "true"}});
  graphics::RegisterFile regs;
  graphics::d3d12::TitleWorkarounds workarounds(regs);
  for (const auto& test : cases) {
    // The hash is handed in, not worked out from these words, so zeros will do.
    const uint32_t microcode[3] = {};
    graphics::d3d12::D3D12Shader shader(xenos::ShaderType::kPixel, test.shader_hash, microcode, 3);
    regs.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 1, test.address);
    const bool is_bypassed = workarounds.BypassBlackComposite(
        {.pixel_shader = &shader, .used_texture_mask = test.used_textures});
    EXPECT_EQ(regs.GetTextureFetchConstant(0).base_address(), test.sampled);
    if (is_bypassed) workarounds.UndoBypass();
    // After the draw the register must hold the guest's own address again, or later draws would
    // sample the wrong picture.
    EXPECT_EQ(regs[reg::SHADER_CONSTANT_FETCH_00_0 + 1], test.address);
  }
}

TEST_F(BackendTest, DrawsThatCannotBeDoneSayWhy) {
  // The draws dropped below are logged as errors, which would otherwise fail the test in its
  // destructor.
  ExpectErrors();
  Start({{"qx4_gpu_probe_logging", "true"}}).SetVertices({{0, 0}, {1, 0}, {0, 1}});
  scene().Draw(kRectangleList, 0);
  // A surface without a pitch has nothing to draw to. The message for it is "rasterization
  // disabled".
  scene().Set(reg::SurfaceInfo{});
  scene().Draw(kRectangleList, 3);
  scene().Set(reg::SurfaceInfo{.pitch = 80});
  // Starts 16 bytes below 0x20000000 and so reaches past the end of guest memory.
  scene().SetVertexBuffer(95, 0x1FFFFFF0, 0x1000);
  scene().Draw(kRectangleList, 3);
  for (const uint32_t type : {0, 1}) {
    // The low two bits of the first word are the constant's type. Type 0 is reported as malformed
    // and type 1 as invalid, and neither is drawn.
    scene().Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 95, GuestScene::kVertices | type);
    scene().Draw(kRectangleList, 3);
  }
  EXPECT_EQ(ResolveAndSketch(2, 1), "..");
  // Skipped and dropped draws are numbered apart, while the call number runs on through both.
  EXPECT_THAT(
      Logged("[QX4 draw-probe]"),
      ElementsAre(HasSubstr("skipped draw #1 call #2: host draw vertex count is zero"),
                  HasSubstr("skipped draw #2 call #3: rasterization disabled"),
                  HasSubstr("dropped draw #1 call #4: shared-memory vertex buffer request failed"),
                  HasSubstr("dropped draw #2 call #5: malformed vertex fetch constant"),
                  HasSubstr("dropped draw #3 call #6: invalid vertex fetch constant")));

  SetFlags({{"gpu_allow_invalid_fetch_constants", "true"}});
  // The constant still has type 1 from the loop. With the flag set the same draw is carried out.
  scene().Draw(kRectangleList, 3);
  EXPECT_EQ(ResolveAndSketch(2, 1), "R.");
}

}  // namespace
}  // namespace zub::test
