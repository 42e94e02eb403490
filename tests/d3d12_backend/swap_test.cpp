// From the front buffer to the presenter's image, and the life of frames.

#include "guest_output/swap.h"

#include "backend_test.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/ui/presenter.h"

namespace zub::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

// Takes the picture when it is made, so a Shown has to be built after the swap it is to judge. A
// capture that fails is reported but does not stop the test.
struct Shown {
  explicit Shown(GuestScene& scene) {
    EXPECT_TRUE(scene.system.presenter()->CaptureGuestOutput(image));
  }

  std::array<int, 3> At(uint32_t x, uint32_t y) const {
    // The stride is in bytes and may be wider than the row. Only the final offset is checked by
    // at(), so an x beyond the width reads padding or the next row rather than throwing.
    const uint8_t* pixel = &image.pixels.at(y * image.stride + 4 * x);
    return {pixel[0], pixel[1], pixel[2]};
  }

  ui::CapturedImage image;
};

// Red is turned over, green is halved, and blue stays.
void SetGammaRamps(GuestScene& scene) {
  scene.Set(reg::DC_LUT_WRITE_EN_MASK, 7u);
  // The loop below writes 256 entries without naming an index again, so it counts on starting at 0
  // and on each write moving one entry on.
  scene.Set(reg::DC_LUT_RW_INDEX, 0u);
  for (uint32_t i = 0; i < 256; ++i) {
    // Spreads 0..255 over 0..1023 and rounds down: 51 becomes 204, and 255 becomes 1023 exactly.
    const uint32_t value = i * 1023 / 255;
    // The entry holds blue first and red last: the third value is the one that is turned over.
    scene.Set(reg::DC_LUT_30_COLOR, graphics::GammaTableEntry{value, value / 2, 1023 - value});
  }
  // The table's writes have moved the index, so it goes back to the start before the pieces are
  // written.
  scene.Set(reg::DC_LUT_RW_INDEX, 0u);
  // Here red is black instead.
  for (uint32_t i = 0; i < 128; ++i) {
    // Three writes make up one index, here in the order red, green, blue, the reverse of the
    // table's entry. A piece is a base and a rise: steps of 512 give back the input, 256 give half
    // of it, and 0 stays black. The largest base, 127 * 512 = 65024, still fits 16 bits.
    for (const uint16_t step : {0, 256, 512}) {
      scene.Set(reg::DC_LUT_PWL_DATA,
                graphics::GammaPwlPiece{static_cast<uint16_t>(i * step), step});
    }
  }
}

