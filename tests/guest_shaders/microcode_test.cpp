// What is found out about a shader without translating it.

#include "captured_log.h"
#include "random_programs.h"
#include "set_flag.h"
#include "shader_test.h"
#include "text_files.h"
#include "zub/core/flags.h"
#include "zub/graphics/registers.h"

namespace guest_shaders {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using xenos::ShaderType;

// The guest's bytes live only until the return, so the shader must not look at them afterwards.
// The fixed hash 0xABC turns up again in the names of dumped files.
std::unique_ptr<Shader> Analyze(const std::vector<uint32_t>& words,
                                ShaderType type = ShaderType::kVertex) {
  const std::vector<uint8_t> guest = microcode::GuestBytes(words);
  auto shader = std::make_unique<Shader>(
      type, 0xABC, reinterpret_cast<const uint32_t*>(guest.data()), words.size());
  zub::TextBuffer text;
  shader->AnalyzeUcode(text);
  return shader;
}

std::unique_ptr<Shader> Analyze(std::string_view text, ShaderType type = ShaderType::kVertex) {
  return Analyze(microcode::Assemble(text), type);
}

// The text is exactly what the disassembler prints, so assembling and analysing it has to give it
// back letter for letter. Seven pairs of control flow, 0.0 to 6.1, come first, which is why the
// first instruction has address 7.
TEST(Disassembly, EveryKindOfLine) {
  const std::string text = R"(/*    0.0 */       exec Yield=true
/*    7   */          vfetch_full r1.xyz_, r[2+aL].z, vf0, RoundIndex=true, ExpAdjust=-2, Offset=-3, DataFormat=FMT_16_16_FLOAT, Stride=5, Signed=true, NumFormat=integer, PrefetchCount=2
/*    8   */          serialize
                (!p0) vfetch_mini r[0+aL].0w1_, Offset=4, DataFormat=9
/*    9   */          tfetch3D r2.zyxw, r0.wzx, tf31, FetchValidOnly=false, UnnormalizedTextureCoords=true, MagFilter=point, MinFilter=linear, MipFilter=basemap, AnisoFilter=max4to1, VolMagFilter=linear, VolMinFilter=point, UseComputedLOD=false, UseRegisterLOD=true, UseRegisterGradients=true, LODBias=0.5, OffsetX=-1, OffsetY=7.5, OffsetZ=-8
/*   10   */     (p0) setGradientH r3.xyy
/*   11   */          getWeights1D r2._, r0.y, tf1
/*    0.1 */       loop i6, L4, Repeat=true
                label L2
/*    1.0 */       cexec !b200, Yield=true    // PredicateClean=false
/*   12   */          mad_sat r[63+aL].x__w, -r_abs[1].yxzw, c[255+a0], c[3+a0].wwww
/*   13   */     (p0) dp3 r4, r_abs[2+aL], -c_abs[7]
              +  (p0) maxas r5._y__, r6.zx
/*   14   */          mulsc r0.x___, -c9.y, -r43.w
/*   15   */          nop
/*    1.1 */ (!p0) endloop i6, L2
                label L4
/*    2.0 */       ccall b3, L4
/*    2.1 */  (p0) jmp L4
/*    3.0 */       cjmp !b0, L2
/*    3.1 */       ret
/*    4.0 */       alloc position
/*    4.1 */       alloc interpolators
/*    5.0 */       alloc export = 3
/*    5.1 */  (p0) exec
/*   16   */          max oPos.x1_0, r0, r0
              +       rcp oPos.__z_, r1.x
/*    6.0 */       cnop
/*    6.1 */       exece
/*   17   */          sin oPts.x___, r0.x
)";
  EXPECT_EQ(Analyze(text)->ucode_disassembly(), text);
}

// The other way round: words to text and back to the same words, for programs that nobody wrote by
// hand.
TEST(Disassembly, AssemblesToTheSameProgram) {
  std::mt19937 random = MakeRandom();
  for (int i = 0; i < 50; ++i) {
    const std::vector<uint32_t> words = microcode::Assemble(RandomProgramBody(random) + "exece");
    const std::string text = Analyze(words)->ucode_disassembly();
    ASSERT_EQ(microcode::Assemble(text), words) << text;
  }
}

