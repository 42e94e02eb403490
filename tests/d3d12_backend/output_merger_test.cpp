// What becomes of a pixel behind its shader. The host's fixed functions do it on one path and the
// shader itself on the other, and both must give what the guest's would.

#include <algorithm>

#include "backend_test.h"

namespace zub::test {
namespace {

using xenos::BlendFactor;
using xenos::BlendOp;
using xenos::CompareFunction;
using xenos::StencilOp;
using Vector = GuestScene::Vector;

// Within each of these vectors the four components differ, so a swapped component or a factor
// taken from the wrong operand changes the result.
constexpr Vector kSource = {0.9f, 0.3f, 0.5f, 0.7f};
constexpr Vector kDest = {0.2f, 0.8f, 0.4f, 0.6f};
constexpr Vector kConstant = {0.1f, 0.5f, 0.9f, 0.25f};
constexpr size_t kAlpha = 3;

// The expected weight of one factor for one component. A factor without a case of its own must
// directly follow its complement in the enum: kOne follows kZero and gives 1 - 0 = 1, and
// kOneMinusDestColor gives 1 - 0.2 = 0.8 for red.
float Weight(BlendFactor factor, size_t component) {
  using enum BlendFactor;
  switch (factor) {
    case kZero:
      return 0;
    case kSourceColor:
      return kSource[component];
    case kSourceAlpha:
      return kSource[kAlpha];
    case kDestColor:
      return kDest[component];
    case kDestAlpha:
      return kDest[kAlpha];
    case kConstantColor:
      return kConstant[component];
    case kSourceAlphaSaturate:
      // For colour this is min(0.7, 1 - 0.6) = 0.4, while alpha keeps its full weight.
      return component == kAlpha ? 1 : std::min(kSource[kAlpha], 1 - kDest[kAlpha]);
    default:  // one minus the factor before it
      return 1 - Weight(BlendFactor{static_cast<uint32_t>(factor) - 1}, component);
  }
}

struct Blending {
  BlendFactor source;
  BlendOp operation;
  BlendFactor dest;

