/*
 * Checks the shader interpreter and the estimator that predicts what a draw covers from the
 * positions its vertex shader exports. Shaders are assembled from text, while constants, vertices
 * and draw state go into registers and guest memory first. Interpreter results come back in r0 or
 * through Export. The estimator answers with a height or a rectangle; where it cannot tell, the
 * height is the scissor's and the rectangle is empty.
 */
#include <cfloat>
#include <cmath>

#include "gpu_fixture.h"
#include "set_flag.h"
#include "zub/graphics/draw_extent_estimator.h"

namespace zub::graphics {
namespace {

using Vector = ShaderInterpreter::Vector;

class InterpreterTest : public GpuStateTest, protected ShaderInterpreter::ExportSink {
 protected:
  InterpreterTest() {
    // Shader constants c0 to c5 are float constants 8 to 13. The last value, 99, lands in c6, just
    // beyond the range, where a shader must read 0. Among the others are an infinity, a NaN and
    // the denormal 1e-40, which counts as 0.
    Set(reg::ConstantRange{.base = 8, .last_index = 5}, reg::SQ_VS_CONST);
    SetFloats(reg::SHADER_CONSTANT_000_X + 4 * 8,
              {1,  2,  3,  4,   0,     -1.5, INFINITY, NAN, 10, 10, 10, 10, 20,
               20, 20, 20, 300, 1e-40, -0.5, 2.5,      30,  30, 30, 30, 99});
    interpreter.SetExportSink(this);
  }

  // r0 at the end, with r1 and r2 as c0 and c1 at the beginning.
  Vector Run(const std::string& text) {
    const std::vector<uint32_t> words = microcode::Assemble(text);
    // r0 starts at zero, so components that a shader leaves alone compare as 0.
    interpreter.registers() = {Vector{}, regs.GetFloatConstant(8), regs.GetFloatConstant(9)};
    interpreter.SetShader(xenos::ShaderType::kVertex, words);
    ended = interpreter.Execute();
    return interpreter.registers()[0];
  }

  void Export(uint32_t export_register, const Vector& value, uint32_t mask) override {
    exports.emplace_back(export_register, value, mask);
  }

