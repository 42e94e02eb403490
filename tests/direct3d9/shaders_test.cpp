// Shaders' tokens, what is refused of them, and how stages and vertices are linked.
#include <random>
#include <spirv-tools/libspirv.hpp>

#include "direct3d9_test.h"
#include "model3_assembler/model3_assembler.h"
#include "shader/model3/translator.h"

namespace {

namespace translator = platform::shader::model3;
using testing::ElementsAre;
using testing::HasSubstr;

// Semicolons become line ends, so a test can write a whole shader in one string. The text is taken
// by value because it is changed in place. A `//` comment in such a string therefore ends at the
// next semicolon.
std::vector<uint32_t> Assemble(std::string text) {
  std::ranges::replace(text, ';', '\n');
  return model3::Assemble(text);
}

// The assembler and the device share their records, so these are worked out by hand.
TEST(Assembler, WritesTheDocumentedTokens) {
  // The top byte of an instruction word counts the words that follow: 0x03000042 has three. A
  // register's type is split between bits 28 to 30 and bits 11 to 12, so s0 in 0xA00F0800 is 2 + 8
  // = 10. Bits 16 to 19 are the write mask, 3 for t0.xy. In a source the byte there is the
  // swizzle: E4 is the plain .xyzw, and 00 repeats x.
  EXPECT_THAT(Assemble("ps_2_0; dcl t0.xy; dcl_2d s0; texld r0, t0, s0; mov oC0, r0.x"),
              ElementsAre(0xFFFF0200, 0x0200001F, 0x80000000, 0xB0030000, 0x0200001F, 0x90000000,
                          0xA00F0800, 0x03000042, 0x800F0000, 0xB0E40000, 0xA0E40800, 0x02000001,
                          0x800F0800, 0x80000000, 0x0000FFFF));
  // 0x15000002 is an `add` with five more words, and bit 28 marks it as predicated. The predicate
  // stands straight after the destination, with modifier 0xD for the negation and 0x55 for .yyyy.
  // Bit 13 of 0xAC012003 announces the index register, which takes the next word, 0xB0AA0000,
  // before v1 follows. A short swizzle repeats its last letter: .yx becomes .yxxx, which is 0x01.
  EXPECT_THAT(Assemble("vs_3_0; dcl_color1 o2.xz; (!p0.y) add_sat r1.w, -c3_abs[a0.z].yx, v1"),
              ElementsAre(0xFFFE0300, 0x0200001F, 0x8001000A, 0xE0050002, 0x15000002, 0x80180001,
                          0xBD551000, 0xAC012003, 0xB0AA0000, 0x90E40001, 0x0000FFFF));
  // The comparison stands in bits 16 to 18 of the instruction word, 6 for `le`. vFace is number 1
  // of register type 17, which is written as 1 in the upper bits and 0x1000 in the lower ones.
  EXPECT_THAT(Assemble("ps_3_0; def c1, 1, 0, -2, 0.5; break_le vFace, r0.w"),
              ElementsAre(0xFFFF0300, 0x05000051, 0xA00F0001, 0x3F800000, 0, 0xC0000000, 0x3F000000,
                          0x0206002D, 0x90E41001, 0x80FF0000, 0x0000FFFF));
}

TEST(Assembler, TellsTheLine) {
  for (const char* line : {"move r0, r1", "mov r0", "mov r0, r1, r2", "mov r0.yx, r1", "mov r0, q1",
                           "def c0, 1, 2", "dcl_colour v0", "(p0) ret"}) {
    EXPECT_THAT([&] { Assemble(std::string("ps_3_0; // nothing;") + line); },
                testing::ThrowsMessage<model3::Error>(testing::StartsWith("line 3: ")))
        << line;
  }
}

TEST_F(Direct3D9Test, ShadersAreRefusedWithTheReason) {
  // The third case names c221, which exists, but m4x4 reads four rows from there and the last is
  // c224. Calls may lead only to labels further down, which rules out recursion. The two vertex
  // shaders differ in the position alone: without it the program itself is refused, and with it
  // the refusal is about the stage.
  const std::pair<const char*, const char*> kCases[] = {
      {"ps_3_0; mov r32, r0", "does not exist"},
      {"ps_3_0; mov r0, c224", "does not exist"},
      {"ps_3_0; m4x4 r0, r1, c221", "does not exist"},
      {"ps_3_0; mov c0, r0", "wrong type"},
      {"ps_3_0; mov r0, oC0", "wrong type"},
      {"ps_3_0; mov r0, !r1", "modifier"},
      {"ps_3_0; mov r0, r1[aL]", "cannot be indexed"},
      {"ps_3_0; mov r0, v0", "not declared"},
      {"ps_3_0; texld r0, r0, s0", "not declared"},
      {"ps_3_0; dcl_2d s0; dcl_cube s0", "twice"},
      {"ps_3_0; lit r0, r0", "other stage"},
      {"ps_3_0; if b0", "does not end"},
      {"ps_3_0; rep i0; if b0; endrep; endif", "has not begun"},
      {"ps_3_0; if b0; else; else; endif", "has no `if`"},
      {"ps_3_0; break", "outside of loops"},
      {"ps_3_0; call l0; ret; label l0; call l0; ret", "no label behind"},
      {"vs_3_0; dcl_color o0", "no position"},
      {"vs_3_0; dcl_position o0", "other stage"},
  };
  // The reason is compared as a part of the message, so the rest of the wording may change without
  // touching this table.
  for (const auto& [text, reason] : kCases) {
    ComPtr<IDirect3DPixelShader9> shader;
    EXPECT_EQ(device->CreatePixelShader(Assemble(text).data(), shader.ReleaseAndGetAddressOf()),
              D3DERR_INVALIDCALL)
        << text;
    EXPECT_FALSE(shader);
    EXPECT_THAT(platform::LastRefusal(), HasSubstr(reason)) << text;
  }
}

// Set DAMAGED_SHADERS for a longer run.
TEST(DamagedShaders, AreRefusedOrBecomeValidModules) {
  // Between them the two programs use relative addressing, loops, subroutines, predicates, cube
  // and flat samplers and explicit gradients, so that a flipped bit can strike many kinds of
  // token.
  const std::vector<uint32_t> originals[] = {
      Assemble("vs_3_0; def c1, 1, 2, 3, 4; defi i0, 2, 0, 1, 0; dcl_position v0; dcl_normal v1;"
               "dcl_2d s1; dcl_position o0; dcl_texcoord o1.xy; dcl_psize o2.x; mova a0.x, v1;"
               "m4x3 r0.xyz, v0, c4[a0.x]; loop aL, i0; mov o1[aL], v0[aL]; break_gt r0.x, c1.x;"
               "callnz l1, b0; endloop; texldl o0, r0, s1; ret; label l1; lit r1, r0; ret"),
      Assemble("ps_3_0; dcl_texcoord v0.xy; dcl vFace; dcl vPos.xy; dcl_cube s0; dcl_2d s2;"
               "texld r0, v0, s0; setp_lt p0, r0, vFace; rep i0; if p0.x; break; else;"
               "(p0) texldd r0, r0, s2, r1, vPos; endif; endrep; texkill r0; cmp_sat oC0, r0, c0,"
               "-r1_abs; mov oDepth, r0.x"),
  };
  spvtools::SpirvTools validator(SPV_ENV_VULKAN_1_3);
  // The validator's own text becomes a test failure, since Validate returns no more than true or
  // false.
  validator.SetMessageConsumer(
      [](auto, auto, const auto&, const char* text) { ADD_FAILURE() << text; });
  // The seed is fixed and the generator's sequence is laid down by the standard, so a round that
  // fails does so again in the next run.
  std::mt19937 random(1);
  const char* wanted = std::getenv("DAMAGED_SHADERS");
  int accepted = 0;
  for (int round = 0; round < (wanted ? std::atoi(wanted) : 600); ++round) {
    std::vector<uint32_t> words = originals[round % 2];
    // A round flips no, one or two bits. The program alternates with period 2 and the flips with
    // period 3, so within six rounds both programs meet all three counts.
    for (int flips = round % 3; flips-- > 0;) words[random() % words.size()] ^= 1u << random() % 32;
    translator::Program program;
    // ReadProgram gets a pointer without a length. A flip can destroy the end token, so the words
    // must be known to hold one before they are read. An empty reason means that the program was
    // accepted.
    if (!platform::tokens::IsTerminated(words) || !ReadProgram(words.data(), program).empty()) {
      continue;
    }
    ++accepted;
    const translator::Varying color{{D3DDECLUSAGE_TEXCOORD, 0}, 3, 0xF};
    // What ReadProgram accepts must translate into a valid module, however odd the program has
    // become. The first failure ends the test and names its round.
    ASSERT_TRUE(validator.Validate(
        program.is_pixel_shader
            ? TranslatePixelShader(program, 0)
            : TranslateVertexShader(program, {platform::shader::ComponentType::kSint},
                                    {&color, 1})))
        << round;
  }
  // Of 600 rounds 200 flip nothing, so more than 200 accepted means that some damaged programs got
  // through to the translators as well. A run of 200 rounds or fewer cannot reach this count.
  EXPECT_GT(accepted, 200);
}

TEST_F(Direct3D9Test, StagesAreLinkedByUsageAndIndex) {
  // One output register carries two meanings: o5 is (1, 2, 3, 4), of which xy belongs to texcoord3
  // and zw to color1. The pixel shaders below pick other register numbers on purpose, since usage
  // and index alone must join the stages.
  SetVertexShader(
      "def c0, 1, 2, 3, 4 \n dcl_texcoord3 o5.xy \n dcl_color1 o5.zw \n dcl_fog o1 \n"
      "dcl_tangent v7 \n mov o5, c0 \n add o1, v7, c0");
  // Here one input register gathers from two outputs: zw is 3 and 4 from o5, and xy is 1 and 2
  // from o1.
  EXPECT_THAT(Evaluate("dcl_color1 v0.zw \n dcl_fog v0.xy \n mov r0, v0"), IsNear({1, 2, 3, 4}));
  // The vertex shader declares just xy of this usage, so z and w take the defaults 0 and 1.
  EXPECT_THAT(Evaluate("dcl_texcoord3 v9 \n mov r0, v9"), IsNear({1, 2, 0, 1}));
  // No output has index 2, so the whole register is the default.
  EXPECT_THAT(Evaluate("dcl_texcoord2 v5 \n mov r0, v5"), IsNear({0, 0, 0, 1}));
  // The vertices have no tangent.
  EXPECT_THAT(Evaluate("dcl_fog v2 \n mov r0, v2"), IsNear({1, 2, 3, 5}));
}

TEST_F(Direct3D9Test, VertexElementsArriveAsFloats) {
  // The values are 1, -2, 3 and 0.5. Types with fewer components must ignore the rest and fill up
  // with 0, 0 and 1.
  constexpr std::array<uint32_t, 4> kFloats{0x3F800000, 0xC0000000, 0x40400000, 0x3F000000};
  // In memory these bytes are 00, 66, 33, FF. UBYTE4 takes them in that order as 0, 102, 51, 255,
  // while D3DCOLOR takes the word as ARGB, so red is 0x33 / 255 = 0.2 and blue is 0.
  constexpr std::array<uint32_t, 4> kBytes{0xFF336600};
  // The lower half of a word comes first: 0x7FFF, 0x8001, 0 and 0xFFFF. Signed, they are 32767,
  // -32767, 0 and -1, and the last normalizes to nearly 0. Unsigned, the first two both lie next
  // to 0.5 and the last is 1.
  constexpr std::array<uint32_t, 4> kShorts{0x80017FFF, 0xFFFF0000};
  // As half floats these are 1, -2, 3 and 0.5, the same values as in kFloats.
  constexpr std::array<uint32_t, 4> kHalves{0xC0003C00, 0x38004200};
  const struct {
    D3DDECLTYPE type;
    std::array<uint32_t, 4> words;
    Vector expected;
  } kCases[] = {
      {D3DDECLTYPE_FLOAT1, kFloats, {1, 0, 0, 1}},
      {D3DDECLTYPE_FLOAT2, kFloats, {1, -2, 0, 1}},
      {D3DDECLTYPE_FLOAT3, kFloats, {1, -2, 3, 1}},
      {D3DDECLTYPE_FLOAT4, kFloats, {1, -2, 3, 0.5f}},
      {D3DDECLTYPE_D3DCOLOR, kBytes, {0.2f, 0.4f, 0, 1}},
      {D3DDECLTYPE_UBYTE4, kBytes, {0, 102, 51, 255}},
      {D3DDECLTYPE_UBYTE4N, kBytes, {0, 0.4f, 0.2f, 1}},
      {D3DDECLTYPE_SHORT2, kShorts, {32767, -32767, 0, 1}},
      {D3DDECLTYPE_SHORT4, kShorts, {32767, -32767, 0, -1}},
      {D3DDECLTYPE_SHORT2N, kShorts, {1, -1, 0, 1}},
      {D3DDECLTYPE_SHORT4N, kShorts, {1, -1, 0, 0}},
      {D3DDECLTYPE_USHORT2N, kShorts, {0.5f, 0.5f, 0, 1}},
      {D3DDECLTYPE_USHORT4N, kShorts, {0.5f, 0.5f, 0, 1}},
      {D3DDECLTYPE_FLOAT16_2, kHalves, {1, -2, 0, 1}},
      {D3DDECLTYPE_FLOAT16_4, kHalves, {1, -2, 3, 0.5f}},
  };
  ComPtr<IDirect3DVertexBuffer9> buffer;
  // The buffer must be dynamic for D3DLOCK_DISCARD to be allowed below.
  EXPECT_OK(device->CreateVertexBuffer(32, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY, 0,
                                       D3DPOOL_DEFAULT, buffer.ReleaseAndGetAddressOf(), nullptr));
  // The same for all vertices, from another stream.
  EXPECT_OK(device->SetStreamSource(3, buffer.Get(), 4, 0));
  for (const auto& [type, words, expected] : kCases) {
    void* data;
    // The stream begins at byte 4 and the element lies 8 further, hence 12. The 16 bytes end at 28
    // and stay within the buffer's 32.
    EXPECT_OK(buffer->Lock(12, sizeof words, &data, D3DLOCK_DISCARD));
    std::memcpy(data, words.data(), sizeof words);
    EXPECT_OK(buffer->Unlock());
    SetDeclaration({{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITION},
                    {3, 8, type, 0, D3DDECLUSAGE_TEXCOORD}});
    EXPECT_THAT(Evaluate("dcl_texcoord v0 \n mov r0, v0"), IsNear(expected)) << int{type};
  }
}

TEST_F(Direct3D9Test, PixelsKnowTheirPlaceAndFace) {
  // Without this one of the two windings would be culled, and its face could not be read.
  SetStates({{D3DRS_CULLMODE, D3DCULL_NONE}});
  const std::string face = "dcl vFace \n mov r0, vFace";
  EXPECT_GT(Evaluate(face)[0], 0);
  // With y running down the picture, these corners go down first and then to the upper right,
  // which is counterclockwise.
  const std::array counterclockwise{At(-2, -2), At(-2, 14), At(14, -2)};
  EXPECT_LT(Evaluate(face, [&] { Draw(D3DPT_TRIANGLELIST, 1, counterclockwise); })[0], 0);

  // The factor is 16 / 255, so a coordinate n becomes the byte 16 * n. The swizzles put x into red
  // and y into green, and multiply blue and alpha by 0.
  SetPixelShader("def c0, 0.0627451, 0, 0, 0 \n dcl vPos.xy \n mul oC0, vPos.xyxy, c0.xxyy");
  DrawQuad();
  // Row 5, column 3 must give exactly 48 and 80. Positions taken at pixel centres would give 56
  // for 3.5.
  EXPECT_EQ(Read()[5 * kSize + 3], D3DCOLOR_ARGB(0, 3 * 16, 5 * 16, 0));
}

}  // namespace