  // Computes both weighted terms and picks the result by the number of the operation, so the array
  // must keep the order of BlendOp's values. The clamp stands for the unsigned target: green with
  // kSourceAlpha, kSubtract and kOneMinusSourceAlpha is 0.3 * 0.7 - 0.8 * 0.3 = -0.03, which is
  // stored as 0.
  float Result(size_t component) const {
    const float a = kSource[component] * Weight(source, component);
    const float b = kDest[component] * Weight(dest, component);
    const float results[] = {a + b, a - b, std::min(a, b), std::max(a, b), b - a};
    return std::clamp(results[static_cast<size_t>(operation)], 0.0f, 1.0f);
  }
};

// Covers the pixel at (x, 0).
void DrawFace(GuestScene& scene, float x, bool is_clockwise, float left_z = 0, float right_z = 0) {
  // Both windings cover the same pixel. Swapping the two rows reverses the order of the corners
  // and nothing else. Depth runs from left_z to right_z across one pixel, so the pixel's centre
  // gets their mean.
  const float first = is_clockwise ? 0 : 1, second = 1 - first;
  scene.SetVertices(
      {{x, first, left_z}, {x + 1, first, right_z}, {x + 1, second, right_z}, {x, second, left_z}});
  scene.Draw(xenos::PrimitiveType::kTriangleFan, 4);
}

TEST_P(PathTest, EveryBlendFactorAndOperationApplies) {
  using enum BlendFactor;
  using enum BlendOp;
  // Each case has its own pixel, at x equal to its index.
  const Blending cases[] = {
      {kSourceColor, kAdd, kOneMinusSourceColor},
      {kSourceAlpha, kSubtract, kOneMinusSourceAlpha},
      {kOneMinusDestColor, kReverseSubtract, kDestColor},
      {kDestAlpha, kAdd, kOneMinusDestAlpha},
      {kConstantColor, kAdd, kOneMinusConstantColor},
      {kSourceAlphaSaturate, kAdd, kZero},
      {kOne, kMin, kOne},
      {kOne, kMax, kOne},
  };
  // The destination is drawn first, before any blend control is set by this test, and covers the
  // pixels of all cases at once.
  scene().SetColor(kDest);
  scene().Fill(0, 0, std::size(cases), 1);
  scene().SetColor(kSource);
  scene().Set(reg::RB_BLEND_RED, kConstant);
  // Alpha is blended as the next case says.
  const auto blending = [&](size_t x, size_t component) {
    // Shifting alpha by one case proves that colour and alpha are blended apart: pixel 0 takes its
    // colour from case 0 and its alpha from case 1, and the last pixel's alpha wraps around to
    // case 0.
    return cases[(x + (component == kAlpha)) % std::size(cases)];
  };
  for (size_t x = 0; x < std::size(cases); ++x) {
    const Blending color = blending(x, 0), alpha = blending(x, kAlpha);
    scene().Set(reg::RB_BLENDCONTROL0,
                reg::BlendControl{color.source, color.operation, color.dest, 0, alpha.source,
                                  alpha.operation, alpha.dest});
    scene().Fill(x, 0, x + 1, 1);
  }
  scene().Resolve();
  for (size_t x = 0; x < std::size(cases); ++x) {
    const auto pixel = scene().PictureAt<std::array<uint8_t, 4>>(x, 0);
    for (size_t component = 0; component < pixel.size(); ++component) {
      // Red of pixel 0 is 0.9 * 0.9 + 0.2 * 0.1 = 0.83, so about 211.7 of 255. The tolerance
      // leaves room for two roundings, as the destination was itself stored in 8 bits before the
      // blend.
      EXPECT_NEAR(pixel[component], 255 * blending(x, component).Result(component), 1.5)
          << "case " << x << ", component " << component;
    }
  }
}

TEST_P(PathTest, EachFaceHasItsStencilOperations) {
  using enum StencilOp;
  // The values sit at the limits, where clamping and wrapping part: 0xFF incremented stays 0xFF
  // with the clamp and becomes 0x00 with the wrap. Inverting 0x41 gives 0xBE.
  const struct {
    StencilOp front, back;
    uint8_t before, after_front, after_back;
  } cases[] = {
      {kIncrementClamp, kIncrementWrap, 0xFF, 0xFF, 0x00},
      {kDecrementWrap, kDecrementClamp, 0x00, 0xFF, 0x00},
      {kDecrementClamp, kIncrementClamp, 0x41, 0x40, 0x42},
      {kInvert, kZero, 0x41, 0xBE, 0x00},
  };
  scene().Set(reg::SetupModeControl{.front_is_clockwise = true});
  for (uint32_t i = 0; i < std::size(cases); ++i) {
    // Front and back have a register each. Both get the value that is stored first, so that kEqual
    // passes and kNotEqual fails against it.
    for (const auto mask : {reg::RB_STENCILREFMASK, reg::RB_STENCILREFMASK_BF}) {
      scene().Set(mask, reg::StencilRefMask{cases[i].before, 0xFF, 0xFF});
    }
    scene().Set(reg::DepthControl{.stencil_enable = true,
                                  .stencil_function = CompareFunction::kAlways,
                                  .stencil_pass = kReplace});
    // Stores the case's starting value in two pixels, the even one for the front face and the odd
    // one for the back.
    scene().Fill(2 * i, 0, 2 * i + 2, 1);

    // As for a shadow volume: the front fails the depth test, and the back its stencil test.
    scene().Set(reg::DepthControl{.stencil_enable = true,
                                  .depth_test_enable = true,
                                  .depth_function = CompareFunction::kNever,
                                  .back_stencil_enable = true,
                                  .stencil_function = CompareFunction::kEqual,
                                  .stencil_depth_fail = cases[i].front,
                                  .back_stencil_function = CompareFunction::kNotEqual,
                                  .back_stencil_fail = cases[i].back});
    DrawFace(scene(), 2 * i, true);
    DrawFace(scene(), 2 * i + 1, false);
  }
  scene().Resolve(xenos::TextureFormat::k_24_8, true);
  for (uint32_t i = 0; i < std::size(cases); ++i) {
    // The stencil is in the low 8 bits of a resolved word, below 24 bits of depth.
    EXPECT_EQ(scene().PictureAt(2 * i, 0) & 0xFF, cases[i].after_front) << i;
    EXPECT_EQ(scene().PictureAt(2 * i + 1, 0) & 0xFF, cases[i].after_back) << i;
  }
}

// Pixel 0 is a slope without an offset, pixel 1 the same slope with one, pixel 2 a flat front face
// and pixel 3 a flat back face. The differences between them separate the constant from the slope.
TEST_P(PathTest, APolygonOffsetMovesDepthByItsConstantAndItsSlope) {
  constexpr float kOffset = 1 / 128.0f, kSlope = 1 / 32.0f;
  scene().Set(reg::DepthControl{.depth_test_enable = true,
                                .depth_write_enable = true,
                                .depth_function = CompareFunction::kAlways});
  // The scale counts in sixteenths of a pixel.
  scene().Set(reg::PA_SU_POLY_OFFSET_FRONT_SCALE, 2 * 16.0f);
  scene().Set(reg::PA_SU_POLY_OFFSET_FRONT_OFFSET, kOffset);
  // The opposite sign shows at once if a face takes the offset of the other.
  scene().Set(reg::PA_SU_POLY_OFFSET_BACK_OFFSET, -kOffset);
  scene().Set(reg::SetupModeControl{.front_is_clockwise = true});
  DrawFace(scene(), 0, true, 0.5f, 0.5f + kSlope);
  scene().Set(reg::SetupModeControl{.front_is_clockwise = true, .polygon_offset_front = true});
  DrawFace(scene(), 1, true, 0.5f, 0.5f + kSlope);
  DrawFace(scene(), 2, true, 0.5f, 0.5f);
  // Front faces are culled and their offset is off, so pixel 3 is drawn only if its winding counts
  // as a back face.
  scene().Set(reg::SetupModeControl{
      .cull_front = true, .front_is_clockwise = true, .polygon_offset_back = true});
  DrawFace(scene(), 3, false, 0.5f, 0.5f);

  scene().Resolve(xenos::TextureFormat::k_24_8, true);
  // Drops the stencil and scales the 24 bits to between 0 and 1.
  const auto depth = [&](uint32_t x) { return (scene().PictureAt(x, 0) >> 8) / 16777215.0; };
  // A host's driver may take up to two steps of depth for each of the offset.
  const double offset = depth(2) - 0.5;
  EXPECT_GE(offset, kOffset - 1e-5);
  EXPECT_LE(offset, (GetParam().ordered ? 1 : 2) * kOffset + 1e-5);
  // Uses the offset measured at pixel 2 rather than kOffset, so that a driver's own step cancels
  // out and the slope is tested alone.
  EXPECT_NEAR(depth(1), depth(0) + offset + 2 * kSlope, 1e-5);
  EXPECT_NEAR(depth(3), 0.5 - offset, 1e-5);
}

// The host has more precise depth than the guest's words, and a second pass tests for the same.
TEST_F(BackendTest, DepthBesideAClearedRectangleKeepsItsPrecision) {
  // A third has no exact binary form. Rounded to the guest's 24 bits it would no longer equal the
  // host's value, and the kEqual pass at the end would fail.
  constexpr float kZ = 1 / 3.0f;
  Start().Set(reg::DepthInfo{.base_tile = GuestScene::kDepthTile,
                             .format = xenos::DepthRenderTargetFormat::kD24FS8});
  reg::DepthControl control{.stencil_enable = true,
                            .depth_test_enable = true,
                            .depth_write_enable = true,
                            .depth_function = CompareFunction::kAlways,
                            .stencil_function = CompareFunction::kAlways,
                            .stencil_pass = StencilOp::kReplace};
  scene().Set(reg::RB_STENCILREFMASK, reg::StencilRefMask{0, 0xFF, 0xFF});
  scene().Set(control);
  scene().Fill(0, 0, 32, 32, kZ);

  // Colour takes the tiles, and the next clear of depth takes them back.
  scene().Set(reg::DepthControl{});
  scene().Set(reg::RB_COLOR_INFO, reg::ColorInfo{.base_tile = GuestScene::kDepthTile});
  // One pixel right of the 32 that are compared: it makes colour the owner of the tiles without
  // drawing over the depth under test.
  scene().Fill(40, 0, 41, 1);
  scene().Set(reg::RB_COLOR_INFO, reg::ColorInfo{});
  scene().Set(control);
  // The rectangle starts and ends at odd places, so the cleared and the kept depth lie side by
  // side.
  scene().Fill(3, 3, 23, 23, 0);

  control.depth_function = CompareFunction::kEqual;
  scene().Set(control);
  scene().SetColor(GuestScene::kGreen);
  scene().Fill(0, 0, 32, 32, kZ);
  scene().Resolve();
  for (uint32_t y = 0; y < 32; ++y) {
    for (uint32_t x = 0; x < 32; ++x) {
      const bool is_cleared = x >= 3 && x < 23 && y >= 3 && y < 23;
      // Green appears where depth still equals kZ exactly. The 20 by 20 cleared pixels hold 0 and
      // must reject the draw.
      ASSERT_EQ(scene().PictureAt(x, y) == 0xFF00FF00, !is_cleared) << x << ", " << y;
    }
  }
}

// The setting can change at any time.
TEST_F(BackendTest, AFixedPointTargetGivesWhatWasDrawnWithAnyRange) {
  Start().Set(reg::RB_COLOR_INFO, reg::ColorInfo{.format = xenos::ColorTargetFormat::k_16_16});
  scene().SetColor({0.5f, 0.25f, 0, 0});
  for (const char* has_full_range : {"true", "false"}) {
    // Changed while the scene is running, between two draws to the same target. Both rounds must
    // resolve to 0.5 and 0.25 of 255, about 128 and 64.
    SetFlag("snorm16_render_target_full_range", has_full_range);
    scene().Fill(0, 0, 1, 1);
    scene().Resolve();
    const auto pixel = scene().PictureAt<std::array<uint8_t, 4>>(0, 0);
    EXPECT_NEAR(pixel[0], 128, 1) << has_full_range;
    EXPECT_NEAR(pixel[1], 64, 1) << has_full_range;
  }
}

TEST_P(PathTest, EveryColorFormatIsBlendedAndMasked) {
  using enum xenos::ColorTargetFormat;
  for (const auto format : {k_2_10_10_10, k_2_10_10_10_FLOAT, k_16_16, k_16_16_16_16, k_16_16_FLOAT,
                            k_16_16_16_16_FLOAT, k_32_32_FLOAT}) {
    scene().Set(reg::RB_COLOR_INFO, reg::ColorInfo{.format = format});
    // The sums expected below count from zero, so nothing of the format before may be left in the
    // pixel when the draws begin.
    scene().Resolve();
    scene().SetBlending(BlendFactor::kOne, BlendFactor::kOne);
    scene().SetColor({0.25f, 0.125f, 0, 0});
    // Both draws add to red, 0.25 + 0.25 = 0.5 or about 128. The second mask shuts out green,
    // which stays at 0.125 or about 32 and would reach 64 if the mask were ignored.
    for (const uint32_t mask : {0b11, 0b01}) {
      scene().Set(reg::RB_COLOR_MASK, mask);
      scene().Fill(0, 0, 1, 1);
    }
    scene().Resolve();
    const auto pixel = scene().PictureAt<std::array<uint8_t, 4>>(0, 0);
    // Software drivers do not blend in the host's signed formats.
    if (GetParam().ordered || (format != k_16_16 && format != k_16_16_16_16)) {
      EXPECT_NEAR(pixel[0], 128, 1) << static_cast<int>(format);
    }
    // Green is written once onto zero, so it comes out the same with blending or without, and can
    // be checked on both paths.
    EXPECT_NEAR(pixel[1], 32, 1) << static_cast<int>(format);
  }
}

}  // namespace
}  // namespace zub::test
