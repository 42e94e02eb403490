// The expected words are worked out by hand from the layout of the instructions.
#include "microcode_assembler/microcode_assembler.h"

#include <gmock/gmock.h>

#include <string>

namespace microcode {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Words = std::vector<uint32_t>;

TEST(MicrocodeAssembler, EncodesSteps) {
  const struct {
    const char* text;
    Words words;
  } kCases[] = {
      {"nop", {0xC8000000, 0x00000000, 0xE2000000}},
      {"(!p0) mad_sat r3.xy_w, -r1.wzyx, c[7+a0], r_abs[2+aL].x",
       {0xC90B0003, 0xB477006C, 0xAB0107C2}},
      {"dp3 r1.x, c1, c[2+aL]\n+ subs r2.__z_, -r5.yz", {0x64410201, 0x41000082, 0x30010205}},
      {"mulsc r0.x___, c9.z, r23.y", {0xAC100000, 0x000000D5, 0xE2000009}},
      {"max o2.x1_0, r0, r0\n+ rcp o2.__z_, r1.w", {0x4C63C002, 0x00000000, 0xE2000001}},
      {"add oPos, r1, c_abs[2]", {0xC80F80BE, 0x00000000, 0xA0010200}},
      {"(p0) vfetch_full r1.xyz1, r2.y, vf0, Offset=-1, DataFormat=FMT_16_16, Stride=5, "
       "Signed=true",
       {0x45F01040, 0x80191A88, 0xFFFFFF05}},
      {"tfetch2D r1.w0__, r2.zx, tf3, MagFilter=point, LODBias=-0.5, OffsetY=1",
       {0x08381041, 0x1F1FCFE3, 0x004041E0}},
  };
  for (const auto& c : kCases) {
    const Words words = Assemble(std::string("exece\n") + c.text);
    EXPECT_EQ(Words(words.begin() + 3, words.end()), c.words) << c.text;
  }
}

TEST(MicrocodeAssembler, MiniFetchesNameTheBufferOfTheirFullFetch) {
  const Words words = Assemble("exece\nvfetch_full r1, r2.y, vf91, Stride=3\nvfetch_mini r1");
  EXPECT_THAT(Words(words.begin() + 6, words.end()), ElementsAre(0x42101040, 0x40000688, 3));
}

TEST(MicrocodeAssembler, PacksControlFlowInPairs) {
  const Words words = Assemble(R"(
/*    0.0 */       loop i3, L4, Repeat=true
                label L1
/*    0.1 */       cexec !b5, Yield=true    // PredicateClean=false
/*    3   */          serialize
                      setTexLOD r0.x
/*    1.0 */ /*    1.1 */  (p0) endloop i3, L1
                label L4
/*    2.0 */       alloc export = 2
/*    2.1 */       cjmp b1, L4
)");
  EXPECT_THAT(Words(words.begin(), words.begin() + 9),
              ElementsAre(0x00032004, 0x90037000, 0x30140003, 0x00000000, 0x0001F000, 0x84000023,
                          0x00000002, 0x0004C600, 0xB4040000));
}

TEST(MicrocodeAssembler, SplitsLongExecsAndEndsOnlyTheLast) {
  std::string text = "jmp done\nexece\n";
  for (int i = 0; i < 8; ++i) text += "nop\n";
  const Words words = Assemble(text + "label done\nret");
  EXPECT_THAT(Words(words.begin(), words.begin() + 6),
              ElementsAre(0x00002003, 0x6002B000, 0x12000000, 0x00002008, 0x00002200, 0xA0000000));
}

TEST(MicrocodeAssembler, RefusesWhatCannotBeEncoded) {
  const char* const kCases[][2] = {
      {"mad r0, r1, r2, r3\n+ rcp r0.x, r4.w", "cannot hold"},
      {"add r0, c_abs[0], c1", "cannot hold"},
      {"add o0.x, r0, r0\n+ rcp r0.y, r0.x", "cannot hold"},
      {"add r0.yx, r0, r0", "not swizzled"},
      {"add o0.x0__, r0, r0", "every component"},
      {"add r64, r0, r0", "from 0 to 63"},
      {"tfetch2D r0, r0.xy, tf0, OffsetX=0.25", "cannot have"},
      {"mov r0, r1", "line 2: 'mov'"},
      {"jmp nowhere", "no such label"},
      {"ret\nnop", "no exec"},
  };
  for (const auto& [text, message] : kCases) {
    EXPECT_THAT([&] { Assemble(std::string("exec\n") + text); },
                testing::ThrowsMessage<Error>(HasSubstr(message)))
        << text;
  }
}

}  // namespace
}  // namespace microcode
