// Pipelines that are made on other threads, stored ones, and the title's precompiled shaders.

#include <xxhash.h>
#include <zstd.h>

#include <filesystem>
#include <thread>

#include "backend_test.h"
#include "eventually.h"
#include "pipeline_cache/creation_queue.h"
#include "pipeline_cache/shader_storage.h"
#include "text_files.h"
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"

namespace zub::test {
namespace {

namespace d3d12 = graphics::d3d12;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// The names hold the title's number as eight hexadecimal digits and, for pipelines, the render
// target path. They match the 0xABCD and "rtv" used in RunTitle.
const std::filesystem::path kShaderFile = "shaders/shareable/0000ABCD.xsh";
const std::filesystem::path kPipelineFile = "shaders/shareable/0000ABCD.rtv.d3d12.xpso";

class StorageTest : public BackendTest {
 protected:
  // Three pipelines of three shaders, each drawn once. A draw that blends is left out while its
  // pipeline is new, unless the device has been very quick.
  std::string RunTitle(const char* threads = "-1") {
    Start({{"async_shader_compilation", "true"},
           {"d3d12_pipeline_creation_threads", threads},
           {"render_target_path_d3d12", "rtv"},
           {"qx4_gpu_probe_logging", "true"}});
    // Done ahead of the first draw, so that stored pipelines can be ready when the draws ask for
    // them.
    scene().system.InitializeShaderStorage(".", 0xABCD, true);
    scene().Fill(0, 0, 1, 1);
    scene().SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kOne);
    scene().Fill(1, 0, 2, 1);
    // Swaps red and green, so the third pixel is green and shows that its own shader was used.
    scene().SetShader(xenos::ShaderType::kPixel,
                      "alloc colors\n exece\n max oC0, c0.yxzw, c0.yxzw");
    scene().Fill(2, 0, 3, 1);
    const std::string picture = ResolveAndSketch(3, 1);
    // Callers read the files and start again after this returns, so the title must have ended
    // first.
    Stop();
    return picture;
  }
};

TEST_F(StorageTest, ASecondStartSkipsNoDraw) {
  const std::string first_picture = RunTitle();
  // The draws left out must be exactly the empty pixels of the picture. Between none and two can
  // be missing, as the first draw does not blend and has to appear.
  const size_t skipped = Logged("async pipeline compilation pending").size();
  EXPECT_EQ(skipped, std::ranges::count(first_picture, '.'));
  EXPECT_EQ(first_picture[0], 'R');
  EXPECT_THAT(Logged("from the storage"), IsEmpty());
  const std::string shaders = ReadText(kShaderFile), pipelines = ReadText(kPipelineFile);
  // The headers are compared byte for byte, 8 bytes for shaders and 12 for pipelines, followed by
  // 72 bytes for each pipeline. A change of layout fails here.
  EXPECT_EQ(shaders.substr(0, 8), "YVSH\x20\x20\x12\x19");
  EXPECT_EQ(pipelines.substr(0, 12), "YVPSDXRT\x20\x26\x06\x06");
  EXPECT_THAT(pipelines, SizeIs(12 + 3 * 72));

  EXPECT_EQ(RunTitle(), "RRG");
  // The log keeps the lines of both runs, so an unchanged count means that the second run left out
  // no draw.
  EXPECT_THAT(Logged("async pipeline compilation pending"), SizeIs(skipped));
  EXPECT_THAT(Logged("from the storage"), ElementsAre(HasSubstr("Translated 3 shaders"),
                                                      HasSubstr("Created 3 graphics pipelines")));
  // Loading must not store the same records again.
  EXPECT_EQ(ReadText(kShaderFile), shaders);
  EXPECT_EQ(ReadText(kPipelineFile), pipelines);
}

// Without them a frame cannot go on, and a driver may take long.
TEST_F(StorageTest, ASecondStartMakesThePipelinesOfTransfersAhead) {
  // The first start finds no file and logs no creation, the second logs one. The three pipelines
  // are a draw in each of the two colour formats and the transfer between them. The file keeps its
  // size after the second start, so nothing is added twice.
  for (int start = 0; start < 2; ++start) {
    Start({{"async_shader_compilation", "false"}, {"render_target_path_d3d12", "rtv"}});
    scene().system.InitializeShaderStorage(".", 0xABCD, true);
    EXPECT_THAT(Logged("Created 3 graphics pipelines"), SizeIs(start));
    scene().Fill(0, 0, 1, 1);
    // The target keeps its place and changes its format, so its contents have to be transferred
    // before the next draw.
    scene().Set(reg::RB_COLOR_INFO,
                reg::ColorInfo{.format = xenos::ColorTargetFormat::k_2_10_10_10});
    scene().Fill(1, 0, 2, 1);
    scene().Execute();
    Stop();
    EXPECT_THAT(ReadText(kPipelineFile), SizeIs(12 + 3 * 72));
  }
}

// Where pixel shaders write the EDRAM themselves nothing is transferred, whatever a file says.
TEST_F(StorageTest, TransfersOfTheOtherPathAreLeftOut) {
  {
    // The inner block ends the storage's life before the title opens the same folder and meets the
    // transfer's key there.
    d3d12::ShaderStorage::Contents contents;
    const auto storage = d3d12::ShaderStorage::Open(".", 0xABCD, true, 1, contents);
    storage->Add(d3d12::TransferPipelineKey{});
  }
  Start({{"render_target_path_d3d12", "rov"}});
  scene().system.InitializeShaderStorage(".", 0xABCD, true);
  scene().Fill(0, 0, 1, 1);
  EXPECT_EQ(ResolveAndSketch(1, 1), "R");
}

TEST_F(StorageTest, ADamagedFileLosesItsTailAndGrowsItAgain) {
  // Without threads the records come in one order.
  EXPECT_EQ(RunTitle("0"), "RRG");
  const std::string shaders = ReadText(kShaderFile), pipelines = ReadText(kPipelineFile);
  // Takes the bytes by value, so the good contents stay as they are for the next case. The XOR
  // always changes the byte.
  const auto changed = [](std::string bytes, size_t offset) {
    bytes[offset] ^= 0x7F;
    return bytes;
  };
  // A record that cannot be read ends the load. Without the last shader, two of the three
  // pipelines can be made. A bad second pipeline also costs the intact third one. An enormous
  // length in the first shader leaves no shader, and so no pipeline. Damaged headers load nothing
  // and log nothing.
  const struct {
    std::string shaders, pipelines;
    const char* created;
  } cases[] = {
      {shaders.substr(0, shaders.size() - 1), pipelines + "tail", "Created 2 "},
      {shaders, changed(pipelines, 12 + 72 + 50), "Created 1 "},
      {changed(shaders, 8 + 11), pipelines, "Created 0 "},  // billions of words
      {changed(shaders, 4), changed(pipelines, 7), nullptr},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    // Both files are written anew, so no case depends on what the one before it left.
    WriteText(kShaderFile, test.shaders);
    WriteText(kPipelineFile, test.pipelines);
    // The log grows over all runs, so the new line is counted from here.
    const size_t loads = Logged("Created ").size();
    EXPECT_EQ(RunTitle("0"), "RRG");
    EXPECT_THAT(Logged("Created "), SizeIs(loads + (test.created != nullptr)));
    if (test.created) {
      EXPECT_THAT(Logged("Created ").back(), HasSubstr(test.created));
    }
    // The title stores the lost shaders again, in the same order, until the file equals the good
    // one byte for byte.
    EXPECT_EQ(ReadText(kShaderFile), shaders);
    // A pipeline that could not be loaded is stored once more.
    EXPECT_TRUE(ReadText(kPipelineFile).starts_with(pipelines));
  }
}

TEST_F(StorageTest, AFolderThatCannotBeMadeLeavesItOff) {
  ExpectErrors();
  // A plain file takes the name of the folder, so the folder cannot be created. The title must
  // still draw its whole picture.
  WriteText("shaders", "a file");
  EXPECT_EQ(RunTitle("0"), "RRG");
  EXPECT_THAT(Logged("Failed to create the shareable shader storage directory"), SizeIs(1));
}

TEST_F(StorageTest, CopiesThatStartTogetherShareTheFiles) {
  for (int round = 0; round < 50; ++round) {
    // Removed in each round, so that the copies also compete to create the folder and the file and
    // not just to append to it.
    std::filesystem::remove_all("shaders");
    std::vector<std::jthread> copies;
    for (uint32_t copy = 0; copy < 8; ++copy) {
      copies.emplace_back([copy] {
        d3d12::ShaderStorage::Contents contents;
        const auto storage = d3d12::ShaderStorage::Open(".", 0xABCD, false, 1, contents);
        // Each copy adds a hash of its own, from 1 to 8, so a lost or overwritten record is
        // missing from the count.
        storage->Add(d3d12::PipelineDescription{.vertex_shader_hash = 1 + copy});
      });
    }
    // Destroying the threads joins them, so all copies have finished before the file is read.
    copies.clear();
    d3d12::ShaderStorage::Contents contents;
    d3d12::ShaderStorage::Open(".", 0xABCD, false, 1, contents);
    ASSERT_THAT(contents.pipelines, SizeIs(8));
  }
}

TEST_F(BackendTest, APipelineIsThereBeforeLong) {
  for (const char* bindless : {"false", "true"}) {
    Start({{"async_shader_compilation", "true"}, {"d3d12_bindless", bindless}});
    const GuestTexture green{.width = 1, .height = 1, .tiled = false};
    scene().Write(green.base, std::array{0x00FF00u});
    scene().SetTexture(1, green.Fetch());
    scene().SetShader(xenos::ShaderType::kPixel,
                      "exec\n tfetch2D r0, r0.xy, tf1\n alloc colors\n exece\n max oC0, r0, r0");
    // A draw that blends may be left out while its pipeline is new. Adding green again and again
    // stays at full green, so the number of draws that got through does not matter.
    scene().SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kOne);
    // Some of these meet the moment at which it is ready.
    scene().SetVertices({{0, 0}, {1, 0}, {0, 1}});
    for (int i = 0; i < 50; ++i) {
      scene().Draw(xenos::PrimitiveType::kRectangleList, 3);
      scene().Execute();
    }
    // Each attempt draws again, because a draw that was left out is not made up for later.
    EXPECT_TRUE(Eventually([&] {
      scene().Draw(xenos::PrimitiveType::kRectangleList, 3);
      return ResolveAndSketch(1, 1) == "G";
    }));
  }
}