// The format picks the ramp: with gamma applied, k_8_8_8_8 goes through the table and k_2_10_10_10
// through the pieces. A ramp is left out just where the bypass is on and the copy is a native one.
// The fallback and the mode "off" apply it in spite of the bypass flag.
TEST_F(BackendTest, TheFrontBufferIsShownInEveryWay) {
  using enum xenos::TextureFormat;
  using Color = std::array<int, 3>;
  // The colour drawn is 0.2, 0.8, 1, which is 51, 204, 255 in bytes. The table makes 255 - 51 =
  // 204 of red and 204 / 2 = 102 of green. The pieces give the same green, but no red.
  constexpr Color kRaw = {51, 204, 255}, kTable = {204, 102, 255}, kPwl = {0, 102, 255};
  const struct {
    const char* mode;
    const char* bypass_gamma;
    xenos::TextureFormat format;
    Color color;
    // Part of the log line that the chosen way leaves, or null where no native-present line may
    // appear.
    const char* way;
  } cases[] = {
      {"auto", "true", k_8_8_8_8, kRaw, "shader copy #"},
      {"auto", "true", k_2_10_10_10, kRaw, "direct copy #"},
      {"direct_copy", "true", k_8_8_8_8, kTable, "fallback #"},
      {"auto", "false", k_2_10_10_10, kPwl,
       "gamma descriptor heap #2 mode=auto gamma=pwl guest=17x9"},
      {"off", "true", k_8_8_8_8, kTable, nullptr},
      {"off", "true", k_2_10_10_10, kPwl, nullptr},
  };
  for (const char* bindless : {"false", "true"}) {
    Start({{"d3d12_bindless", bindless}, {"qx4_native_present_log", "true"}});
    // Comes after the start, which is repeated for each binding model, so the ramps are written
    // for each of the two.
    SetGammaRamps(scene());
    scene().SetColor({0.2f, 0.8f, 1, 1});
    for (const auto& test : cases) {
      SCOPED_TRACE(&test - cases);
      SetFlags({{"qx4_native_present_mode", test.mode},
                {"qx4_native_present_bypass_gamma", test.bypass_gamma}});
      // The log keeps the lines of earlier cases, so the count before the swap is what the later
      // one is measured against.
      const size_t lines = Logged(test.way ? test.way : "[QX4 native-present]").size();
      // One pixel in the last column and row of a 17x9 picture: a size that is off by one, or
      // rounded down to even numbers, would lose it.
      scene().Fill(16, 8, 17, 9);
      scene().Resolve(test.format);
      scene().Swap({.format = test.format, .width = 17, .height = 9});

      const Shown shown(scene());
      EXPECT_EQ(shown.image.width, 17);
      EXPECT_EQ(shown.At(16, 8), test.color);
      // Blue is the channel to ask for black here. The table turns red over, so an empty pixel has
      // full red, while zero blue stays zero under both ramps.
      EXPECT_EQ(shown.At(15, 8)[2], 0);
      // The comparison counts as 1 or 0: exactly one new line where a way is named, and none where
      // the presenter's native path is off.
      EXPECT_THAT(Logged(test.way ? test.way : "[QX4 native-present]"),
                  SizeIs(lines + (test.way != nullptr)));
    }
  }
}

// Shaders are compiled in the background here, and each frame needs a new one. Just the first may
// end without a picture; the later frames have to give one even though their shader is new as
// well.
TEST_F(BackendTest, AStartIsBlackForOneFrameWhenEachBringsSomethingNew) {
  Start({{"async_shader_compilation", "true"}});
  scene().SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kOne);
  for (const int frame : {0, 1, 2}) {
    // The frame's number goes into the microcode as c0, c1 or c2, so no two frames share a pixel
    // shader.
    scene().SetShader(xenos::ShaderType::kPixel,
                      fmt::format("alloc colors\n exece\n max oC0, c0, c{}", frame));
    scene().Fill(0, 0, 1, 1);
    scene().Swap();
    // Captured by hand, since Shown would count the expected failure of frame 0 as an error.
    ui::CapturedImage image;
    EXPECT_EQ(scene().system.presenter()->CaptureGuestOutput(image), frame > 0);
  }
}

