/*
 * Compares what DxbcCodeWriter emits with token sequences written out by hand. Each row of the
 * table gets an empty vector and fresh statistics, runs one call and must match in length and
 * content. A second test sends several calls through one writer and checks how they are sorted
 * into the counters.
 */
#include "zub/graphics/dxbc/code_writer.h"

#include <gtest/gtest.h>

#include <functional>

namespace zub::graphics {
namespace {

using namespace dxbc;

constexpr DxbcRegister r0 = Temp(0);
constexpr DxbcRegister r1 = Temp(1);

TEST(DxbcCodeWriter, WritesTheTokensOfThePublicFormat) {
  using A = DxbcCodeWriter;
  // The first word holds the length in words from bit 24 on, itself included, and the opcode in
  // its low bits: 0x05000036 is a `mov` of 5 words. Bit 31 announces an extended word, where the
  // texel offset -1 stands as the four bits of 0x1E00. Modifiers on a constant are worked into its
  // value, so -|-5| is stored as 0xFFFFFFFB. A comment carries its length in a second word and is
  // padded with 0xAB after the closing zero.
  const struct {
    const char* assembly;
    std::function<void(A&)> emit;
    std::vector<uint32_t> tokens;
  } cases[] = {
      {"mov r0.y, l(7)",
       [](A& a) { a.EmitMov(r0.y(), 7); },
       {0x05000036, 0x00100022, 0, 0x4001, 7}},
      {"mov r0.xy, l(-1.0, -1.0, 0, 0)",
       [](A& a) { a.EmitMov(r0["xy"], -DxbcSrcOperand(1.0f)); },
       {0x08000036, 0x00100032, 0, 0x4E46, 0xBF800000, 0xBF800000, 0, 0}},
      {"iadd r0.x, -r1.z, l(-5)",
       [](A& a) { a.EmitIAdd(r0.x(), -r1["zw"].x(), -Abs(-5)); },
       {0x0800001E, 0x00100012, 0, 0x8010002A, 0x41, 1, 0x4001, 0xFFFFFFFB}},
      {"mov_sat r0.yw, -|r1.zzzx|",
       [](A& a) { a.EmitMov(Saturate(r0["yw"]), -Abs(r1["wzyx"])); },
       {0x06002036, 0x001000A2, 0, 0x801002A6, 0xC1, 1}},
      {"mov x0[r1.y], cb2[1][r0.w + 5]",
       [](A& a) {
         // A relative index without an offset is the bare register operand. With one, the 5 comes
         // first and the register after it.
         a.EmitMov(IndexableTemp(0, Relative(r1.y())), Constant(2, 1, Relative(r0.w(), 5)));
       },
       {0x0B000036, 0x042030F2, 0, 0x0010001A, 1, 0x30308E46, 2, 1, 5, 0x0010003A, 0}},
      {"mov oDepth, r1.w",
       [](A& a) { a.EmitMov(kOutputDepth, r1.w()); },
       {0x04000036, 0xC001, 0x0010003A, 1}},
      {"sincos r0.y, null, r1.y",
       [](A& a) { a.EmitSinCos(r0.y(), kNull, r1); },
       {0x0600004D, 0x00100022, 0, 0xD000, 0x0010001A, 1}},
      {"if_nz r1.z", [](A& a) { a.EmitIfNz(r1.z()); }, {0x0304001F, 0x0010002A, 1}},
      {"sample_l(-1,0,0) r0.x, r1.xy, t0[3], s1[2], l(0)",
       [](A& a) { a.EmitSampleL(r0.x(), r1, 2, Resource(0, 3), Sampler(1, 2), 0.0f, {.u = -1}); },
       {0x8E000048, 0x1E01, 0x00100012, 0, 0x00100046, 1, 0x00207006, 0, 3, 0x00206000, 1, 2,
        0x4001, 0}},
      {"dcl_constantbuffer cb1[3:3][48], dynamicIndexed",
       [](A& a) { a.EmitDclConstantBuffer(Range::Single(1, 3), 48, ConstantAccess::kDynamic); },
       {0x07000859, 0x00308E46, 1, 3, 3, 48, 0}},
      {"dcl_input vCoverage",
       [](A& a) { a.EmitDclInput(kInputCoverage); },
       {0x0200005F, 0x00023001}},
      {"dcl_thread_group 40, 16, 1",
       [](A& a) { a.EmitDclThreadGroup(40, 16, 1); },
       {0x0400009B, 40, 16, 1}},
      {"// exec", [](A& a) { a.EmitComment("exec"); }, {0x35, 4, 0x63657865, 0xABABAB00}},
  };
  for (const auto& [assembly, emit, tokens] : cases) {
    std::vector<uint32_t> code;
    DxbcStatistics statistics{};
    DxbcCodeWriter a(code, statistics);
    emit(a);
    EXPECT_EQ(code, tokens) << assembly;
  }
}

TEST(DxbcCodeWriter, CountsInstructionsByKind) {
  std::vector<uint32_t> code;
  DxbcStatistics statistics{};
  DxbcCodeWriter a(code, statistics);
  a.EmitDclOutput(Output(0));
  // The output's declaration fills words 0 to 2 and the opcode is word 3, so the result 4 is the
  // index of the word with the count.
  EXPECT_EQ(a.EmitDclTemps(2), 4);
  a.EmitMov(IndexableTemp(0, 1), r0);
  a.EmitMov(r0, {1, 2, 3});
  a.EmitMad(r0, r0, r1, 1.0f);
  a.EmitIBfe(r0, 1, 2, r1);
  a.EmitUBfe(r0, 1, 2, r1);
  a.EmitRet();

  // Declaring temporaries does not count here. Their number is kept in `temps`.
  EXPECT_EQ(statistics.declarations, 1);
  EXPECT_EQ(statistics.temps, 2);
  // These are two `mov`, `mad`, `ibfe`, `ubfe` and `ret`.
  EXPECT_EQ(statistics.instructions, 6);
  // The `mov` into the indexable register is counted here and not among the moves, so just one of
  // the two is left there.
  EXPECT_EQ(statistics.array_instructions, 1);
  EXPECT_EQ(statistics.moves, 1);
  EXPECT_EQ(statistics.float_instructions, 1);
  EXPECT_EQ(statistics.int_instructions, 1);
  EXPECT_EQ(statistics.uint_instructions, 1);
  EXPECT_EQ(statistics.static_flow_control, 1);
}

}  // namespace
}  // namespace zub::graphics