  ShaderInterpreter interpreter{regs, GuestMemoryReader(memory)};
  std::vector<std::tuple<uint32_t, Vector, uint32_t>> exports;
  bool ended = false;
};

TEST_F(InterpreterTest, ComputesAsTheGuestDoes) {
  // Zero times anything is 0, even infinity or NaN, so the mad returns r1. Of a NaN and a number,
  // max and min take the number. The maxas case shows address rounding: 2.5 makes a0 3, so c3 + c2
  // = 20 + 10 = 30, while maxasf rounds down to 2 and reads the 10 of c2. In the setp_pop case 3 -
  // 1 = 2 leaves the predicate false, then 1 - 1 = 0 makes it true. A texture fetch yields 0.
  const std::pair<const char*, Vector> kCases[] = {
      {"add r0, -r1.wzyx, c2", {6, 7, 8, 9}},
      {"mad r0, r2.x, r2, r1", {1, 2, 3, 4}},
      {"max r0, r2, r1", {1, 2, INFINITY, 4}},
      {"min r0, r2, r1", {0, -1.5, 3, 4}},
      {"sne r0, r2, r2", {0, 0, 0, 1}},
      {"cndge r0, r2, r1, c2", {1, 10, 3, 10}},
      {"frc r0, r2.y", {0.5, 0.5, 0.5, 0.5}},
      {"dp3 r0.x, r1, r1\n+ rcp r0.y, r1.w", {14, 0.25, 0, 0}},
      {"dp2add r0.x, r1, r1, c2.x", {15, 0, 0, 0}},
      {"max4 r0.x, -r1", {-1, 0, 0, 0}},
      {"dst r0, r1, c2", {1, 20, 3, 10}},
      {"cube r0, -r1.xxwy, -r1.yxzz", {2, -1, -8, 1}},
      {"add_sat r0, r2, c4.z", {0, 0, 1, 0}},
      {"add r0, c_abs[4], r_abs[2].xxyy", {300, 0, 2, 4}},
      {"add r0, c6, r1", {1, 2, 3, 4}},
      {"subs r0.x, r1.wy\nmuls_prev r0.y, r1.z\nretain_prev r0.z", {2, 6, 6, 0}},
      {"rcpc r0.x, r2.x\nrsqf r0.y, r2.x\nlogc r0.z, r2.x\nexp r0.w, r1.z",
       {FLT_MAX, 0, -FLT_MAX, 8}},
      {"subsc r0.x, c2.x, r1.z\nmulsc r0.y, c3.x, r2.y", {7, -30, 0, 0}},
      {"maxas r0.x, c4.ww\nadd r0.y, c[0+a0], c2\nmaxasf r0.z, c4.ww\nmax r0.w, r0, c[0+a0]",
       {2.5, 30, 2.5, 10}},
      {"setp_pop r0.x, r1.z\n(p0) max r0.y, r1, r1\nsetp_pop r0.z, r1.x\n(p0) max r0.w, r1, r1",
       {2, 0, 0, 4}},
      {"setp_gt_push r0.x, r2.x, -r1\n(!p0) kill_gt r0.y, r1, c4", {1, 1, 0, 0}},
      {"max r0, r1, r1\ntfetch2D r0.x1_0, r1.xy, tf0", {0, 1, 3, 0}},
  };
  for (const auto& [text, expected] : kCases) {
    EXPECT_EQ(Run(std::string("exece\n") + text), expected) << text;
  }

  Run("exece\nmax o2.x1_0, r1, r1\n+ rcp o2.__z_, r1.w\nmax oPos._y__, r1, r1");
  // The two halves of one instruction arrive as a single export: 1 from r1.x, the constants 1 and
  // 0, and 1 / 4 in z. A partial write has 0 in the components outside its mask, and the position
  // is register 62.
  EXPECT_THAT(exports, ElementsAre(std::tuple(2u, Vector{1, 1, 0.25, 0}, 0xFu),
                                   std::tuple(62u, Vector{0, 2, 0, 0}, 2u)));
}

TEST_F(InterpreterTest, FollowsLoopsBranchesAndCalls) {
  // A loop constant holds the count in its lowest byte, then the start and the signed step of aL.
  // 0xFF0502 runs twice from 5 with step -1, so the second case adds c5 and c4: 30 + 300 = 330.
  SetWords(reg::SHADER_CONSTANT_LOOP_00, {0, 0xFF0502, 3});
  regs.Set(reg::SHADER_CONSTANT_BOOL_000_031 + 1, 2);
  const std::string count = "exec\nadd r0.x, r0, r1\n";
  const std::string end = "exece\nnop\n";
  // The labels carry the constant's name, so loops over different constants can be nested. The
  // predicate goes before endloop, where it leaves the loop early.
  const auto loop = [](const char* constant, const std::string& body, const char* predicate = "") {
    return fmt::format(
        "loop {0}, {0}_end\nlabel {0}_body\n{1}{2}endloop {0}, {0}_body\nlabel {0}_end\n", constant,
        body, predicate);
  };
  const std::pair<std::string, float> kCases[] = {
      {loop("i0", count) + end, 0},
      {loop("i1", "exec\nadd r0.x, r0, c[0+aL]\n") + end, 330},
      {loop("i1", loop("i2", count)) + end, 6},
      {loop("i2", count + "setp_eq r3.x, r2.x\n", "(p0) ") + end, 1},
      {"cexece !b33\nnop\ncexec b33\nadd r0.x, r0, r1\n" + end, 1},
      {"cjmp b33, over\n" + count + "label over\n" + end, 0},
      {"call deeper\n" + end + "label deeper\n" + count + "call deeper\nret", 4},
  };
  // In the last case the function calls itself without end. Calls nest four deep and a further one
  // is passed over, so r0.x is 4 and the shader still ends normally.
  for (const auto& [text, expected] : kCases) {
    EXPECT_EQ(Run(text)[0], expected) << text;
    EXPECT_TRUE(ended) << text;
  }

  Run("label again\n" + count + "jmp again");
  // A shader that jumps in circles is given up after a while and reported as not ended.
  EXPECT_FALSE(ended);
  const uint32_t kClauseOutside[] = {0x1001, 0x2000, 0};
  interpreter.SetShader(xenos::ShaderType::kVertex, kClauseOutside);
  EXPECT_FALSE(interpreter.Execute());
}

TEST_F(InterpreterTest, FetchesVerticesOfEveryKindOfFormat) {
  // The fetches start at word 2. In 0x40FF0080 the lowest byte comes first: 128, 0, 255, 64. In
  // 0x7C00BC00 the upper half would be infinity in an IEEE half float, but here it is 65536.
  SetVertices({0, 0, std::bit_cast<float>(0x40FF0080), std::bit_cast<float>(0x7C00BC00), 1.5});
  const std::pair<const char*, Vector> kCases[] = {
      {"DataFormat=FMT_8_8_8_8", {128 / 255.0f, 0, 1, 64 / 255.0f}},
      {"DataFormat=FMT_8_8_8_8, Signed=true", {-1, 0, -1 / 127.0f, 64 / 127.0f}},
      {"DataFormat=FMT_8_8_8_8, Signed=true, SignedConversionMode=1",
       {-1, 1 / 255.0f, -1 / 255.0f, 129 / 255.0f}},
      {"DataFormat=FMT_2_10_10_10, NumFormat=integer, ExpAdjust=-1", {64, 480, 7.5, 0.5}},
      {"DataFormat=FMT_16_16_FLOAT, Offset=1", {-1, 65536, 0, 0}},
      {"DataFormat=FMT_32, Offset=2", {0x3FC00000 / 0x1p32f, 0, 0, 0}},
      {"DataFormat=FMT_32_32_FLOAT, Offset=2", {1.5, 0, 0, 0}},
      {"DataFormat=FMT_32_FLOAT, Offset=-3", {}},
  };
  // The words on both sides of the buffer are set, so a read outside its five words would show up.
  // It must give 0 instead.
  test::PutWords(memory, 0x8000 - 4, Packets{~0u});
  test::PutWords(memory, 0x8000 + 20, Packets{~0u});
  for (const auto& [options, expected] : kCases) {
    EXPECT_EQ(Run(fmt::format("exece\nvfetch_full r0, r1.x, vf95, Stride=2, {}", options)),
              expected)
        << options;
    // Here the full fetch finds the address, 2 * 1 instead of 1 * 2 words, and the mini fetch
    // reuses it with a format and offset of its own.
    EXPECT_EQ(Run(fmt::format("exece\nvfetch_full r3, r1.y, vf95, Stride=1\nvfetch_mini r0, {}",
                              options)),
              expected)
        << options;
  }
}

class EstimatorTest : public GpuStateTest {
 protected:
  EstimatorTest() {
    test::SetFlag("execute_unclipped_draw_vs_on_cpu", "true");
    Set(reg::ClipControl{.clip_disable = true});
    regs.Set(reg::VGT_MAX_VTX_INDX, 0xFFFFFF);
    SetScissor(8192, 8192);
    // Y, W, point size and kill.
    SetVertices({10, 1, 4, 0, 90, 2, 100, 0, 500, 1, 0, 1, 300, 1, 0, 0});
  }