TEST(Analysis, GathersWhatAVertexShaderUses) {
  const auto shader = Analyze(R"(
    cexec b37
      vfetch_full r1, r0.x, vf90, DataFormat=FMT_32_32_FLOAT, Stride=5
      vfetch_full r9.01__, r0.x, vf10, DataFormat=FMT_32_32_FLOAT, Stride=2
      vfetch_full r2, r0.x, vf90, DataFormat=FMT_8_8_8_8, Stride=5, Offset=2
      tfetch2D r3, r0.xy, tf7
      setTexLOD r0.x
    loop i4, end
    label body
    exec
      tfetch1D r3, r0.x, tf2
      getWeights2D r3, r0.xy, tf7
    endloop i4, body
    label end
    exece
      mad o3, r1, c70, c200
      add o5._, c1, r1
      max oPts.__zw, r1, r1
  )");
  // Five control flow instructions, from cexec to exece, fill three pairs. The labels are indices
  // among them: the exec is 2 and the exece 4.
  EXPECT_EQ(shader->cf_pair_index_bound(), 3u);
  EXPECT_THAT(shader->label_addresses(), ElementsAre(2, 4));
  // r9 is the highest register named, which makes the bound 10.
  EXPECT_EQ(shader->register_static_address_bound(), 10u);
  // o5._ writes no component and so does not count as an interpolator.
  EXPECT_EQ(shader->writes_interpolators(), 1u << 3);
  // Only the first three components of oPts mean anything, so of z and w just the z bit is left.
  EXPECT_EQ(shader->writes_point_size_edge_flag_kill_vertex(), 0b100u);

  const ConstantRegisterMap& constants = shader->constant_register_map();
  // The constants used are 1, 70 and 200, packed in rising order, so 200 has index 2 and 71 has
  // none.
  EXPECT_EQ(constants.float_count, 3u);
  EXPECT_EQ(constants.GetPackedFloatIndex(200), 2u);
  EXPECT_EQ(constants.GetPackedFloatIndex(71), std::nullopt);
  // b37 is bit 5 of the second word, as 37 = 32 + 5.
  EXPECT_EQ(constants.bool_bitmap[1], 1u << 5);
  EXPECT_EQ(constants.loop_bitmap, 1u << 4);
  // Fetch constants are numbered from the other end, 95 - n: vf90 is constant 5, and vf10 is 85 =
  // 64 + 21, bit 21 of the third word.
  EXPECT_THAT(constants.vertex_fetch_bitmap, ElementsAre(1u << 5, 0, 1u << 21));

  // A fetch of nothing but constants has no attribute.
  ASSERT_EQ(shader->vertex_bindings().size(), 1u);
  const Shader::VertexBinding& binding = shader->vertex_bindings()[0];
  EXPECT_EQ(binding.fetch_constant, 5u);
  EXPECT_EQ(binding.stride_words, 5u);
  // Both fetches from vf90 share the one binding. The second is the third instruction after three
  // pairs of control flow, hence address 5.
  ASSERT_EQ(binding.attributes.size(), 2u);
  EXPECT_EQ(binding.attributes[1].fetch_instruction_address, 5u);

  std::vector<std::pair<uint32_t, uint32_t>> textures;
  for (const auto& texture : shader->texture_bindings()) {
    textures.emplace_back(texture.binding_index, texture.fetch_constant);
  }
  // Each fetch has an entry, but the same constant keeps its binding index: tf7 is 0 both times.
  // setTexLOD needs no texture and has no entry.
  EXPECT_EQ(textures, (decltype(textures){{0, 7}, {1, 2}, {0, 7}}));
}

TEST(Analysis, GathersWhatAPixelShaderDoes) {
  zub::test::CapturedLog log;
  const auto shader = Analyze(R"(exece
      kills_gt r0._, c[1+a0].x
      max oC2, r[0+aL], r2
      max oDepth.x, r0, r0
      max oPos, r0, r0)",
                              ShaderType::kPixel);
  // A pixel shader has no position to write. That export is logged, and the rest of the shader is
  // still analysed.
  EXPECT_THAT(log.Take(), ElementsAre(HasSubstr("Unsupported write to export 62")));
  EXPECT_TRUE(shader->kills_pixels());
  EXPECT_TRUE(shader->writes_depth());
  EXPECT_EQ(shader->writes_color_targets(), 0b100u);
  // c[1+a0] may read any constant, so all 256 have to be there.
  EXPECT_EQ(shader->constant_register_map().float_count, 256u);

  uint32_t generated = 0;
  // The shader itself names r2, so three interpolators are wanted although the last register given
  // is 1.
  EXPECT_EQ(shader->ComputeInterpolatorMask({.pixel_last_register = 1}, {}, generated), 0b111u);
  EXPECT_EQ(generated, Shader::kNoParamGenInterpolator);
  // However high the last register, the mask stops at sixteen bits. Interpolator 4 holds the
  // generated parameters, so its bit is taken out of 0xFFFF.
  EXPECT_EQ(shader->ComputeInterpolatorMask({.pixel_last_register = 40, .param_gen = 1},
                                            {.param_gen_interpolator = 4}, generated),
            0xFFEFu);
  EXPECT_EQ(generated, 4u);
}

