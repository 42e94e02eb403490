// Texture instructions, over textures whose texels tell where they lie.

#include <fmt/format.h>

#include "shader_test.h"
#include "zub/graphics/number_formats.h"

namespace guest_shaders {
namespace {

using xenos::DataDimension;
using xenos::TextureFilter;
using xenos::TextureSign;

// Runs texture instructions in small guest shaders and checks which texel or number they leave in
// r1. Most tests hand their cases to Check, which wraps the instructions in a pixel shader and
// runs it over a quad of two by two pixels, since levels of detail come from differences between
// neighbours. Execute runs the quad in the executor and Draw runs it on the device. Both read
// state_, so fetch constants, signs and flags have to be set there beforehand. The last test
// samples nothing and looks at the bindings that translation asks for.
constexpr uint32_t kConstant = 21;
constexpr uint32_t kWidth = 16;
constexpr uint32_t kHeight = 8;
constexpr uint32_t kLayers = 4;
// Expected on top of the exact fraction wherever a weight between two texels is visible: a
// position of 5.25 gives 0.25 + 3/2048, about 0.2515.
constexpr float kEdgeBias = 3.0f / 2048;

// A texel is (x, y, layer, level), and 100 more in a signed view.
shader_executor::Texture Places(const DxbcShader::TextureBinding& view) {
  shader_executor::Texture texture{kWidth, kHeight, kLayers, 4};
  // Volumes and cubes get the base level alone, so their cases expect 0 in w.
  if (view.dimension == DataDimension::k3D) texture.levels = 1;
  if (view.dimension == DataDimension::kCube) texture = {kWidth, kWidth, 6, 1};
  const float base = view.is_signed ? 100 : 0;
  // Texels are stored by x, then y, then layer, then level. Each level halves width and height but
  // keeps the layers: 16 by 8, 8 by 4, 4 by 2 and 2 by 1.
  for (uint32_t level = 0; level < texture.levels; ++level) {
    for (uint32_t layer = 0; layer < texture.layers; ++layer) {
      for (uint32_t y = 0; y < texture.height >> level; ++y) {
        for (uint32_t x = 0; x < texture.width >> level; ++x) {
          texture.texels.push_back(Words({base + x, base + y, base + layer, base + level}));
        }
      }
    }
  }
  return texture;
}

xenos::TextureFetchConstant Describe(DataDimension dimension) {
  xenos::TextureFetchConstant texture{.dimension = dimension};
  // Sizes are stored less one, so 16 texels are written as 15. Faces of a cube are square here as
  // they are in Places; the two have to agree, or normalized coordinates would land on other
  // texels than expected.
  texture.size_2d = {kWidth - 1, (dimension == DataDimension::kCube ? kWidth : kHeight) - 1,
                     kLayers - 1};
  if (dimension == DataDimension::k1D) texture.size_1d = {kWidth - 1};
  if (dimension == DataDimension::k3D) texture.size_3d = {kWidth - 1, kHeight - 1, kLayers - 1};
  return texture;
}

// With both steps left at zero the four pixels share their coordinates, so every computed
// derivative is zero.
struct Case {
  // They leave their result in r1. c0 is the case's `constant`.
  std::string instructions;
  Float4 coordinates;  // r0, in the first pixel
  Float4 expected;
  Float4 step_right = {};  // to the next pixel
  Float4 step_down = {};
  Float4 constant = {};
};

class Textures : public DeviceTest {
 protected:
  // This is only the default. A test may put another function there, as SignsGammaAndExponent
  // does.
  Textures() { state_.textures = Places; }

