// The registers that reach a draw through its shaders.

#include "backend_test.h"

namespace zub::test {
namespace {

using enum xenos::PrimitiveType;
using xenos::ShaderType;

// Only constants change between the four draws. One that went by the loop or boolean of its
// predecessor would repeat that one's colour.
TEST_F(BackendTest, EachDrawHasItsOwnBooleansAndLoops) {
  Start().SetShader(ShaderType::kPixel, R"(
      exec
        max r0, c3, c3
      loop i2, end
      label body
        exec
          add r0, r0, c[0+aL]
      endloop i2, body
      label end
      cexec b33
        add r0, r0, c2
      alloc colors
      exece
        max oC0, r0, r0)");
  scene().SetPixelConstant(1, GuestScene::kGreen);
  scene().SetPixelConstant(2, GuestScene::kBlue);
  scene().SetVertices({{0, 0}, {8, 0}, {0, 1}});
  uint32_t x = 0;
  const auto draw_after = [&](uint32_t index, const auto& value) {
    scene().Set(index, value);
    // The rectangle covers the whole row, and the scissor cuts off one more column on the left for
    // every draw. Column n therefore keeps the colour of draw n.
    scene().Set(reg::WindowScissorTopLeft{.x = x++});
    scene().Draw(kRectangleList, 3);
  };
  constexpr uint32_t kLoop = reg::SHADER_CONSTANT_LOOP_00 + 2;
  // One pass adds c0, which is red.
  draw_after(kLoop, xenos::LoopConstant{.count = 1});
  // aL runs 1, 0, so c1 and c0 are added, and green with red is yellow.
  draw_after(kLoop, xenos::LoopConstant{.count = 2, .start = 1, .step = -1});
  // b33 is bit 1 of the second word of booleans. It adds the blue of c2 to the yellow that the
  // loop still gives, which makes white.
  draw_after(reg::SHADER_CONSTANT_BOOL_000_031 + 1, 0b10);
  // With a count of 0 the loop is skipped, and only blue is left.
  draw_after(kLoop, xenos::LoopConstant{});
  scene().Set(reg::WindowScissorTopLeft{});
  EXPECT_EQ(ResolveAndSketch(4, 1), "RYWB");
}

TEST_P(PathTest, APixelShaderIsToldItsPlaceAndItsFace) {
  // Red from the third column on, green from the second row on, and blue for the back.
  scene().SetShader(ShaderType::kPixel, R"(
      exec
        sge r0.xy, r_abs[2].xy, c0.xy
        add r1, r2, -c1
        sgt r0.z, c1.x, r1.x
      alloc colors
      exece
        max oC0, r0, r0)");
  // Compared with the absolute position, so columns from 2 and rows from 1 pass. The sign of r2.x
  // is kept apart from this, because it tells the face.
  scene().SetPixelConstant(0, {2, 1});
  scene().Set(reg::ProgramControl{.pixel_last_register = 2, .param_gen = true});
  // The place and face arrive in r2, which is why the shader needs registers up to 2.
  scene().Set(reg::ContextMisc{.param_gen_interpolator = 2});
  scene().Set(reg::SetupModeControl{.front_is_clockwise = true});
  // The second quad covers column 3 and is wound the other way round, so it shows its back. There
  // blue joins red to make magenta, and red and green to make white.
  scene().SetVertices({{0, 0}, {3, 0}, {3, 2}, {0, 2}, {3, 0}, {3, 2}, {4, 2}, {4, 0}});
  scene().Draw(kQuadList, 8);
  EXPECT_EQ(ResolveAndSketch(4, 2), "..RM GGYW");
}

TEST_F(BackendTest, UserPlanesClipOrCull) {
  constexpr float kHalf = GuestScene::kSize / 2;
  Start().Set(reg::ViewportTransformControl{.x_scale_enable = true,
                                            .x_offset_enable = true,
                                            .y_scale_enable = true,
                                            .y_offset_enable = true,
                                            .w_not_reciprocal = true});
  // Scale and offset are both half the size, so clip space -1 lands on pixel 0 and clip_space is
  // the inverse of that.
  scene().Set(reg::PA_CL_VPORT_XSCALE, std::array{kHalf, kHalf, kHalf, kHalf});
  const auto clip_space = [](float pixels) { return pixels / kHalf - 1; };
  // From x = 1 on, nothing, and up to x = 3.
  scene().Set(reg::PA_CL_UCP_0_X,
              std::array<GuestScene::Vector, 3>{
                  {{1, 0, 0, -clip_space(1)}, {0, 0, 0, -1}, {-1, 0, 0, clip_space(3)}}});
  const struct {
    uint32_t planes;
    bool culls_only;
    const char* picture;
  } cases[] = {
      {0b101, false, ".RR."}, {0b100, false, "RRR."}, {0b101, true, "RRRR"}, {0b011, true, "...."}};
  for (const auto& [planes, culls_only, picture] : cases) {
    scene().Set(reg::ClipControl{
        .user_planes = planes, .user_planes_cull_only = culls_only, .z_from_zero = true});
    scene().SetVertices({{-1, -1}, {0, -1}, {-1, 0}});
    scene().Draw(kTriangleList, 3);
    EXPECT_EQ(ResolveAndSketch(4, 1), picture) << planes;
  }
}

TEST_P(PathTest, TexturesOfEveryDimensionAreSampledOrMissing) {
  using xenos::DataDimension;
  const struct {
    const char* fetch;
    DataDimension dimension;
    uint32_t depth;
    GuestScene::Vector place;
  } cases[] = {
      {"tfetch2D r0, r0.xy, tf3", DataDimension::k2D, 1, {0.5f, 0.5f}},
      {"tfetch3D r0, r0.xyz, tf3", DataDimension::k3D, 4, {0.5f, 0.5f, 0.1f}},
      {"tfetch3D r0, r0.xyz, tf3", DataDimension::k2D, 4, {0.5f, 0.5f, 0.1f}},
      {"tfetchCube r0, r0.xyz, tf3", DataDimension::kCube, 6, {1.5f, 1.5f, 0}},
  };
  // Six layers of 32 x 32 green texels are enough for the cube. As all are alike, the test is
  // about reaching the texture and not about which texel is read.
  scene().Write(GuestTexture{}.base, std::vector<uint32_t>(6 * 32 * 32, 0x00FF00));
  for (const auto& [fetch, dimension, depth, place] : cases) {
    scene().SetShader(ShaderType::kPixel, fmt::format(R"(
        exec
          max r0, c0, c0
          {}
        alloc colors
        exece
          max oC0, r0, r0)",
                                                      fetch));
    scene().SetPixelConstant(0, place);
    const GuestTexture texture = {.format = xenos::TextureFormat::k_8_8_8_8_AS_16_16_16_16,
                                  .depth = depth,
                                  .dimension = dimension};
    scene().SetTexture(3, texture.Fetch());
    scene().Fill(0, 0, 1, 1);
    // An empty fetch constant stands for a missing texture. The same shader must then give black
    // in the second pixel.
    scene().SetTexture(3, {});
    scene().Fill(1, 0, 2, 1);
    EXPECT_EQ(ResolveAndSketch(2, 1), "G.") << fetch;
  }
}

}  // namespace
}  // namespace zub::test
