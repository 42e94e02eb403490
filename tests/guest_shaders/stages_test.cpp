// What stands around the guest's program: inputs, outputs and signatures.

#include <fmt/format.h>

#include <cmath>
#include <thread>

#include "set_flag.h"
#include "shader_test.h"
#include "zub/core/flags.h"
#include "zub/graphics/number_formats.h"

namespace guest_shaders {
namespace {

using testing::ElementsAre;
using xenos::CompareFunction;

// Such as "TEXCOORD1 2.f": the semantic, the register and the mask.
std::vector<std::string> Describe(
    const std::vector<platform::shader::SignatureElement>& signature) {
  std::vector<std::string> elements;
  for (const auto& element : signature) {
    // The cast shows a register of UINT32_MAX as -1, which is how an output without a register
    // appears, such as "SV_Coverage0 -1.1".
    elements.push_back(fmt::format("{}{} {}.{:x}", element.semantic, element.semantic_index,
                                   static_cast<int32_t>(element.register_index), element.mask));
  }
  return elements;
}

// Spells keys out as numbers, since stored ones would be misread if a field moved. The argument 40
// is 0x28: shifted by 22 it gives a vertex key's 0x0A000000, shifted by 38 a pixel key's
// 0xA0000000000. The host vertex shader kind starts at bit 32.
TEST(Modifications, HaveTheirBitsWhereStoredKeysDo) {
  const DxbcShaderTranslator translator({});
  EXPECT_EQ(translator.GetDefaultVertexShaderModification(40), 0x0A00FFFFu);
  EXPECT_EQ(translator.GetDefaultVertexShaderModification(40, HostVertexShaderKind{3}),
            0x30A00FFFFu);
  EXPECT_EQ(translator.GetDefaultPixelShaderModification(40), 0xA000000FFFFu);
  EXPECT_EQ(ShaderModificationBits(1ull << 47).pixel.depth_stencil_mode,
            DepthStencilMode::kFloat24Truncating);
}

// The bytes of fresh are the reference. Each thread first has its translator build an empty pixel
// shader, so that anything left over from that would show as a difference.
TEST(Translator, GivesTheSameBytesWhateverItDidBeforeAndOnAnyThread) {
  const std::vector<uint32_t> words =
      microcode::Assemble("(p0) exece\n tfetch3D r1, r0.xyz, tf4\n mul oC0, r1, c9");
  const GuestShader fresh(xenos::ShaderType::kPixel, words, GuestShader::PixelKey(),
                          {.rov_edram = true});
  DxbcShader shader(xenos::ShaderType::kPixel, 0, words.data(), words.size(), false);
  EXPECT_FALSE(DxbcShaderTranslator({}).TranslateAnalyzedShader(*shader.FindOrAddTranslation(0)));
  zub::TextBuffer text;
  shader.AnalyzeUcode(text);

  // Two keys give each thread a translation object of its own, while both share the shader. Bit 60
  // must not change the bytes.
  Shader::Translation* translations[] = {shader.FindOrAddTranslation(0),
                                         shader.FindOrAddTranslation(1ull << 60)};
  // Declared last, so it is destroyed first and joins the threads while the shader, the
  // translations and the reference they use still exist.
  std::vector<std::jthread> threads;
  for (Shader::Translation* translation : translations) {
    threads.emplace_back([&, translation] {
      DxbcShaderTranslator translator({.rov_edram = true});
      translator.BuildEmptyPixelShader();
      EXPECT_TRUE(translator.TranslateAnalyzedShader(*translation));
      EXPECT_EQ(shader.host_texture_bindings().size(), 4u);
      EXPECT_EQ(translation->translated_binary(), fresh.translation().translated_binary());
    });
  }
}

// The closing index of a line loop becomes 0, bytes are swapped, the offset is added, 24 bits are
// kept and the result is clamped. 0x0203FF01 with its halves swapped is 0xFF010203, which ends as
// 0x010213. 77 becomes 0, then 0x10, and is raised to 0x11; 0x30000 is lowered to 0x20000.
TEST(VertexShaders, GetTheGuestsIndex) {
  const struct {
    uint32_t vertex_id;
    xenos::Endian endian;
    float index;
  } kCases[] = {{0x0102, xenos::Endian::kNone, 0x0112},
                {0x0102, xenos::Endian::k8in16, 0x0211},
                {0x03020100, xenos::Endian::k8in32, 0x010213},
                {0x0203FF01, xenos::Endian::k16in32, 0x010213},
                {77, xenos::Endian::kNone, 0x11},
                {0x30000, xenos::Endian::kNone, 0x20000}};
  // The second program reads r0 relative to aL, which is 0 here, so the index has to arrive in
  // relatively addressed registers too.
  for (const char* text : {"exece\n max o0, r0, r0", "exece\n max o0, r[0+aL], r0"}) {
    const GuestShader shader = GuestShader::Vertex(text, GuestShader::VertexKey(1));
    for (const auto& [vertex_id, endian, index] : kCases) {
      DrawState state;
      state.system.yv_line_loop_closing_index = 77;
      state.system.yv_vertex_index_endian = static_cast<uint32_t>(endian);
      state.system.yv_vertex_index_offset = 0x10;
      state.system.yv_vertex_index_min_max = {0x11, 0x20000};
      EXPECT_EQ(Floats(shader.RunVertex(state, vertex_id).outputs[0]), (Float4{index, 0, 0, 0}))
          << vertex_id;
    }
  }
}

// The offset is multiplied by w, because the host divides by w later: x is 1 * 2 + 1 * 4 = 6. If
// xy came divided by w, x is multiplied by it first: 4 * 2 + 4 = 12. Without
// kSysFlagWNotReciprocal, w becomes 1/4, so x is 2 + 0.25, and the divided z is 3 * 0.25.
TEST(VertexShaders, BringThePositionIntoTheHostsClipSpace) {
  const GuestShader shader = GuestShader::Vertex("exece\n max oPos, c0, c0");
  const struct {
    uint32_t flags;
    Float4 position;
  } kCases[] = {{kSysFlagWNotReciprocal, {6, -2, 3, 4}},
                {kSysFlagWNotReciprocal | kSysFlagXyDividedByW, {12, -8, 3, 4}},
                {kSysFlagZDividedByW, {2.25f, -2, 0.75f, 0.25f}}};
  for (const auto& [flags, position] : kCases) {
    DrawState state;
    state.floats[0] = {1, 2, 3, 4};
    state.system.yv_flags = flags;
    state.system.yv_ndc_scale = {2, -1, 1};
    state.system.yv_ndc_offset = {1, 0, 0};
    EXPECT_EQ(Floats(shader.RunVertex(state).outputs[0]), position);
  }
}

TEST(VertexShaders, OutputDistancesKillsAndPointSizes) {
  const char* text =
      "exece\n max oPos, c0, c0\n max o0, c0, c0\n max o5, c1, c1\n max oPts, c1, c1";
  DrawState state;
  state.floats[0] = {1, 2, 3, 4};
  state.floats[1] = {100, 0, 1, 0};
  state.system.yv_point_vertex_diameter_max = 8;
  for (uint32_t i = 0; i < 6; ++i) state.system.yv_user_clip_planes[i] = {1.0f * i, 0, 0, 1};

  // Bits 2 and 5 of the mask are packed into TEXCOORD0 and TEXCOORD1. The program doesn't write
  // o2, so the first is zero, and its o0 goes nowhere. The cull distance shares a register with
  // the last two clip distances.
  ShaderModificationBits key = GuestShader::VertexKey(0b100100);
  key.vertex.user_clip_plane_count = 6;
  key.vertex.vertex_kill_cull = key.vertex.output_point_size = true;
  const GuestShader shader = GuestShader::Vertex(text, key);
  EXPECT_THAT(
      Describe(shader.container().outputs),
      ElementsAre("TEXCOORD0 0.f", "TEXCOORD1 1.f", "SV_Position0 2.f", "SV_ClipDistance0 3.f",
                  "SV_ClipDistance1 4.3", "SV_CullDistance0 4.4", "YVPSIZE0 5.1"));
  const Lane vertex = shader.RunVertex(state);
  // Plane i gives the distance i + 4. The kill in c1.z makes the cull distance negative, and the
  // point size 100 is cut to 8.
  const Float4 expected[] = {{}, {100, 0, 1, 0}, {1, 2, 3, 4}, {4, 5, 6, 7}, {8, 9, -1}, {8}};
  for (size_t i = 0; i < std::size(expected); ++i) {
    EXPECT_EQ(Floats(vertex.outputs[i]), expected[i]) << i;
  }
  EXPECT_EQ(Floats(GuestShader::Vertex("exece", key).RunVertex(state).outputs[5])[0], -1);

  // Without the cull distance, a killed vertex gets a NaN as its w instead. A kill value of -0.0
  // counts as zero and leaves w at 4.
  const GuestShader without_distance = GuestShader::Vertex(text);
  EXPECT_TRUE(std::isnan(Floats(without_distance.RunVertex(state).outputs[0])[3]));
  state.floats[1][2] = -0.0f;
  EXPECT_EQ(Floats(without_distance.RunVertex(state).outputs[0])[3], 4);
}

// Kinds 3 and 4 take the location in reverse, z first, and the indices in r1. Kind 5 uses only x
// and y of it, so the first of four indices moves up into r0.z. Kind 6 puts its one index in front
// of the location.
TEST(DomainShaders, GetTheLocationAndTheIndices) {
  const struct {
    uint32_t kind;
    uint32_t control_points;
    Float4 r0, r1;
  } kCases[] = {{3, 3, {0.25f, 0.625f, 0.125f}, {10, 11, 12}},
                {4, 1, {0.25f, 0.625f, 0.125f}, {10}},
                {5, 4, {0.125f, 0.625f, 10}, {11, 12, 13}},
                {6, 1, {10, 0.125f, 0.625f}, {}}};
  ShaderModificationBits key = GuestShader::VertexKey(0b11);
  for (const auto& [kind, control_points, r0, r1] : kCases) {
    key.vertex.host_vertex_shader_kind = HostVertexShaderKind{kind};
    const GuestShader shader = GuestShader::Vertex("exece\n max o0, r0, r0\n max o1, r1, r1", key);
    EXPECT_EQ(shader.program().input_control_points, control_points);
    Lane lane;
    lane.inputs.resize(control_points);
    for (uint32_t i = 0; i < control_points; ++i) lane.inputs[i][0] = Words({10.0f + i});
    lane.specials[OperandType::kDomainLocation] = Words({0.125f, 0.625f, 0.25f});
    DrawState state;
    shader.Run(state, {&lane, 1});
    EXPECT_EQ(Floats(lane.outputs[0]), r0) << kind;
    EXPECT_EQ(Floats(lane.outputs[1]), r1) << kind;
  }

  key.vertex.host_vertex_shader_kind = HostVertexShaderKind::kLineDomainPerPatch;
  const GuestShader lines = GuestShader::Vertex("exece", key);
  EXPECT_FALSE(lines.translation().is_valid());
  EXPECT_EQ(lines.translation().errors().size(), 3u);
}

class PixelShaders : public testing::Test {
 protected:
  // With c0 as its colour, in the first pixel of a quad.
  Lane Shade(const GuestShader& shader, const Float4& color, uint32_t x = 0, uint32_t y = 0) {
    state_.floats[0] = color;
    std::array<Lane, 4> quad = MakeQuad(shader, x, y);
    shader.Run(state_, quad);
    return quad[0];
  }