  // In the executor with both kinds of bindings, and on the device.
  void Check(const xenos::TextureFetchConstant& texture, const std::vector<Case>& cases,
             Configuration configuration = {}) {
    state_.SetTexture(kConstant, texture);
    for (const Case& c : cases) {
      SCOPED_TRACE(c.instructions);
      const std::string text = fmt::format("exece\n{}\nmax oC0, r1, r1", c.instructions);
      state_.floats[0] = c.constant;
      for (const bool bindless : {true, false}) {
        // The form of the bindings goes into the translation, so each case is translated twice.
        // The configuration is a copy, and changing it leaves the caller's alone.
        configuration.bindless = bindless;
        const GuestShader shader =
            GuestShader::Pixel(text, GuestShader::PixelKey(1), configuration);
        EXPECT_THAT(Execute(shader, c), Near(c.expected, 1e-4f)) << "bindless: " << bindless;
        if (!bindless) {
          // Neighbouring texels differ by 1, so even this wide tolerance tells them apart.
          EXPECT_THAT(Draw(shader, c), Near(c.expected, 0.1f)) << "on the device";
        }
      }
    }
  }

  Float4 Execute(const GuestShader& shader, const Case& c) {
    std::array<Lane, 4> quad = MakeQuad(shader);
    for (uint32_t i = 0; i < 4; ++i) {
      Float4 coordinates = c.coordinates;
      for (uint32_t k = 0; k < 4; ++k) {
        // Lanes 0 to 3 are the top left, top right, bottom left and bottom right pixels: i % 2
        // counts the steps to the right and i / 2 those down, so lane 3 takes one of each.
        coordinates[k] += i % 2 * c.step_right[k] + i / 2 * c.step_down[k];
      }
      quad[i].inputs[0][0] = Words(coordinates);
    }
    shader.Run(state_, quad);
    // The other three lanes are there to give the first one its derivatives.
    return Floats(quad[0].outputs[0]);
  }

  Float4 Draw(const GuestShader& shader, const Case& c) {
    for (uint32_t k = 0; k < 4; ++k) {
      // These constants describe r0 as a plane over the 2 by 2 target: its value in the corner,
      // then its rise over the full width and height. Pixel centres lie at 1/4 and 3/4, so the
      // first pixel gets the corner plus half of each step, which is `coordinates` again, and the
      // pixel beside it gets one step_right more.
      state_.floats[252][k] = c.coordinates[k] - (c.step_right[k] + c.step_down[k]) / 2;
      state_.floats[253][k] = 2 * c.step_right[k];
      state_.floats[254][k] = 2 * c.step_down[k];
    }
    return DeviceDraw(gpu_, {vertex_, shader, 2, 2}, state_).Run().ReadTarget()[0];
  }

  void SetSigns(TextureSign x, TextureSign y, TextureSign z, TextureSign w) {
    // Two bits for each component, with x in the lowest.
    state_.system.yv_texture_swizzled_signs[kConstant] =
        int(x) | int(y) << 2 | int(z) << 4 | int(w) << 6;
  }

