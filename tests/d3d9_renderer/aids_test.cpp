// The debugging aids, the picker and the overlay, by what they do to the picture and to the log.

#include <xxhash.h>

#include <filesystem>

#include "platform/virtual_keys.h"
#include "scene_fixture.h"
#include "set_flag.h"
#include "zub/core/flags.h"

namespace zub::test {
namespace {

// The tests here compare a picture with and without a debugging flag, so the renderer is started
// for each of them up front.
class Aids : public SceneFixture {
 protected:
  void SetUp() override { ASSERT_TRUE(Start()); }

  struct Case {
    std::vector<std::pair<std::string, int64_t>> flags;  // after qx4_d3d9_dbg_
    uint32_t color;
    // Text that must be in the log after the frame; null where the colour says enough.
    const char* message = nullptr;
  };

  // Runs the same frame once for each case under that case's flags. A case without flags shows the
  // normal picture, or, after a case with flags, that their effect has gone.
  void Check(const std::vector<Case>& cases, const std::function<uint32_t()>& frame) {
    for (const auto& [flags, color, message] : cases) {
      SCOPED_TRACE(testing::PrintToString(flags));
      for (const auto& [name, value] : flags) {
        SetFlag("qx4_d3d9_dbg_" + name, std::to_string(value));
      }
      // Ends the frame in progress, so the flags hold for the whole of the one that is judged.
      Swap();
      EXPECT_EQ(frame(), color);
      EXPECT_TRUE(!message || Count(message)) << message;
      // Put back before the next case, or its colour would be the sum of both.
      for (const auto& flag : flags) cvar::ResetFlag("qx4_d3d9_dbg_" + flag.first);
    }
  }

  // Programs are named by the low 32 bits of a hash over 16 bytes. The name is padded with zeros,
  // or cut, to that size: "color" is hashed with eleven zeros behind it.
  static uint32_t HashOf(std::string name) {
    name.resize(16);
    return XXH3_64bits(name.data(), name.size());
  }
};

// A red surface, and one that adds green to it.
TEST_F(Aids, SelectMaterials) {
  const uint32_t red = device->pixel_shader;
  UseTexture(MakeTexture(0xFF008000));
  // Read after UseTexture, which has put another pixel shader on the device. The guest address of
  // a shader is what the flags take for a material.
  const uint32_t green = device->pixel_shader;
  // Unchanged, the frame is 0xFF0000 + 0x008000 = 0xFF8000. A highlighted red surface turns
  // magenta and still gets the green on top, 0xFF80FF. Where the green one is hidden or zeroed,
  // plain red is left, and where it is alone or opaque, plain 0x008000.
  Check(
      {{{{"highlight_ps", red}}, 0xFF80FF},
       {{}, 0xFF8000},
       {{{"solo_ps", green}}, 0x008000},
       {{{"blend_ps", green}, {"hide_matched", 1}}, 0xFF0000, "HIDEMATCH"},
       {{{"opaque_ps", green}}, 0x008000},
       {{{"force_zero_src_ps", green}}, 0xFF0000},
       {{{"blend_log", 1}}, 0xFF8000, "BLENDCFG #1 enabled=true colour 1->1"},
       {{{"blend_src", 1}}, 0, "BLENDPS #1"},
       {{{"blend_dst", 1}}, 0xFF0000},
       {{{"blend_src", 1}, {"blend_idx_hi", 1}}, 0x008000},
       {{{"blend_src", 1}, {"blend_ps_lo", green}, {"blend_ps_hi", green}}, 0xFF0000},
       {{{"blend_dst", 1}, {"blend_verify", 1}}, 0xFF8000, "device says blendenable=1 src=2 dst=2"},
       {{{"kill_sampler_ps", green}, {"kill_sampler_mask", 1}}, 0xFF0000, "slot=0 -> unbound/zero"},
       {{{"kill_sampler_ps", green}, {"kill_sampler_mask", 3}, {"kill_sampler_white", 1}},
        0xFFFFFF},
       {{{"shaderid_n", 9}}, 0xFF8000, "dwords=4 sm3=true | vs="},
       {{{"literals", 9}}, 0xFF8000, "c255 = 0 0 0 0  source=shader literal table"},
       {{{"const_obj", red}}, 0xFF8000, "host c0 = 1 0 0 1 | guest c3"},
       {{{"blend_ps", green}, {"track_sampler_n", 1}}, 0xFFFFFF, "TRACKFOLLOW"}},
      [&] {
        device->pixel_shader = red;
        // One and zero replace what is in the target, so the second surface has exactly this red
        // to add to.
        SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kZero);
        SetColor(kRed);
        Draw();
        device->pixel_shader = green;
        SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kOne);
        SetColor(kWhite);
        return DrawnColor();
      });
}

