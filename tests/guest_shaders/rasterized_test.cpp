// What a translation leaves to the device: dropping primitives and pixels, telling the face, and
// keeping relative addresses in bounds.

#include <fmt/format.h>

#include "shader_test.h"

namespace guest_shaders {
namespace {

constexpr UINT kWidth = 4;
constexpr UINT kHeight = 2;

class Rasterized : public DeviceTest {
 protected:
  // Interpolator 0 is (the pixel's column, its row, 0, 1), plus a half in x and y.
  Rasterized() {
    state_.floats[252] = {0, 0, 0, 1};
    state_.floats[253] = {kWidth};
    state_.floats[254] = {0, kHeight};
  }

  static GuestShader Pixel(const char* instructions) {
    return GuestShader::Pixel(fmt::format("exece\n{}", instructions), GuestShader::PixelKey(1));
  }

  std::vector<Float4> Draw(const GuestShader& vertex, const GuestShader& pixel) {
    return DeviceDraw(gpu_, {vertex, pixel, kWidth, kHeight}, state_).Run().ReadTarget();
  }

  // Row after row, a # for each pixel that got an alpha.
  static std::string Covered(const std::vector<Float4>& target) {
    std::string picture;
    for (const Float4& pixel : target) picture += pixel[3] != 0 ? '#' : '.';
    return picture.insert(kWidth, " ");
  }

  const GuestShader full_screen_ = FullScreenVertexShader();
};

TEST_F(Rasterized, KilledPixelsStillServeTheirNeighboursGradients) {
  state_.floats[0] = {1, 9, 9, 9};
  const std::vector<Float4> target = Draw(full_screen_, Pixel(R"(
    kill_gt r1._, c0.x, r0.x
    mul r1, r0, r0
    getGradients r1, r1.xy, tf0
    max oC0, r1, r1)"));
  EXPECT_EQ(Covered(target), ".### .###");
  EXPECT_THAT(target[1], Near({2, 0, 0, 2}));
}

TEST_F(Rasterized, AlphaIsTestedAndTurnedIntoCoverage) {
  // The columns' alphas are 1/8, 3/8, 5/8 and 7/8.
  const GuestShader pixel = Pixel("mul oC0, r0.x, c0");
  state_.floats[0].fill(1.0f / kWidth);
  EXPECT_EQ(Covered(Draw(full_screen_, pixel)), "#### ####");

  // The thresholds are 1 and 1/2 in the first row, and 3/4 and 1/4 in the second.
  state_.system.yv_alpha_to_mask = 0x100 | 0b11'10'01'00;
  EXPECT_EQ(Covered(Draw(full_screen_, pixel)), "...# .#.#");

  state_.system.yv_flags =
      kSysFlagWNotReciprocal | static_cast<uint32_t>(xenos::CompareFunction::kLess)
                                   << kSysFlagAlphaTestFunctionShift;
  state_.system.yv_alpha_test_reference = 0.75f;
  EXPECT_EQ(Covered(Draw(full_screen_, pixel)), ".... .#..");
}

TEST_F(Rasterized, GeneratedParametersTellThePixelAndItsFace) {
  ShaderModificationBits key = GuestShader::PixelKey(1);
  key.pixel.param_gen_enable = true;
  key.pixel.param_gen_register = 1;
  const GuestShader pixel = GuestShader::Pixel("exece\n max oC0, r1, r1", key);
  state_.system.yv_flags |= kSysFlagPrimitivePolygonal;
  EXPECT_EQ(Draw(full_screen_, pixel)[kWidth + 2], (Float4{2, 1, 0, 0}));
  state_.system.yv_ndc_scale[0] = -1;
  EXPECT_EQ(Draw(full_screen_, pixel)[kWidth + 2], (Float4{-2, 1, 0, 0}));
}

TEST_F(Rasterized, PlanesAndKilledVerticesDropWhatTheKeySays) {
  // c0 to c2 are the positions, and z of c3 to c5 kills.
  const char* text = R"(
    exece
      maxas r0._, r0.xx
      max oPos, c[0+a0], c[0+a0]
      max oPts.__z_, c[3+a0], c[3+a0])";
  state_.floats[0] = {-1, 1, 0, 1};
  state_.floats[1] = {3, 1, 0, 1};
  state_.floats[2] = {-1, -3, 0, 1};
  const GuestShader pixel = GuestShader::Pixel("exece\n max oC0.0001, r0, r0");

  const Float4 right_half{1, 0, 0, 0};
  const Float4 nothing{0, 0, 0, -1};
  const struct {
    std::optional<Float4> plane;
    bool plane_culls;
    uint32_t killed_vertices;
    bool all_have_to_be_killed;
    const char* covered;
  } kCases[] = {
      {right_half, false, 0, false, "..## ..##"},    {right_half, true, 0, false, "#### ####"},
      {nothing, true, 0, false, ".... ...."},        {{}, false, 0b001, false, ".... ...."},
      {{}, false, 0b010, false, ".... ...."},        {right_half, false, 0b100, false, ".... ...."},
      {right_half, false, 0b011, true, "..## ..##"}, {{}, false, 0b111, true, ".... ...."},
  };
  for (const auto& c : kCases) {
    ShaderModificationBits key = GuestShader::VertexKey();
    key.vertex.user_clip_plane_count = c.plane.has_value();
    key.vertex.user_clip_plane_cull = c.plane_culls;
    key.vertex.vertex_kill_cull = c.all_have_to_be_killed;
    state_.system.yv_user_clip_planes[0] = c.plane.value_or(Float4{});
    for (uint32_t i = 0; i < 3; ++i) state_.floats[3 + i][2] = c.killed_vertices >> i & 1;
    EXPECT_EQ(Covered(Draw(GuestShader::Vertex(text, key), pixel)), c.covered)
        << "case " << &c - kCases;
  }
}

// Such as the bone of a vertex that gives it no weight.
TEST_F(Rasterized, ConstantsOutsideTheBlockAreZero) {
  for (uint32_t i = 0; i < 252; ++i) state_.floats[i].fill(7);
  const GuestShader pixel = Pixel("maxa r0._, c0.x, c0.x\n add oC0, c[200+a0], c1");
  for (const auto& [a0, sum] : {std::pair{51, 14.0f}, {56, 7.0f}, {255, 7.0f}, {-201, 7.0f}}) {
    state_.floats[0][0] = a0;
    EXPECT_EQ(Draw(full_screen_, pixel)[0][0], sum) << a0;
  }
}

}  // namespace
}  // namespace guest_shaders