// Its render target keeps the picture, until one of the two is written.
TEST_F(BackendTest, TheFrontBufferIsShownFromItsTargetWhileBothAreTheSame) {
  using Color = std::array<int, 3>;
  constexpr Color kRed = {255, 0, 0}, kBlue = {0, 0, 255};
  Start();
  // As many rows as a resolve of two samples a pixel takes.
  constexpr int kRows = 2 * GuestScene::kSize;
  // Both scissors have to grow; either one left at its old height could cut off the lower half of
  // the tall fills.
  scene().Set(reg::WindowScissorBottomRight{.x = GuestScene::kSize, .y = kRows});
  scene().Set(reg::PA_SC_SCREEN_SCISSOR_BR, reg::ScreenScissor{.x = GuestScene::kSize, .y = kRows});
  // A resolve is a draw in copy mode: the registers name the destination, and a rectangle list of
  // three corners gives the area.
  const auto resolve = [&](uint32_t address, bool exchanges_red_and_blue) {
    // Six floats are the x and y of three corners. The buffer is set again for each resolve, as a
    // fill may have put its own vertices there.
    scene().SetVertexBuffer(0, GuestScene::kResolveCorners, 6 * sizeof(float));
    scene().Set(reg::CopyControl{.command = xenos::CopyCommand::kConvert});
    scene().Set(reg::CopyDestInfo{.format = xenos::TextureFormat::k_8_8_8_8,
                                  .swap_red_blue = exchanges_red_and_blue});
    scene().Set(reg::RB_COPY_DEST_BASE, address);
    scene().Set(reg::ModeControl{xenos::EdramMode::kCopy});
    scene().Draw(xenos::PrimitiveType::kRectangleList, 3);
    // Back to normal drawing, or the next fill would be taken for another copy.
    scene().Set(reg::ModeControl{xenos::EdramMode::kColorDepth});
    scene().Execute();
  };
  // Fills all kRows and not just the visible ones, so that a resolve that takes two rows for each
  // pixel finds the same colour in both.
  const auto fill = [&](const GuestScene::Vector& color) {
    scene().SetColor(color);
    scene().Fill(0, 0, GuestScene::kSize, kRows);
    scene().Execute();
  };
  const auto set_format = [&](xenos::ColorTargetFormat format) {
    scene().Set(reg::RB_COLOR_INFO, reg::ColorInfo{.format = format});
  };
  // The picture takes 1024 words, or 0x1000 bytes, so a resolve 0x10000 bytes further on does not
  // touch it.
  constexpr uint32_t kElsewhere = GuestScene::kPicture + 0x10000;
  // Each case acts between the resolve and the swap. "is_same" tells whether the target may still
  // stand in for the picture in memory, and the colour is what memory holds. Drawing green over
  // the target must therefore still show the resolved red, while the guest's 0xFFFF0000 shows as
  // blue, since red is the lowest byte.
  const struct {
    const char* what;
    bool exchanges_red_and_blue;
    std::function<void()> then;
    bool is_same;
    Color color;
  } cases[] = {
      {"nothing", false, [] {}, true, kRed},
      {"nothing, in another order", true, [] {}, true, kBlue},
      {"another picture is drawn", false, [&] { fill(GuestScene::kGreen); }, false, kRed},
      {"and resolved elsewhere", false,
       [&] { fill(GuestScene::kGreen), resolve(kElsewhere, false); }, false, kRed},
      {"the guest writes", false,
       [&] { scene().Write(GuestScene::kPicture, std::vector<uint32_t>(1024, 0xFFFF0000)); }, false,
       kBlue},
      {"and resolved as two samples a pixel", false,
       [&] {
         scene().Set(reg::SurfaceInfo{.pitch = 80, .msaa_samples = xenos::MsaaSamples::k2X});
         resolve(GuestScene::kPicture, false);
         // The resolve has been made, so single samples come back at once for the cases that
         // follow.
         scene().Set(reg::SurfaceInfo{.pitch = 80});
       },
       false, kRed},
      {"and resolved in another format",
       false,
       [&] {
         // Full red in this format is the word 0xC00003FF. Read as four bytes it is FF, 03, 00,
         // C0, which is the expected 255, 3, 0.
         set_format(xenos::ColorTargetFormat::k_2_10_10_10);
         fill(GuestScene::kRed);
         // The same bits are now taken for bytes. The resolve copies them under the new format
         // without a new fill.
         set_format(xenos::ColorTargetFormat::k_8_8_8_8);
         resolve(GuestScene::kPicture, false);
       },
       false,
       {255, 3, 0}},
      {"the target is dropped", false,
       [&] {
         // A fill in another format takes over the same memory of the target, and then the cached
         // state is reset. The picture has to come from guest memory, where the first red is
         // untouched.
         set_format(xenos::ColorTargetFormat::k_2_10_10_10);
         fill(GuestScene::kRed);
         set_format(xenos::ColorTargetFormat::k_8_8_8_8);
         scene().Run([&] { scene().processor().ResetCachedState(); });
         scene().Swap();
       },
       false, kRed},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    // A fresh red fill and resolve start each case, so nothing depends on what the case before has
    // left.
    fill(GuestScene::kRed);
    resolve(GuestScene::kPicture, test.exchanges_red_and_blue);
    test.then();
    // The lookup takes the key that a texture fetch of this picture would have, so it asks the
    // same question as a swap does.
    const auto fetch = GuestTexture{.base = GuestScene::kPicture}.Fetch();
    bool is_same = false;
    scene().Run([&] {
      scene().processor().BeginSubmission(true);
      is_same =
          scene().processor().render_target_cache().FindResolvedTexture(
              graphics::TextureCache::BindingInfoFromFetchConstant(fetch).key) != std::nullopt;
    });
    EXPECT_EQ(is_same, test.is_same);
    scene().Swap();
    EXPECT_EQ(Shown(scene()).At(5, 7), test.color);
  }
}