// Each case is the setting, the processors and the threads expected. With -1, 8 processors give 6
// threads and a single one still gives 1. Zero means no threads, and asking for 5 on 4 processors
// gives 4.
TEST(CreationThreads, AreThreeQuartersOfTheProcessorsOrAsManyAsAskedFor) {
  const int cases[][3] = {{-1, 1, 1}, {-1, 8, 6}, {0, 8, 0}, {5, 4, 4}, {2, 16, 2}};
  for (const auto& [setting, processors, threads] : cases) {
    EXPECT_EQ(d3d12::CreationThreadCount(setting, processors), threads);
  }
}

// Hashes the microcode as the guest's bytes, not as the host's words, since the order of bytes
// changes the hash.
uint64_t HashOf(std::string_view shader) {
  const std::vector<uint8_t> bytes = microcode::GuestBytes(microcode::Assemble(shader));
  return XXH3_64bits(bytes.data(), bytes.size());
}

// The sample's pictures show the shaders that are found at work.
TEST_F(BackendTest, PrecompiledShadersThatCannotServeAreLeftForTranslatedOnes) {
  ExpectErrors();
  constexpr uint32_t kDxil = 0x4C495844;
  // Two containers, of which the second has DXIL.
  const uint32_t containers[20] = {0, 0, 0, 0, 0, 0, 0, 1, 36, 0,
                                   0, 0, 0, 0, 0, 0, 0, 1, 36, kDxil};
  std::vector<uint8_t> frame(ZSTD_compressBound(sizeof containers));
  frame.resize(ZSTD_compress(frame.data(), frame.size(), containers, sizeof containers, 1));
  // Entry 2 is empty. In entry 4 the end of the range wraps around, as UINT64_MAX + 2 is 1, so a
  // check of the sum alone would let it pass.
  std::vector<d3d12::NativeDxilIndexEntry> index = {
      {.microcode_hash = 2, .offset = 0, .size = 0},
      {.microcode_hash = 4, .offset = UINT64_MAX, .size = 2},
      {.microcode_hash = HashOf(GuestScene::kPlainVertexShader),
       .offset = 0,
       .size = 40,
       .spec_constant_mask = 4},
      {.microcode_hash = HashOf(GuestScene::kPlainPixelShader), .offset = 40, .size = 40},
  };
  // The hashes of the two assembled shaders are not known beforehand, so the order by hash has to
  // be made here.
  std::ranges::sort(index, {}, &d3d12::NativeDxilIndexEntry::microcode_hash);
  const d3d12::PrecompiledShaderCacheRegistrar registrar({frame, sizeof containers, index});

  // 1, 3 and UINT64_MAX are not in the index and fall before, between and behind its entries. 2
  // and 4 are found but have no usable range.
  for (const uint64_t hash : {uint64_t{1}, uint64_t{2}, uint64_t{3}, uint64_t{4}, UINT64_MAX}) {
    EXPECT_FALSE(d3d12::GetQx4NativeDxilBlob(hash));
  }
  EXPECT_THAT(Logged("invalid DXIL range for shader 0000000000000004"), SizeIs(1));

  // The lookups above need no device path, so they are tested even where the rest is skipped.
  if (!RenderingPath{.bindless = true}.IsOffered())
    GTEST_SKIP() << "Precompiled shaders are bindless";
  Start({{"qx4_native_shader_cache", "true"}, {"qx4_native_shader_cache_log", "true"}});
  scene().Fill(0, 0, 1, 1);
  scene().SetVertices({{1, 0}, {3, 0}, {1, 2}});
  scene().Draw(xenos::PrimitiveType::kTriangleList, 3);
  // The same triangle once more. The exact list of three lines at the end leaves no room for
  // telling a reason a second time.
  scene().Draw(xenos::PrimitiveType::kTriangleList, 3);
  scene().Set(reg::ModeControl{xenos::EdramMode::kDepthOnly});
  scene().Draw(xenos::PrimitiveType::kTriangleList, 3);

  // Red in both pixels shows that the rectangle and the triangle were drawn with translated
  // shaders.
  EXPECT_EQ(ResolveAndSketch(2, 1), "RR");
  EXPECT_THAT(Logged("cannot run DXIL"), SizeIs(1));
  EXPECT_THAT(
      Logged("[QX4 native shader] fallback"),
      ElementsAre(HasSubstr("unsupported primitive shader path"), HasSubstr("DXIL cache miss"),
                  HasSubstr("unsupported spec-constant mask")));
}