// Every pixel covers the whole texture, of which one half is white.
TEST_F(Aids, ChooseMipLevels) {
  const Texture texture = MakeTexture(0);
  // 0xFE is even, so its mean with black is exactly 0x7F and no rounding can change the expected
  // colour.
  std::fill_n(texture.texels->begin(), kSize * kSize / 2, 0xFFFEFEFE);
  texture.object->fetch[4] = 6 << 6;  // its last level
  UseTexture(texture);
  // The repeats choose the level. With kSize of them u runs so fast that the smallest level is
  // taken, which is the mean. With 0 u stands still, and the full level shows its bright half,
  // where v = 0.25 lies.
  const auto frame = [&](float repeats) {
    for (Vertex& vertex : *vertices) {
      vertex.u = vertex.x * repeats;
      vertex.v = 0.25f;
    }
    return DrawnColor();
  };
  const uint32_t material = device->pixel_shader;
  Check({{{}, 0x7F7F7F}, {{{"nomips", 1}}, 0xFEFEFE}}, [&] { return frame(kSize); });
  // The opposite of the case before: u stands still, and the clamp alone brings the last level.
  Check({{{}, 0xFEFEFE},
         {{{"mipclamp_ps", material}, {"mipclamp_mask", 1}, {"mipclamp_level", 6}}, 0x7F7F7F}},
        [&] { return frame(0); });
}

TEST_F(Aids, RewriteAShaderThatIsInUse) {
  const uint32_t hash = HashOf("color");
  SetColor(kRed);
  // The order counts. The second case needs the rewrite of the first to have something to restore,
  // and the third rewrites the restored shader once more. A place beyond the program's end, 9999,
  // must leave the colour alone.
  Check({{{{"oc0_lo32", hash}, {"oc0_reg", 1}}, 0x00FF00, "now displays r1"},
         {{}, 0xFF0000, "restored to its shaded result"},
         {{{"oc0_lo32", hash}, {"oc0_reg", 1}}, 0x00FF00, "displaying r1 at end"},
         {{{"oc0_lo32", hash}, {"solid_lo32", hash}}, 0xFF00FF},
         {{{"oc0_lo32", hash}, {"force_branch", 2}}, 0x0000FF, "FORCED to operand 2"},
         {{{"oc0_lo32", hash}, {"oc0_at", 9999}}, 0xFF0000, "rewrote none"},
         {{{"dump_sm3_lo32", hash}}, 0xFF0000, "from the LIVE cache"}},
        [&] { return DrawnColor(); });
  // The dump goes to the working directory, under a name that ends with the hash in eight digits.
  EXPECT_TRUE(std::ranges::any_of(std::filesystem::directory_iterator("."), [&](const auto& file) {
    return file.path().string().ends_with(fmt::format("{:08X}.bin", hash));
  }));
}

TEST_F(Aids, ProfileEverySixtyFrames) {
  FLAGS(qx4_d3d9_profile) = true;
  // Ends the frame in which the flag was set, so that the sixty that follow are all profiled
  // whole.
  Swap();
  for (int frame = 0; frame < 60; ++frame) {
    // With the draw in DrawnColor there are two equal draws in a frame. The second needs no new
    // constants, hence the 50%, and gives one comparison of the indices a frame, 60 in all.
    Draw();
    DrawnColor();
  }
  EXPECT_EQ(Count("PROF/const skipped vs=50% ps=50% of 2 draws/frame"), 1u);
  EXPECT_EQ(Count("PROF/stability index  in-frame 100.00% unchanged (60 of 60)"), 1u);
  EXPECT_EQ(Count("PROF/frame draws=2 "), 1u);
}