// The rows above a flat slope's steps get lighter towards the step.
TEST_F(BackendTest, FxaaSoftensStepsAndLeavesAreasAlone) {
  // The shape is white from row 12 down, plus the right half of row 11. That leaves one step of a
  // single row at x = 16, the kind of flat slope on which the effect has to search along the edge.
  for (const char* effect : {"fxaa", "fxaa_extreme"}) {
    Start({{"swap_post_effect", effect}}).SetColor({1, 1, 1, 1});
    // A picture lower than the target is tried too; row 20 is inside both heights.
    for (const uint32_t height : {32, 24}) {
      scene().Fill(0, 12, 32, 32);
      scene().Fill(16, 11, 32, 12);
      scene().Resolve();
      scene().Swap({.height = height});

      const Shown shown(scene());
      // Far from the edge black and white stay exact, so the effect must not blur areas.
      EXPECT_EQ(shown.At(8, 4)[0], 0);
      EXPECT_EQ(shown.At(8, 20)[0], 255);
      // Row 11 left of the step is black before the effect. It must rise towards the step: x = 3
      // below x = 12 below x = 15.
      EXPECT_GT(shown.At(15, 11)[0], shown.At(12, 11)[0]);
      EXPECT_GT(shown.At(12, 11)[0], shown.At(3, 11)[0]);
      // The slope crosses middle grey between x = 15 and x = 16, where the step was, so softening
      // does not move the edge.
      EXPECT_LT(shown.At(15, 11)[0], 128);
      EXPECT_GT(shown.At(16, 11)[0], 128);
      EXPECT_LT(shown.At(16, 11)[0], shown.At(20, 11)[0]);
    }
  }
}

// The packet counts unscaled pixels, so its size grows by texture / unscaled: 640 * 2560 / 1280 =
// 1280. A packet of 0, or an unknown unscaled size, means the whole texture, and without a texture
// the unscaled size is taken. The result is held within 1 and the texture: 4000 would become 8000
// and ends at 2560, and 1 / 1280 is raised from 0 to 1.
TEST(SwapSize, IsThePacketsInTheTexturesPixels) {
  const uint32_t cases[][4] = {
      {2560, 1280, 1280, 2560}, {2560, 640, 1280, 1280},  {2560, 0, 0, 2560}, {0, 0, 720, 720},
      {100, 999, 0, 100},       {2560, 4000, 1280, 2560}, {1, 1, 1280, 1}};
  for (const auto& [texture, packet, unscaled, output] : cases) {
    EXPECT_EQ(graphics::d3d12::ComputeOutputExtent(texture, packet, unscaled), output);
  }
}

TEST_F(BackendTest, FramesEndAlsoWhenNothingIsShown) {
  // Announced before the start, because the swap of an empty fetch constant below logs an error on
  // purpose.
  ExpectErrors();
  auto& processor = Start().processor();
  scene().SetTexture(0, {});
  scene().Send(pm4::PM4_SWAP, {0, 0, 32, 32});
  scene().Execute();
  EXPECT_THAT(Logged("IssueSwap: RequestSwapTexture failed - fetch0: 00000000 00000000"),
              SizeIs(1));
  // The swap that found no texture has still ended its frame; otherwise work kept for that frame
  // would never be let go.
  EXPECT_EQ(processor.frame_current(), 2);

  // The title's own renderer has the window: what is drawn depends on flags.
  processor.SuppressPresent();
  // The order matters: with the drawing skipped first, nothing is in the target yet and the sketch
  // is empty. The other way round the red pixel would still be there.
  for (const bool skips : {true, false}) {
    SetFlags({{"qx4_skip_reference_raster", skips ? "true" : "false"}});
    scene().Fill(0, 0, 1, 1);
    EXPECT_EQ(ResolveAndSketch(1, 1), skips ? "." : "R");
    scene().Swap();
  }
  SetFlags({{"qx4_suppress_reference_resolve", "true"}});
  // Nothing was drawn since the last sketch, so the same red pixel is expected under this flag
  // too.
  EXPECT_EQ(ResolveAndSketch(1, 1), "R");
  // One frame for each of the two suppressed swaps: 2 has become 4.
  EXPECT_EQ(processor.frame_current(), 4);
  EXPECT_EQ(scene().system.presenter()->publish_count(), 0);
}