  // The shader gets the vertex index in r0.x and exports Y over W, the point size, and the kill
  // flag. What is passed as last goes in before the exports, so it must contain the exece.
  uint32_t Estimate(uint32_t count, uint32_t initiator = 0x84, const char* last = "exece") {
    regs.Set(reg::VGT_DRAW_INITIATOR, count << 16 | initiator);
    const auto shader = Analyze(
        xenos::ShaderType::kVertex,
        fmt::format("exec\nvfetch_full r1, r0.x, vf95, Stride=4, DataFormat=FMT_32_32_32_32_FLOAT\n"
                    "{}\nmax oPos, r1.xxyy, r1.xxyy\nmax oPts.x_z_, r1.zzww, r1.zzww",
                    last));
    return estimator.EstimateDrawHeight(true, *shader);
  }

  DrawExtentEstimator estimator{regs, GuestMemoryReader(memory)};
};

TEST_F(EstimatorTest, TrustsTheViewportAndTheScissorWhereTheyBound) {
  SetScissor(8192, 400);
  EXPECT_EQ(Estimate(1), 400u);
  test::SetFlag("execute_unclipped_draw_vs_on_cpu_with_scissor", "true");
  EXPECT_EQ(Estimate(1), 10u);

  Set(reg::ClipControl{});
  regs.Set(reg::PA_CL_VTE_CNTL, 0x3F);
  // The viewport ends at its offset plus 100: 200 gives 300, 350 gives 450 and is cut to the
  // scissor's 400, and NaN gives 0.
  for (const auto& [offset, height] : {std::pair(200.0f, 300u), {350, 400}, {NAN, 0}}) {
    SetFloats(reg::PA_CL_VPORT_YSCALE, {-100, offset});
    EXPECT_EQ(Estimate(1), height);
  }
}

TEST_F(EstimatorTest, RunsTheShaderForEveryVertexThatIsDrawn) {
  EXPECT_EQ(Estimate(0), 0u);
  // The heights are 10 / 1 and 90 / 2 = 45; the third vertex would give 500 but is killed.
  EXPECT_EQ(Estimate(3), 45u);
  EXPECT_EQ(Estimate(3, 0x44), 8192u);
  EXPECT_EQ(Estimate(3, 0x84, "label again\njmp again\nexece"), 8192u);
  Set(reg::PointMinMax{.max_size = 8 * 20});
  // The second point's size of 100 is limited to 20, and half of that goes below its centre: 45 +
  // 10 = 55.
  EXPECT_EQ(Estimate(2, 0x81), 55u);

  // In guest byte order these are the 16-bit indices 2, 3, 1, 3. Index 2 alone is the killed
  // vertex, hence 0; with index 3 the height is 300.
  test::PutWords(memory, 0x4000, Packets{0x00020003, 0x00010003});
  regs.Set(reg::VGT_DMA_BASE, 0x4000);
  Set(reg::DmaSize{.index_count = 2, .endian = xenos::Endian::k8in16});
  EXPECT_EQ(Estimate(1, 4), 0u);
  EXPECT_EQ(Estimate(2, 4), 300u);
  Set(reg::SetupModeControl{.primitive_reset_enable = true});
  regs.Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, 3);
  Set(reg::SurfaceInfo{.msaa_samples = xenos::MsaaSamples::k2X});
  // The index count of 2 stops the reading after 2, which is killed, and 3, which is now the reset
  // index. The two missing indices count as 0, and that vertex's 10 becomes 11 with two samples.
  EXPECT_EQ(Estimate(4, 4), 11u);
  // The second index would lie beyond the end of physical memory, so the answer falls back to the
  // scissor.
  regs.Set(reg::VGT_DMA_BASE, 0x1FFFFFFE);
  EXPECT_EQ(Estimate(2, 4), 8192u);
}

TEST_F(EstimatorTest, AnUprightRectangleCoversItsWholePixels) {
  regs.Set(reg::PA_CL_VTE_CNTL, 0x300);
  Set(reg::SurfaceInfo{.pitch = 1280});
  SetScissor(640, 480);
  const auto shader =
      Analyze(xenos::ShaderType::kVertex,
              "exec\nvfetch_full r1, r0.x, vf95, Stride=4, DataFormat=FMT_32_32_32_32_FLOAT\n"
              "alloc position\nexece\nmax oPos, r1, r1");
  const struct {
    const char* what;
    std::vector<float> xyzw;
    PixelRect covered;
  } cases[] = {
      // Pixel centres are whole numbers here.
      {"edges between pixels", {-.5, -.5, 9, 1, 99.5, -.5, 9, 1, -.5, 49.5, 9, 1}, {0, 0, 100, 50}},
      {"in any order", {99.5, 9.5, 0, 1, 9.5, 49.5, 0, 1, 9.5, 9.5, 0, 1}, {10, 10, 90, 40}},
      {"edges on centres", {0, 0, 0, 1, 0, 50, 0, 1, 100, 50, 0, 1}, {1, 1, 99, 49}},
      {"beyond the scissor", {-9, -9, 0, 1, 4000, -9, 0, 1, -9, 900, 0, 1}, {0, 0, 640, 480}},
      {"a thin one", {0, 0, 0, 1, 600, 0, 0, 1, 0, 14, 0, 1}, {}},
      {"a turned one", {100, 0, 0, 1, 200, 100, 0, 1, 0, 100, 0, 1}, {}},
      {"in perspective", {0, 0, 0, 2, 600, 0, 0, 1, 0, 400, 0, 1}, {}},
      {"far away", {0, 0, 0, 1, 1e6, 0, 0, 1, 0, 400, 0, 1}, {}},
      {"no number", {0, 0, NAN, 1, 600, 0, 0, 1, 0, 400, 0, 1}, {}},
  };
  constexpr uint32_t kOneRectangle = 3 << 16 | 0x88;
  // Three corners are given, in any order, and the fourth follows from them. A pixel counts if its
  // centre is strictly inside: edges at 0 and 100 cover 1 to 99, edges at -0.5 and 99.5 cover 0 to
  // 99.
  for (const auto& [what, xyzw, covered] : cases) {
    SetVertices(xyzw);
    regs.Set(reg::VGT_DRAW_INITIATOR, kOneRectangle);
    EXPECT_EQ(estimator.FindCoveredRect(*shader), covered) << what;
  }

  SetVertices(cases[0].xyzw);
  regs.Set(reg::VGT_DRAW_INITIATOR, 3 << 16 | 0x84);
  EXPECT_EQ(estimator.FindCoveredRect(*shader), PixelRect{}) << "a triangle";
}

TEST_F(EstimatorTest, AStripOfFourCornersCoversWhatIsNotClippedOrCulled) {
  // Of 400 x 200 pixels, from 100, 50 on.
  regs.Set(reg::PA_CL_VTE_CNTL, 0x33F);
  // X runs over 300 - 200 to 300 + 200 and Y over 150 - 100 to 150 + 100, which is the rectangle
  // kWhole. Y points up in the vertices, hence the negative scale.
  SetFloats(reg::PA_CL_VPORT_XSCALE, {200, 300, -100, 150, 1, 0});
  Set(reg::SurfaceInfo{.pitch = 1280});
  Set(reg::VertexControl{.pixel_center_at_half = true});
  const auto shader =
      Analyze(xenos::ShaderType::kVertex,
              "exec\nvfetch_full r1, r0.x, vf95, Stride=4, DataFormat=FMT_32_32_32_32_FLOAT\n"
              "alloc position\nexece\nmax oPos, r1, r1");
  regs.Set(reg::VGT_DRAW_INITIATOR, 4 << 16 | 0x86);
  // Strip order: upper left, lower left, upper right, lower right. The same corners taken around
  // the edge make a strip that folds over itself, which is one of the cases below.
  const std::vector<float> whole = {-1, 1, 0, 1, -1, -1, 0, 1, 1, 1, 0, 1, 1, -1, 0, 1};
  constexpr PixelRect kWhole{100, 50, 400, 200};
  const reg::ClipControl clipped{.z_from_zero = true};
  const struct {
    const char* what;
    std::vector<float> xyzw;
    PixelRect covered;
    reg::ClipControl clip;
    reg::SetupModeControl mode = {};
  } cases[] = {
      {"the viewport", whole, kWhole, clipped},
      {"a part", {0, 0, 1, 1, 1, 0, 1, 1, 0, -1, 1, 1, 1, -1, 1, 1}, {300, 150, 200, 100}, clipped},
      {"more", {-2, 3, 0, 1, 3, 3, 0, 1, -2, -2, 0, 1, 3, -2, 0, 1}, kWhole, clipped},
      {"in front", {-1, 1, -.1, 1, -1, -1, 0, 1, 1, 1, 0, 1, 1, -1, 0, 1}, {}, clipped},
      {"around", {-1, 1, 0, 1, 1, 1, 0, 1, 1, -1, 0, 1, -1, -1, 0, 1}, {}, clipped},
      {"folded", {-1, 1, 0, 1, -1, -1, 0, 1, 1, 1, 0, 1, -1, 1, 0, 1}, {}, clipped},
      {"skewed", {-1, 1, 0, 1, -1, -1, 0, 1, 1, 1, 0, 1, 1, 0, 0, 1}, {}, clipped},
      {"cut by a plane", whole, {}, {.user_planes = 1, .z_from_zero = true}},
      {"one face only", whole, {}, clipped, {.cull_back = true}},
      {"edges only", whole, {}, clipped, {.polygon_mode = xenos::PolygonMode::kPerFace}},
  };
  for (const auto& [what, xyzw, covered, clip, mode] : cases) {
    SetVertices(xyzw);
    Set(clip);
    Set(mode);
    EXPECT_EQ(estimator.FindCoveredRect(*shader), covered) << what;
  }

  // Of a rectangle, the corner that is left out may be clipped, too.
  regs.Set(reg::VGT_DRAW_INITIATOR, 3 << 16 | 0x88);
  Set(clipped);
  Set(reg::SetupModeControl{});
  // The missing corner's z is the sum of its neighbours less the opposite one: .5 + .5 - .4 = .6
  // is inside, .8 + .8 - .4 = 1.2 is beyond 1 and would be clipped.
  for (const auto& [z, covered] : {std::pair(.5f, kWhole), {.8f, PixelRect{}}}) {
    SetVertices({-1, 1, .4, 1, 1, 1, z, 1, -1, -1, z, 1});
    EXPECT_EQ(estimator.FindCoveredRect(*shader), covered) << z;
  }
}

}  // namespace
}  // namespace zub::graphics