  const GuestShader vertex_ = FullScreenVertexShader();
};

TEST_F(Textures, CoordinatesAndOffsets) {
  // 0.25 of 16 texels is texel 4. Unnormalized, 7 - 1.5 = 5.5 lies in texel 5.
  Check(Describe(DataDimension::k1D),
        {{"tfetch1D r1, r0.z, tf21", {9, 9, 0.25f}, {4, 0, 0, 0}},
         {"tfetch1D r1, r0.x, tf21, UnnormalizedTextureCoords=true, OffsetX=-1.5",
          {7},
          {5, 0, 0, 0}}});
  // In the second case r0.yx makes x 0.25 * 16 + 2 = 6 and y 0.5 * 8 - 0.5 = 3.5, so the texel is
  // (6, 3), which .y1x0 turns into (3, 1, 6, 0).
  Check(Describe(DataDimension::k2D),
        {// On the edge between two texels it is the second.
         {"tfetch2D r1, r0.xy, tf21", {5.0f / 16 - 1e-6f, 3.0f / 8 - 1e-6f}, {5, 3, 0, 0}},
         {"tfetch2D r1.y1x0, r0.yx, tf21, OffsetX=2, OffsetY=-0.5", {0.5f, 0.25f}, {3, 1, 6, 0}},
         {"tfetch2D r1, r0.xy, tf21, UnnormalizedTextureCoords=true, OffsetY=1",
          {10.5f, 2.5f},
          {10, 3, 0, 0}}});
  Check(Describe(DataDimension::k3D),
        {{"tfetch3D r1, r0.xyz, tf21, OffsetZ=1", {0.5f, 0.5f, 0.5f}, {8, 4, 3, 0}},
         {"tfetch3D r1, r0.xyz, tf21, UnnormalizedTextureCoords=true",
          {1.5f, 2.5f, 1.9f},
          {1, 2, 1, 0}}});
}

TEST_F(Textures, CubesAreSampledWhereTheCubeInstructionPoints) {
  // The cube instruction leaves the two face coordinates in y and x, twice the major axis in z and
  // the face in w. The axis is negative on three of the faces, hence the absolute value before the
  // division.
  const std::string lookup = R"(cube r2, r0.zzxy, r0.yxzz
                                rcp r2.z, r_abs[2].z
                                mad r2.xy, r2, r2.z, c0
                                tfetchCube r1, r2.yxw, tf21)";
  // Added by the mad, it moves the face coordinates from -0.5..0.5 to 1..2, the range that
  // tfetchCube takes.
  const Float4 center{1.5f, 1.5f};
  // For (2, 0.9, -0.6) the face is 0, and its coordinates are 0.6 / 4 + 1.5 = 1.65 and -0.9 / 4 +
  // 1.5 = 1.275. Less 1 and times 16 they are 10.4 and 4.4, so texel (10, 4). In the fetches
  // without a cube instruction, face 7 is held to 5, and OffsetZ moves face 1 to 3.
  Check(Describe(DataDimension::kCube),
        {{lookup, {2, 0.9f, -0.6f}, {10, 4, 0, 0}, {}, {}, center},
         {lookup, {-2, 0.9f, -0.6f}, {5, 4, 1, 0}, {}, {}, center},
         {lookup, {0.9f, 2, -0.6f}, {11, 5, 2, 0}, {}, {}, center},
         {lookup, {0.9f, -2, -0.6f}, {11, 10, 3, 0}, {}, {}, center},
         {lookup, {0.9f, -0.6f, 2}, {11, 10, 4, 0}, {}, {}, center},
         {lookup, {0.9f, -0.6f, -2}, {4, 10, 5, 0}, {}, {}, center},
         {"tfetchCube r1, r0.xyz, tf21", {1.1f, 1.7f, 7}, {1, 11, 5, 0}},
         {"tfetchCube r1, r0.xyz, tf21, OffsetZ=2", {1.1f, 1.7f, 1}, {1, 11, 3, 0}}});
}

TEST_F(Textures, LevelsOfDetail) {
  xenos::TextureFetchConstant texture = Describe(DataDimension::k2D);
  const Float4 two_texels{2.0f / kWidth};
  const Float4 four_rows{0, 4.0f / kHeight};
  // Two texels a pixel are level 1 and four are level 2, and the larger of the two directions
  // counts. A 1D fetch does not look at y, so four_rows leaves it at level 0. getCompTexLOD2D is
  // not held to the levels that exist: a quarter of a texel gives -2. getGradients answers with
  // the steps right and down of its first coordinate, then those of its second.
  Check(
      texture,
      {{"tfetch2D r1, r0.xy, tf21", {}, {0, 0, 0, 1}, two_texels},
       {"tfetch2D r1, r0.xy, tf21", {}, {0, 0, 0, 2}, two_texels, four_rows},
       {"tfetch2D r1, r0.xy, tf21, LODBias=-1", {}, {0, 0, 0, 1}, two_texels, four_rows},
       {"tfetch2D r1, r0.xy, tf21, MipFilter=basemap", {}, {0, 0, 0, 0}, two_texels},
       {"tfetch2D r1, r0.xy, tf21, UseComputedLOD=false", {}, {0, 0, 0, 0}, two_texels},
       {"tfetch1D r1, r0.x, tf21", {}, {0, 0, 0, 0}, {}, four_rows},
       {"setTexLOD r0.w\n tfetch2D r1, r0.xy, tf21, UseComputedLOD=false, UseRegisterLOD=true, "
        "LODBias=1",
        {0, 0, 0, 2},
        {0, 0, 0, 3}},
       {"setGradientH r0.zxx\n setGradientV r0.xwx\n tfetch2D r1, r0.xy, tf21, "
        "UseRegisterGradients=true, UnnormalizedTextureCoords=true",
        {0, 0, 2, 4},
        {0, 0, 0, 2}},
       {"getCompTexLOD2D r1, r0.xy, tf21", {}, {-2, 0, 0, 0}, {0.25f / kWidth}},
       {"getCompTexLOD3D r1, r0.xyz, tf21, UnnormalizedTextureCoords=true", {}, {3, 0, 0, 0}, {8}},
       {"getGradients r1, r0.zx, tf21", {}, {3, 7, 1, 5}, {1, 2, 3}, {5, 6, 7}}});
  // 64 amounts to two levels: 1 becomes 3 below, and 0 becomes 2 where no level is computed.
  texture.lod_bias = 64;
  Check(texture, {{"tfetch2D r1, r0.xy, tf21", {}, {0, 0, 0, 3}, two_texels},
                  {"tfetch2D r1, r0.xy, tf21, UseComputedLOD=false", {}, {0, 0, 0, 2}}});
}

TEST_F(Textures, VertexShadersSampleWithoutDerivatives) {
  const GuestShader pixel = GuestShader::Pixel("exece\n max oC0, r0, r0", GuestShader::PixelKey(1));
  state_.SetTexture(kConstant, Describe(DataDimension::k2D));
  // At level 0 this is texel (8, 6), at level 1, half as large, (4, 3). As a horizontal gradient,
  // 0.5 spans 8 of 16 texels, which asks for level 3, where (1, 0) is the place.
  state_.floats[0] = {0.5f, 0.75f, 0, 1};
  const std::pair<const char*, Float4> kCases[] = {{"", {8, 6, 0, 0}},
                                                   {", UseRegisterLOD=true", {4, 3, 0, 1}},
                                                   {", UseRegisterGradients=true", {1, 0, 0, 3}}};
  for (const auto& [options, texel] : kCases) {
    const GuestShader vertex = GuestShader::Vertex(fmt::format(R"(
      exece
        max r0, c0, c0
        setTexLOD r0.w
        setGradientH r0.xzz
        tfetch2D r1, r0.xy, tf21{}
        max o0, r1, r1
        max oPos.0001, r0, r0)",
                                                               options),
                                                   GuestShader::VertexKey(1));
    EXPECT_EQ(Floats(vertex.RunVertex(state_).outputs[0]), texel) << options;
    // One point on a target of one pixel; the pixel shader passes on what the vertex shader
    // fetched.
    EXPECT_EQ(DeviceDraw(gpu_, {vertex, pixel, 1, 1, 1, true}, state_).Run().ReadTarget()[0], texel)
        << options;
  }
}