// The first frame has one fill of two pixels and its resolves, which the probe counts as three
// calls with one issued as a draw. The second swap follows at once, so its frame has no calls.
TEST_F(BackendTest, ProbesTellOfAFrame) {
  Start({{"qx4_gpu_probe_logging", "true"}, {"qx4_native_present_mode", "off"}});
  scene().Fill(16, 16, 18, 17);
  scene().Resolve();
  scene().Swap();
  scene().Swap();

  EXPECT_THAT(
      Logged("[QX4 frame-probe]"),
      ElementsAre(
          HasSubstr("#1 frame calls=3 issued=1 skipped=0 dropped=0 copy_packets=2 resolves=2 "
                    "frontbuffer_resolves=0 color_draws=1 large_color_draws=0 thin_color_draws=0 "
                    "depth_only=0 memexport=0 indexed=0 color_vertices=3 "
                    "last_resolve=0x00400000+0x1000(true) resolve_list=2:[0x00400000+0x1000,"),
          HasSubstr("#2 frame calls=0 ")));
  // The output has ten bits for each colour: 0xC0000000 is opaque black, and 0x3FF in the lowest
  // bits is full red. Two of 32 * 32 = 1024 pixels are lit, and the first, (16, 16), is also the
  // centre. A row of 32 * 4 = 128 bytes takes 256, the row alignment of Direct3D 12.
  EXPECT_THAT(
      Logged("[QX4 swap-pixels] IssueSwap #1"),
      ElementsAre(
          HasSubstr("swap_source fmt="),
          HasSubstr("guest_output fmt=24 size=32x32 row_pitch=256 color_nonzero=2/1024 rgb_gt8=2 "
                    "rgb_gt32=2 rgb_gt64=2 min=0x00000000 max=0x000003FF center=0xC00003FF "
                    "q1=0xC0000000 q3=0xC0000000 first=(16, 16) 0xC00003FF")));
}

TEST_F(BackendTest, ProbesKnowTheTitlesCompositeByItsTargets) {
  Start({{"qx4_gpu_probe_logging", "true"}});
  scene().Set(reg::SurfaceInfo{.pitch = 1040});
  scene().Set(reg::DepthInfo{.base_tile = 1024});
  scene().Set(reg::DepthControl{.depth_test_enable = true, .depth_write_enable = true});
  scene().Set(reg::ClipControl{.z_from_zero = true});
  scene().Set(reg::ViewportTransformControl{.x_scale_enable = true,
                                            .x_offset_enable = true,
                                            .y_scale_enable = true,
                                            .y_offset_enable = true});
  // Four registers in a row: x scale and offset, then y scale and offset. They give 512 +- 512 and
  // 300 -+ 300, a viewport of 1024x600.
  scene().Set(reg::PA_CL_VPORT_XSCALE, std::array{512.0f, 512.0f, -300.0f, 300.0f});
  // The two fills differ in the fourth bit of the mask alone, and together they must leave exactly
  // the two lines below.
  for (const uint32_t color_mask : {0b1111, 0b0111}) {
    scene().Set(reg::RB_COLOR_MASK, color_mask);
    scene().Fill(0, 0, 1, 1);
  }
  scene().Execute();
  EXPECT_THAT(Logged("[QX4 composite-target"),
              ElementsAre(HasSubstr("rt_bits=0x3 bound_fmt0=0 surface_pitch=1040"),
                          HasSubstr("guest_indices=3 host_vertices=3 textures=0x00000000")));
}

}  // namespace
}  // namespace zub::test