TEST(Analysis, FollowsExportsUntilTheyReachMemory) {
  const auto shader = Analyze(R"(
    alloc export = 2
    exec
      mad eA, r0.x, c0, c5
      max eM0, r0, r0
    alloc export = 2
    label again
    cexec b0
      max eM1, r0, r0
    cjmp b1, again
    cexece b2
      max eM4, r0, r0
    alloc position
    exece)");
  std::vector<int> pending;
  for (const auto& exports : shader->memexport_eM_per_cf()) {
    pending.push_back(exports.pending_before);
  }
  // One entry for each control flow instruction, with the exports that may be waiting when it is
  // reached. An alloc sends them off, which clears eM0 after the second alloc and everything after
  // alloc position. The jump back brings eM1 to the label, so it is pending even before the cexec
  // that exports it.
  EXPECT_THAT(pending, ElementsAre(0, 0, 0b1, 0b10, 0b10, 0b10, 0b10010, 0));
  // The program may end at the cexece, with eM1 and eM4 still to be written.
  EXPECT_EQ(shader->memexport_eM_pending_at_end(), 0b10010);
  EXPECT_EQ(shader->memexport_eM_written(), 0b10011);
  // c5 is the constant that the address is added to, so it is the one that describes the stream.
  EXPECT_THAT(shader->memexport_stream_constants(), ElementsAre(5));
}

TEST(Dumps, FilesOfAShaderAndOfItsTranslation) {
  // Must be set before Analyze, which is what writes the files of the shader, and is reset before
  // the translation is dumped by hand.
  zub::test::SetFlag("dump_shaders", "dumps/new");
  std::string text = "exece\n";
  // 6 and 7 come twice because the usage is derived from the format and from what came before: the
  // second 6 is Color 1, and the second 7 is TexCoord instead of Normal.
  for (const int format : {57, 6, 7, 16, 17, 7, 6}) {
    text += fmt::format("vfetch_full r1.zy__, r0.x, vf94, Stride=3, Signed=true, DataFormat={}\n",
                        format);
  }
  const auto shader = Analyze(text);
  zub::cvar::ResetFlag("dump_shaders");

  const std::string stem = "dumps/new/shader_0000000000000ABC";
  EXPECT_EQ(zub::test::ReadText(stem + ".ucode.vert"), shader->ucode_disassembly());
  EXPECT_TRUE(std::ranges::equal(test_device::Bytes(zub::test::ReadText(stem + ".ucode.bin.vert")),
                                 test_device::Bytes(shader->ucode_data())));
  // vf94 is constant 95 - 94 = 1, and the used mask 6 stands for the components y and z that the
  // swizzle reads.
  EXPECT_EQ(zub::test::ReadText(stem + ".ucode.bin.vert.qx4_vfetch"),
            R"(# QX4 Quorvyn raw vertex fetch metadata v1
shader_hash 0000000000000ABC
# vfetch address usage usage_index fetch_constant binding_index offset_words stride_words format used_mask result_register signed integer rounded mini
vfetch 1 Position 0 1 0 0 3 57 6 1 1 0 0 0
vfetch 2 Color 0 1 0 0 3 6 6 1 1 0 0 0
vfetch 3 Normal 0 1 0 0 3 7 6 1 1 0 0 0
vfetch 4 Tangent 0 1 0 0 3 16 6 1 1 0 0 0
vfetch 5 Binormal 0 1 0 0 3 17 6 1 1 0 0 0
vfetch 6 TexCoord 0 1 0 0 3 7 6 1 1 0 0 0
vfetch 7 Color 1 1 0 0 3 6 6 1 1 0 0 0
)");

  Shader::Translation& translation = *shader->FindOrAddTranslation(0x1F);
  // There is nothing to dump before the translation, so both paths are empty.
  EXPECT_EQ(translation.Dump("dumps", "host"), Shader::DumpPaths());
  ASSERT_TRUE(DxbcShaderTranslator({}).TranslateAnalyzedShader(translation));
  translation.set_host_disassembly("text");
  const auto [binary, disassembly] = translation.Dump("dumps", "host");
  EXPECT_EQ(binary.filename(), "shader_0000000000000ABC_000000000000001F.host.bin.vert");
  EXPECT_EQ(std::filesystem::file_size(binary), translation.translated_binary().size());
  EXPECT_EQ(zub::test::ReadText(disassembly), "text");

  zub::test::CapturedLog log;
  // A file cannot contain a directory, so each dump fails. The second round must add nothing to
  // the log: each kind of failure is reported once.
  for (int load = 0; load < 2; ++load) {
    EXPECT_EQ(shader->DumpUcode(binary / "below"), Shader::DumpPaths());
    EXPECT_EQ(translation.Dump(binary / "below", "host"), Shader::DumpPaths());
  }
  EXPECT_THAT(log.Take(), ElementsAre(HasSubstr("skipping shader dump"),
                                      HasSubstr("skipping shader translation dump")));
}

}  // namespace
}  // namespace guest_shaders