TEST_F(Aids, PickTheDrawsAtTheCentre) {
  const auto frame = [&] {
    // Distances are in widths of the target. Moved by 0.9 the square begins right of the centre,
    // so draws #0 and #2 cover it, and the later one is the hit.
    for (const float distance : {0.0f, 0.9f, 0.2f}) {
      MoveRight(distance);
      Draw();
    }
    return Swap();
  };
  SetColor(kRed);
  FLAGS(qx4_d3d9_dbg_pick) = 1;
  Swap();
  frame();
  EXPECT_EQ(Count("PICK hit #2 px=81 "), 1u);
  EXPECT_EQ(Count("2 of 3 draws covered the box"), 1u);
  // A pick is for one time and takes its flag back, which is why it is set again below.
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_pick), 0u);

  // All three draws use this program, so ignoring it leaves nothing to hit.
  FLAGS(qx4_d3d9_dbg_pick_ignore_lo32) = HashOf("color");
  FLAGS(qx4_d3d9_dbg_pick) = 1;
  EXPECT_EQ(frame().At(2, 2), 0xFF0000u) << "the scissor is gone";
  frame();
  EXPECT_EQ(Count("no draw covered the box (3 draws tested)"), 1u);
}

TEST_F(Aids, TheHighlightBlinksButHidesNothingFromAPick) {
  FLAGS(qx4_d3d9_dbg_highlight_ps) = device->pixel_shader;
  int solid_frames = 0;
  for (int frame = 0; frame < 24; ++frame) {
    Draw();
    // Adds 1 for a frame in the highlight's colour. Over 24 frames half of them must have it.
    solid_frames += Swap().At(10, 30) == 0xFF00FF;
  }
  EXPECT_EQ(solid_frames, 12);

  // Twelve picks in a row fall into both halves of the blinking, and each must find the draw.
  for (int pick = 0; pick < 12; ++pick) {
    FLAGS(qx4_d3d9_dbg_pick) = 1;
    Swap();
    DrawnColor();
  }
  EXPECT_EQ(Count("PICK hit #0 px=81 "), 12u);
}

TEST_F(Aids, TheOverlayLeavesTheNextFrameAsItWas) {
  UseTexture(MakeTexture(0xFFFFFFFF));
  // A key without a meaning here is left to the rest of the window's handling.
  EXPECT_FALSE(window.Press('W'));
  EXPECT_TRUE(window.Press(VK_F4));
  DrawnColor();
  Draw();
  // The overlay covers (50, 50) and not (10, 10). White at the latter shows that this draw still
  // got its own state after the overlay of the frame before.
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(10, 10), 0xFFFFFFu);
  EXPECT_NE(picture.At(50, 50), 0xFFFFFFu);
  EXPECT_TRUE(window.Press(VK_F4));
  Draw();
  EXPECT_EQ(Swap().At(50, 50), 0xFFFFFFu);
}

TEST_F(Aids, AClickInThePickerHighlightsTheSurface) {
  // The depth is cleared once and the same square is drawn at one depth in both frames, so an
  // equal depth has to pass.
  device->depth_control = reg::DepthControl{.depth_test_enable = 1,
                                            .depth_write_enable = 1,
                                            .depth_function = xenos::CompareFunction::kLessEqual};
  renderer.SetDepthStencilSurface(MakeSurface(kSize, 100).address);
  Clear({}, 0x10);
  // The same click twice: before F3 it is not the picker's. After it, 8 / 64 and 16 / 64 are the
  // 0.125 and 0.250 in the log.
  EXPECT_FALSE(window.Click(8, 16));
  window.Press(VK_F3);
  EXPECT_TRUE(window.Click(8, 16));
  for (int frame = 0; frame < 2; ++frame) DrawnColor();
  EXPECT_EQ(Count("PICK armed at (0.125, 0.250)"), 1u);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_highlight_ps), device->pixel_shader);
}

}  // namespace
}  // namespace zub::test