TEST_F(Textures, StackedLayersAreFilteredByTheShader) {
  const auto fetch = [](const char* filters) {
    return std::string("tfetch3D r1, r0.xyz, tf21") + filters;
  };
  // 0.4375 * 4 = 1.75, and centres lie at halves, so this is 1.25 layers past the first centre.
  // Unfiltered, 1.75 lies in layer 1.
  const Float4 at{0, 0, 0.4375f};  // a quarter of the way from layer 1's centre to layer 2's
  const Float4 nearest{0, 0, 1, 0};
  const Float4 blended{0, 0, 1.25f + kEdgeBias, 0};
  // Half a layer a pixel magnifies and two layers a pixel minify, whichever way they go. That
  // decides which of the two filters applies.
  const Float4 half_a_layer{0, 0, 0.125f};
  const Float4 two_layers_back{0, 0, -0.5f};

  xenos::TextureFetchConstant texture = Describe(DataDimension::k2D);
  // The constant filters only when minifying, so without options the two steps give different
  // answers. Options in the instruction override it.
  texture.volume_min_linear = true;
  Check(texture,
        {{fetch(""), at, nearest, half_a_layer},
         {fetch(""), at, blended, two_layers_back},
         {fetch(", VolMinFilter=point"), at, nearest, two_layers_back},
         {fetch(", VolMagFilter=linear, VolMinFilter=point"), at, blended, half_a_layer},
         {fetch(", VolMagFilter=linear, UseComputedLOD=false"), at, blended},
         {fetch(", VolMagFilter=point, VolMinFilter=point"), at, nearest},
         {fetch(", VolMagFilter=linear, UnnormalizedTextureCoords=true"), {0, 0, 1.75f}, blended}});
}