TEST_F(BackendTest, ShadersAreDumpedAlsoWithoutTheHostsDisassemblers) {
  ExpectErrors();
  // Disassembly is asked for in both ways. The missing converter must cost one logged error and
  // neither the picture nor the dumped containers.
  Start({{"dump_shaders", "dumps"},
         {"render_target_path_d3d12", "rtv"},
         {"d3d12_dxbc_disasm", "true"},
         {"d3d12_dxbc_disasm_dxilconv", "true"}})
      .Fill(0, 0, 1, 1);
  EXPECT_EQ(ResolveAndSketch(1, 1), "R");
  EXPECT_THAT(Logged("Failed to create DxbcConverter"), SizeIs(1));
  std::vector<std::string> containers;
  for (const auto& file : std::filesystem::directory_iterator("dumps")) {
    // Picks the binary containers by their first four bytes, as the folder can hold other dumps
    // too.
    if (ReadText(file.path()).starts_with("DXBC")) containers.push_back(file.path());
  }
  // A folder is listed in no fixed order. The pixel shader's name also holds the render target
  // path, the vertex shader's does not.
  EXPECT_THAT(containers, testing::UnorderedElementsAre(testing::EndsWith(".d3d12.bin.vert"),
                                                        testing::EndsWith(".d3d12_rtv.bin.frag")));
}

}  // namespace
}  // namespace zub::test