  static constexpr const char* kColor = "exece\n max oC0, c0, c0";
  DrawState state_;
};

TEST_F(PixelShaders, GetInterpolatorsAndGeneratedParameters) {
  const char* text = "exece\n max oC0, r1, r1\n max oC1, r2, r2\n max oC2, r3, r3";
  // Interpolators 1, 2, 6 and 7 are packed into inputs 0 to 3, so the position is input 4 and the
  // face input 5. The generated parameters replace interpolator 2 in r2. Input 2 belongs to
  // interpolator 6 and must not turn up in r3.
  ShaderModificationBits key = GuestShader::PixelKey(0b11000110);
  key.pixel.param_gen_enable = true;
  key.pixel.param_gen_register = 2;
  key.pixel.centroid_mask = 0b10;
  const GuestShader shader = GuestShader::Pixel(text, key, {.scale = {2, 1}});
  EXPECT_EQ(shader.program().interpolation[0], platform::shader::Interpolation::kLinearCentroid);

  std::array<Lane, 4> quad = MakeQuad(shader, 5, 7);
  quad[0].inputs[0][0] = quad[0].inputs[0][2] = Words({1, 2, 3, 4});
  quad[1].inputs[0][5][0] = 0;  // a back face
  state_.system.yv_flags |= kSysFlagPrimitivePolygonal | kSysFlagPrimitiveLine;
  shader.Run(state_, quad);
  EXPECT_EQ(quad[0].outputs[0], Words({1, 2, 3, 4}));
  // Column 5 divided by the scale of 2 is 2.5; the neighbour's 6 gives 3, negative for its back
  // face. The line flag makes z -0.0f, which only a comparison of words can tell from 0.
  EXPECT_EQ(quad[0].outputs[1], Words({2.5f, 7, -0.0f, 0}));
  EXPECT_EQ(quad[1].outputs[1], Words({-3, 7, -0.0f, 0}));
  EXPECT_EQ(quad[0].outputs[2], Word4{});

  // The sprite coordinates now take input 0 and move the position to 1, so the quad is made anew.
  // A point negates y, keeps z positive although the line flag is still set, and clamps 1.5 to 1.
  key.pixel.interpolator_mask = 0;
  key.pixel.param_gen_point = true;
  const GuestShader point = GuestShader::Pixel(text, key);
  EXPECT_THAT(Describe(point.container().inputs),
              ElementsAre("YVSPRITETEXCOORD0 0.3", "SV_Position0 1.f", "SV_IsFrontFace0 2.1"));
  quad = MakeQuad(point, 5, 7);
  quad[0].inputs[0][0] = Words({0.25f, 1.5f});
  point.Run(state_, quad);
  EXPECT_EQ(Floats(quad[0].outputs[1]), (Float4{5, -7, 0.25f, 1}));
}

// One component that compares true is enough to kill, and a NaN doesn't compare greater. kills_one
// looks at c0.y alone.
TEST_F(PixelShaders, AreKilledByTheirProgram) {
  const GuestShader vector = GuestShader::Pixel("exece\n kill_gt r0._, c0, c1");
  const GuestShader scalar = GuestShader::Pixel("exece\n kills_one r0._, c0.y");
  EXPECT_FALSE(Shade(vector, {0, -1, kNan, 0}).discarded);
  EXPECT_TRUE(Shade(vector, {0, 0, 0.5f, 0}).discarded);
  EXPECT_FALSE(Shade(scalar, {1, 2, 1, 1}).discarded);
  EXPECT_TRUE(Shade(scalar, {0, 1, 0, 0}).discarded);
}

TEST_F(PixelShaders, TestTheirAlpha) {
  state_.system.yv_alpha_test_reference = 0.5f;
  for (const float tolerance : {0.0f, 0.001f}) {
    zub::test::SetFlag("use_fuzzy_alpha_epsilon", tolerance ? "true" : "false");
    const GuestShader shader = GuestShader::Pixel(kColor);
    for (uint32_t function = 0; function < 8; ++function) {
      state_.system.yv_flags = function << kSysFlagAlphaTestFunctionShift;
      for (const float alpha : {0.25f, 0.4995f, 0.5f, 0.5005f, 0.75f, kNan}) {
        const bool equal = std::abs(alpha - 0.5f) <= tolerance;
        // Bit 0 of the function passes lower alphas, bit 1 equal and bit 2 greater ones. The
        // tolerance widens each of them: at 0.001, 0.5005 passes as lower, being below 0.501.
        bool passes = (function & 1 && alpha < 0.5f + tolerance) || (function & 2 && equal) ||
                      (function & 4 && alpha > 0.5f - tolerance);
        // These two can't be put together from the bits: a NaN fails all three comparisons but has
        // to pass here, and the tolerance narrows not-equal instead of widening it.
        if (CompareFunction{function} == CompareFunction::kNotEqual) passes = !equal;
        if (CompareFunction{function} == CompareFunction::kAlways) passes = true;
        EXPECT_NE(Shade(shader, {0, 0, 0, alpha}).discarded, passes) << function << " " << alpha;
      }
    }
  }
  zub::cvar::ResetFlag("use_fuzzy_alpha_epsilon");
}

TEST_F(PixelShaders, TurnAlphaIntoCoverage) {
  // With one sample, x and y modulo 2 choose the threshold: 1 at (0, 0), 3/4 at (0, 1), 1/2 at (1,
  // 0) and 1/4 at (1, 1), so 0.25 passes at (3, 5). Without native 2x MSAA, two samples are bits 0
  // and 3 of the mask, hence 0b1001 for both.
  const struct {
    std::array<uint32_t, 2> samples_log2;
    bool native_2x;
    uint32_t x, y;
    float alpha;
    uint32_t coverage;
  } kCases[] = {
      {{0, 0}, false, 0, 0, 0.99f, 0},       {{0, 0}, false, 0, 0, 1, 0b1},
      {{0, 0}, false, 0, 1, 0.75f, 0b1},     {{0, 0}, false, 1, 0, 0.49f, 0},
      {{0, 0}, false, 3, 5, 0.25f, 0b1},     {{0, 1}, false, 0, 0, 0.5f, 0b0001},
      {{0, 1}, false, 1, 1, 0.625f, 0b1001}, {{0, 1}, true, 0, 0, 0.5f, 0b10},
      {{1, 1}, false, 0, 0, 0.5f, 0b0110},   {{1, 1}, false, 0, 0, 0.1f, 0},
      {{1, 1}, false, 1, 1, 0.6f, 0b0111},
  };
  EXPECT_EQ(Shade(GuestShader::Pixel(kColor), {}).specials[OperandType::kOutputCoverage][0],
            UINT32_MAX);
  state_.system.yv_alpha_to_mask = 0x100 | 0b11'10'01'00;
  for (const auto& [samples_log2, native_2x, x, y, alpha, coverage] : kCases) {
    state_.system.yv_sample_count_log2 = samples_log2;
    const GuestShader shader =
        GuestShader::Pixel(kColor, GuestShader::PixelKey(), {.native_2x_msaa = native_2x});
    Lane pixel = Shade(shader, {0, 0, 0, alpha}, x, y);
    EXPECT_EQ(pixel.specials[OperandType::kOutputCoverage][0], coverage) << alpha;
    EXPECT_EQ(pixel.discarded, coverage == 0) << alpha;
  }
}

TEST_F(PixelShaders, ScaleTheirColoursAndEncodeGamma) {
  const GuestShader shader =
      GuestShader::Pixel("exece\n max oC1, c0, c0\n max oC3, c0, c0", GuestShader::PixelKey(),
                         {.pwl_gamma_in_shader = true});
  state_.system.yv_color_exp_bias = {1, 4, 1, 2};
  // Gives target 3 the gamma flag. Its colours are multiplied by its factor of 2, clamped to 0 to
  // 1 and encoded, so -1 becomes 0 and 1 stays 1, while alpha is only scaled, to 2. Target 1 is
  // just multiplied by 4.
  state_.system.yv_flags |= kSysFlagColor0Gamma << 3;
  for (const float value : {0.02f, 0.05f, 0.1f, 0.4f}) {
    const Lane pixel = Shade(shader, {value, -1, 1, 1});
    EXPECT_EQ(Floats(pixel.outputs[1]), (Float4{4 * value, -4, 4, 4}));
    EXPECT_THAT(Floats(pixel.outputs[3]), Near({xenos::EncodePwlGamma(2 * value), 0, 1, 2}));
  }
}

TEST_F(PixelShaders, OutputDepthAsTheHostsBufferHoldsIt) {
  using enum DepthStencilMode;
  const auto translate = [](const char* text, DepthStencilMode mode) {
    ShaderModificationBits key = GuestShader::PixelKey();
    key.pixel.depth_stencil_mode = mode;
    return GuestShader::Pixel(text, key);
  };
  const char* exports = "exece\n max oDepth.x, c0, c0";
  const auto exported = [&](DepthStencilMode mode, float depth) {
    return Floats(Shade(translate(exports, mode), {depth}).specials[OperandType::kOutputDepth])[0];
  };
  // An exported 3 is clamped to 1. With the float24 flag, which stays set from here on, the host
  // holds half the depth: 0.3 becomes 0.15.
  EXPECT_EQ(exported(kNormal, 3), 1);
  state_.system.yv_flags |= kSysFlagDepthFloat24;
  EXPECT_EQ(exported(kNormal, 0.3f), 0.15f);

  for (const DepthStencilMode mode : {kFloat24Truncating, kFloat24Rounding}) {
    const GuestShader interpolates = translate("exece", mode);
    for (const float depth : {0.0f, 1e-11f, 3e-9f, 5e-5f, 0.3f, 0.7f, 1.0f}) {
      const float stored =
          xenos::Decode20e4(xenos::Encode20e4(depth, mode == kFloat24Rounding)) / 2;
      EXPECT_EQ(exported(mode, depth), stored);
      std::array<Lane, 4> quad = MakeQuad(interpolates);
      // An interpolated depth is already halved when it reaches the shader, unlike an exported
      // one, yet both have to store the same value.
      quad[0].inputs[0][0][2] = std::bit_cast<uint32_t>(depth / 2);
      interpolates.Run(state_, quad);
      // Truncation never raises a depth, so it can promise less-or-equal; rounding may go up and
      // needs the plain output.
      const auto output =
          mode == kFloat24Rounding ? OperandType::kOutputDepth : OperandType::kOutputDepthLessEqual;
      EXPECT_EQ(Floats(quad[0].specials[output])[0], stored);
    }
  }

  // Only a shader that nothing can stop is tested early, and then it has no coverage to give.
  const GuestShader early = translate(kColor, kEarlyHint);
  EXPECT_EQ(early.program().global_flags, platform::shader::kForceEarlyDepthStencil);
  EXPECT_THAT(Describe(early.container().outputs), ElementsAre("SV_Target0 0.f"));
  const GuestShader late = translate("exece\n max oC0, c0, c0\n kills_eq r0._, c0.x", kEarlyHint);
  EXPECT_EQ(late.program().global_flags, 0u);
  EXPECT_THAT(Describe(late.container().outputs),
              ElementsAre("SV_Target0 0.f", "SV_Coverage0 -1.1"));
}

}  // namespace
}  // namespace guest_shaders