TEST_F(Textures, TheHostFiltersAsTheInstructionSays) {
  state_.SetTexture(kConstant, Describe(DataDimension::k2D));
  // The first fetch blends texels within a level: 5.75 and 2 lie 0.5 past the centres' count,
  // giving 5.25 and 1.5. The second blends levels 1 and 2, and w shows 1.5.
  const GuestShader shader = GuestShader::Pixel(R"(exece
      setTexLOD r0.w
      tfetch2D r1.xy__, r0.xy, tf21, MagFilter=linear, MinFilter=linear
      tfetch2D r1.__xw, r0.zz, tf21, MipFilter=linear, UseComputedLOD=false, UseRegisterLOD=true
      max oC0, r1, r1)",
                                                GuestShader::PixelKey(1));
  EXPECT_THAT(Draw(shader, {.coordinates = {5.75f / kWidth, 2.0f / kHeight, 0, 1.5f}}),
              Near({5.25f, 1.5f, 0, 1.5f}, 0.01f));
}

TEST_F(Textures, SignsGammaAndExponent) {
  using enum TextureSign;
  xenos::TextureFetchConstant texture = Describe(DataDimension::k2D);
  Float4 texel;
  // The function holds `texel` by reference, so each pass of the loop below samples the new value
  // without setting it again.
  state_.textures = [&](const DxbcShader::TextureBinding& view) {
    return shader_executor::Texture{
        .texels = {Words(view.is_signed ? Float4{-1, -2, -3, -4} : texel)}};
  };
  const std::string fetch = "tfetch2D r1, r0.xy, tf21";
  for (const float code : {30, 80, 150, 255}) {
    texel = {0.75f, 0.75f, 0.25f, code / 255};
    SetSigns(kUnsigned, kSigned, kUnsignedBiased, kGamma);
    // Each component follows its own sign: x as it is, y from the signed view, z as 0.25 * 2 - 1 =
    // -0.5, and w through the gamma curve, held against DecodePwlGamma at four codes.
    Check(texture, {{fetch, {}, {0.75f, -2, -0.5f, xenos::DecodePwlGamma(code / 255)}}});
  }
  SetSigns(kSigned, kSigned, kSigned, kUnsigned);
  texture.exp_adjust = -2;
  // An exponent of -2 divides by four. w still has the last code, 255 / 255, and so gives 0.25.
  // The 1 of a swizzle is not scaled, and the component left out stays 0.
  Check(texture, {{fetch, {}, {-0.25f, -0.5f, -0.75f, 0.25f}},
                  {"tfetch2D r1.zx1_, r0.xy, tf21", {}, {-0.75f, -0.25f, 1, 0}}});
}

TEST_F(Textures, WeightsAndResolutionScale) {
  const float b = kEdgeBias;
  // Weights are fractions of the position less half a texel: 5.75 - 0.5 gives 0.25, and for y the
  // offset cancels the half, leaving 0.125.
  const std::vector<Case> unscaled = {
      {"getWeights2D r1, r0.xy, tf21, OffsetY=0.5",
       {5.75f / kWidth, 2.125f / kHeight},
       {0.25f + b, 0.125f + b, 0, 0}},
      {"getWeights3D r1, r0.xyz, tf21", {0, 0, 0.4375f}, {0.5f + b, 0.5f + b, 0.25f + b, 0}},
      {"getWeights2D r1, r0.xy, tf21, UnnormalizedTextureCoords=true",
       {5.625f, 1},
       {0.125f + b, 0.5f + b, 0, 0}},
      {"tfetch2D r1, r0.xy, tf21, OffsetX=4, OffsetY=4", {0.01f, 0.01f}, {4, 4, 0, 0}}};
  const Configuration twice_as_wide{.scale = {2, 1}};
  // The texture is not yet marked as scaled, so the wider scale must change nothing.
  Check(Describe(DataDimension::k2D), unscaled, twice_as_wide);

  std::vector<Case> scaled = unscaled;
  // Now x counts in half texels: 5.75 * 2 - 0.5 = 11 leaves no fraction, and 5.625 * 2 - 0.5 =
  // 10.75 leaves 0.75. The offset of 4 is taken from a width of 32, so 0.01 + 4 / 32 reaches 2.16
  // of the 16 texels, which is texel 2. Heights are not scaled and keep their results.
  scaled[0].expected[0] = b;
  scaled[2].expected[0] = 0.75f + b;
  scaled[3].expected[0] = 2;
  state_.system.yv_textures_resolution_scaled = 1u << kConstant;
  Check(Describe(DataDimension::k2D), scaled, twice_as_wide);
}

TEST(TextureBindings, AreSharedWhereTheyCanBe) {
  using enum TextureFilter;
  using Texture = DxbcShader::TextureBinding;
  using Sampler = DxbcShader::SamplerBinding;
  const char* text = R"(exece
      tfetch1D r1, r0.x, tf3, MagFilter=point, AnisoFilter=max8to1
      tfetch2D r1, r0.xy, tf3, MinFilter=point, AnisoFilter=max8to1
      tfetchCube r1, r0.xyz, tf5, MagFilter=point, MinFilter=linear, MipFilter=basemap, UseComputedLOD=false
      tfetch2D r1.0101, r0.xy, tf7)";
  const GuestShader bindless =
      GuestShader::Pixel(text, GuestShader::PixelKey(), {.bindless = true});
  // A 1D and a 2D fetch of tf3 share one pair of views, unsigned and signed. tf7 is absent, since
  // a result of constants needs no texture. The first numbers count textures and samplers
  // together: sampler 0, textures 1 and 2, sampler 3, textures 4 and 5.
  EXPECT_THAT(bindless.shader().host_texture_bindings(),
              testing::ElementsAre(Texture{1, 3, DataDimension::k2D, false},
                                   Texture{2, 3, DataDimension::k2D, true},
                                   Texture{4, 5, DataDimension::kCube, false},
                                   Texture{5, 5, DataDimension::kCube, true}));
  // Anisotropic filtering makes the other filters linear, so the two fetches of tf3 need one
  // sampler although they ask for different point filters.
  EXPECT_THAT(bindless.shader().host_sampler_bindings(),
              testing::ElementsAre(
                  Sampler{0, 3, kLinear, kLinear, kLinear, xenos::AnisoFilter::kMax8To1},
                  Sampler{3, 5, kPoint, kLinear, kBaseMap, xenos::AnisoFilter::kDisabled}));
  EXPECT_EQ(bindless.shader().used_texture_mask(), 0b101000u);

  const std::vector<uint8_t> binary = GuestShader::Pixel(text).translation().translated_binary();
  for (const char* name :
       {"yv_sampler3_a8", "yv_sampler5_plb_a0", "yv_texture3_2d_s", "yv_texture5_cube_u"}) {
    EXPECT_THAT(std::string(binary.begin(), binary.end()), testing::HasSubstr(name));
  }

  DxbcBindings full(false);
  // Past the limit a registration still answers, with the same number each time: textures stay at
  // 254 and samplers at 126.
  for (uint32_t i = 0; i < 300; ++i) {
    EXPECT_EQ(full.RegisterTextureBinding(i, DataDimension::k2D, false), std::min(i, 254u));
    EXPECT_EQ(full.RegisterSamplerBinding(i, kPoint, kPoint, kPoint, {}), std::min(i, 126u));
  }
}

}  // namespace
}  // namespace guest_shaders
