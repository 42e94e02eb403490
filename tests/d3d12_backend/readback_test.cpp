// What comes back from the GPU: exports, tessellation seen through them, resolves and sample
// counts.

#include <algorithm>

#include "backend_test.h"
#include "eventually.h"
#include "readback/readback_cache.h"

namespace zub::test {
namespace {

using enum xenos::PrimitiveType;
using testing::ElementsAre;

// Byte address in guest memory of the exported floats. The sample counting tests further down keep
// their records here as well.
constexpr uint32_t kStream = 0x00500000;

// Vertex constant 0 makes an address of r0.x, and constant 1 describes a stream of floats, or of
// pairs of indices.
void SetStream(GuestScene& scene, uint32_t address, uint32_t count, bool is_of_indices = false) {
  using Stream = xenos::MemExportStreamConstant;
  // The base is counted in 32-bit words, so the byte address 0x00500000 goes in as 0x00140000.
  Stream stream{.base_words = address / 4, .address_mark = Stream::kAddressMark};
  stream.index_mark = stream.count_mark = Stream::kIntegerMark;
  stream.format = xenos::TextureFormat::k_32_FLOAT;
  if (is_of_indices) {
    // An element is now a pair of 16-bit indices with the bytes of each swapped for the guest, so
    // a count of 2 covers four indices.
    stream.format = xenos::TextureFormat::k_16_16;
    stream.endian = xenos::Endian128::k8in16;
    stream.is_integer = true;
  }
  stream.format_mark = Stream::kFormatMark;
  stream.element_count = count;
  // The shaders compute eA as r0.x * c0 + c1. With this c0 only the second word of the stream
  // constant moves with r0.x, by one element for each step, and the other three pass through
  // unchanged.
  scene.SetVertexConstant(0, GuestScene::Vector{0, 1, 0, 0});
  scene.SetVertexConstant(1, stream);
}

// Vertex i writes i + c2.x, and nothing is rasterized.
void BeginExporting(GuestScene& scene) {
  scene.SetShader(xenos::ShaderType::kVertex, R"(
      alloc export = 1
      exece
        mad eA, r0.x, c0, c1
        add eM0, r0.x, c2.x)");
  // A surface without a pitch leaves nothing to rasterize. A test that wants a picture after
  // exporting has to set a pitch again.
  scene.Set(reg::SurfaceInfo{});
  SetStream(scene, kStream, 3);
}

// Draws three points that export first, first + 1 and first + 2 to the current stream, runs them,
// and copies what guest memory holds at that moment. This is the CPU's view: without a readback it
// still shows the old values. The returned floats are those at kStream even if the stream has been
// moved elsewhere.
std::vector<float> Export(GuestScene& scene, float first) {
  scene.SetVertexConstant(2, first);
  scene.Draw(kPointList, 3);
  scene.Execute();
  return {scene.At<float>(kStream), scene.At<float>(kStream) + 3};
}

// Goes through the same export with readback off and on. Download looks at the GPU's copy of
// memory, Export at the guest's, so the two can differ.
TEST_P(PathTest, ExportsReachTheGpusMemoryAndOnRequestTheGuests) {
  BeginExporting(scene());
  EXPECT_THAT(Export(scene(), 10), ElementsAre(0, 0, 0));
  // The fourth float stays 0 because three vertices write three elements and no more.
  EXPECT_THAT(scene().Download<float>(kStream, 4), ElementsAre(10, 11, 12, 0));

  SetFlags({{"readback_memexport", "true"}, {"readback_memexport_fast", "false"}});
  // With the slow readback the guest sees the new values as soon as Execute has returned.
  EXPECT_THAT(Export(scene(), 20), ElementsAre(20, 21, 22));

  // The indices lie in the memory that is being written.
  scene().SetVertexConstant(2, 30.0f);
  // Only vertices 2 and 0 run and write 32 and 30 to their own elements, so the 21 of the draw
  // before must survive between them.
  scene().DrawIndexed<be_u16>(kPointList, {2, 0});
  scene().Execute();
  EXPECT_THAT(std::span(scene().At<float>(kStream), 3), ElementsAre(30, 21, 32));
}

// The CPU makes triangles of the fan.
TEST_F(BackendTest, ADrawTakesTheIndicesThatTheOneBeforeHasExported) {
  // The first draw writes the index buffer on the GPU and the second draws a fan with it.
  // Converting the fan needs the indices in guest memory, so the export has to be read back before
  // the second draw is prepared.
  Start({{"readback_memexport", "true"}, {"readback_memexport_fast", "false"}});
  scene().SetVertices({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
  // The data is r0.x * 2 + (0, 1), so point 0 writes the pair 0, 1 and point 1 the pair 2, 3.
  // Together they are the four corners of the square in order.
  scene().SetShader(xenos::ShaderType::kVertex, R"(
      alloc export = 1
      exece
        mad eA, r0.x, c0, c1
        mad eM0, r0.x, c2.x, c2.yzyz)");
  SetStream(scene(), GuestScene::kIndices, 2, true);
  scene().SetVertexConstant(2, GuestScene::Vector{2, 0, 1});
  scene().Set(reg::SurfaceInfo{});
  scene().Draw(kPointList, 2);

  // Exporting was done without a pitch, and the picture needs one.
  scene().Set(reg::SurfaceInfo{.pitch = 80});
  scene().SetShader(xenos::ShaderType::kVertex, GuestScene::kPlainVertexShader);
  // Draws with the four indices that already lie in memory instead of supplying its own. If the
  // export came too late, the fan would be built from whatever was there before.
  scene().DrawWrittenIndices(kTriangleFan, sizeof(uint16_t), 4);
  EXPECT_EQ(ResolveAndSketch(2, 1), "R.");
}

// The fence goes into the four bytes right behind the three floats, so a write by the CPU and one
// by the GPU meet on one page. Uploading that page whole for the fence would put the guest's old
// floats over the new exports.
TEST_F(BackendTest, AFenceBehindExportedVerticesLeavesThem) {
  BeginExporting(Start());
  scene().SetVertexConstant(2, 10.0f);
  scene().Draw(kPointList, 3);
  scene().Send(pm4::PM4_EVENT_WRITE_SHD, {0, kStream + 12, std::bit_cast<uint32_t>(5.0f)});
  scene().Execute();
  EXPECT_EQ(scene().At<float>(kStream)[3], 5);
  // The GPU's copy has to end up with both, the exports and the fence.
  EXPECT_THAT(scene().Download<float>(kStream, 4), ElementsAre(10, 11, 12, 5));
}

TEST_F(BackendTest, FastExportReadbackIsOneBehindWhenThatSavesWaiting) {
  BeginExporting(Start({{"d3d12_readback_memexport", "true"}}));
  // There is no earlier result to hand out yet, so the first export arrives at once.
  EXPECT_THAT(Export(scene(), 10), ElementsAre(10, 11, 12));
  // Now there is one, and the guest gets 10, 11, 12 again instead of waiting for 20, 21, 22.
  EXPECT_THAT(Export(scene(), 20), ElementsAre(10, 11, 12));
  // The GPU has not even been given the last one.
  EXPECT_THAT(Export(scene(), 30), ElementsAre(30, 31, 32));
}

// All that was exported before a fence is there with it, after waiting once.
TEST_F(BackendTest, TheTitlesOwnRendererFindsExportsInGuestMemory) {
  // No readback is asked for by flag here. Suppressing the present is what makes exports reach the
  // guest.
  BeginExporting(Start());
  scene().processor().SuppressPresent();
  EXPECT_THAT(Export(scene(), 10), ElementsAre(10, 11, 12));
  const uint64_t submission = scene().processor().submission_current();
  for (uint32_t i = 0; i < 3; ++i) {
    // Three streams of three floats lie end to end, 12 bytes apart. The last begins with 20 + 3 *
    // 2 = 26, so the nine values run from 20 to 28.
    SetStream(scene(), kStream + 12 * i, 3);
    scene().SetVertexConstant(2, 20.0f + 3 * i);
    scene().Draw(kPointList, 3);
  }
  // The fence is the tenth float, at 9 * 4 = 36 bytes. A guest that sees it may read all nine
  // before it.
  scene().Send(pm4::PM4_EVENT_WRITE_SHD, {0, kStream + 36, std::bit_cast<uint32_t>(1.0f)});
  scene().Execute();
  EXPECT_THAT(std::span(scene().At<float>(kStream), 10),
              ElementsAre(20, 21, 22, 23, 24, 25, 26, 27, 28, 1));
  // One submission more means that the three draws shared a single wait. Waiting after each draw
  // would raise the number further.
  EXPECT_EQ(scene().processor().submission_current(), submission + 1);
}

// Each point of the domain marks its place in a grid of 5 x 5, with the index of a control point or
// of the patch.
TEST_F(BackendTest, PatchesAreDividedAsTheirModeSays) {
  using enum xenos::TessellationMode;
  // A digit in the grid is the index that reached the point, a dot is a place that no point fell
  // on, and rows are separated by spaces. In the adaptive cases an edge with factor 3 shows five
  // points, hence four parts, and one with factor 1 shows three points, hence two parts.
  const struct {
    xenos::PrimitiveType type;
    xenos::TessellationMode mode;
    uint32_t count;
    const char* place;  // where the guest's shader finds the two coordinates, and an index
    const char* index;
    std::vector<be_f32> factors;
    const char* grid;
  } cases[] = {
      {kQuadList, kDiscrete, 4, "xy", "r1.z", {}, "4.4.4 ..... 4.4.4 ..... 4.4.4"},
      {kQuadList, kContinuous, 4, "xy", "r0.z", {}, "1.1.1 ..... 1.1.1 ..... 1.1.1"},
      {kQuadPatch, kDiscrete, 1, "yz", "r0.x", {}, "1.1.1 ..... 1.1.1 ..... 1.1.1"},
      {kQuadPatch, kContinuous, 1, "yz", "r0.x", {}, "1.1.1 ..... 1.1.1 ..... 1.1.1"},
      {kQuadPatch, kAdaptive, 4, "yz", "r0.x", {3, 1, 1, 1}, "11111 ..... 1.1.1 ..... 1.1.1"},
      {kTriangleList, kDiscrete, 3, "xy", "r1.z", {}, "3.3.3 .3... 3.3.. ..... 3...."},
      {kTriangleList, kContinuous, 3, "xy", "r1.y", {}, "2.2.2 .2... 2.2.. ..... 2...."},
      {kTrianglePatch, kDiscrete, 1, "xy", "r1.x", {}, "1.1.1 .1... 1.1.. ..... 1...."},
      {kTrianglePatch, kContinuous, 1, "xy", "r1.x", {}, "1.1.1 .1... 1.1.. ..... 1...."},
      {kTrianglePatch, kAdaptive, 3, "xy", "r1.x", {3, 1, 1}, "1.1.1 11... 1.1.. 1.... 1...."},
  };
  Start({{"readback_memexport", "true"}, {"readback_memexport_fast", "false"}});
  scene().Set(reg::OutputPathControl{xenos::OutputPath::kTessellation});
  // Indices start at 1, because a mark of 0 could not be told from an empty place.
  scene().Set(reg::VGT_INDX_OFFSET, 1u);
  scene().SetVertexConstant(2, GuestScene::Vector{4, 0.5f, 1, 5});
  // One float for each of the 5 x 5 places.
  SetStream(scene(), kStream, 25);

  for (const auto& test : cases) {
    // With c2 = (4, 0.5, 1, 5) each coordinate becomes floor(4 * v + 0.5), a column or row from 0
    // to 4, and the element is row * 5 + column. The point (0.5, 1) gives column 2 and row 4, so
    // element 22. The max of a value with itself just copies it.
    scene().SetShader(xenos::ShaderType::kVertex, fmt::format(R"(
        exec
          mad r2.xy, r0.{0}, c2.x, c2.y
          floor r2.xy, r2
          mad r2.x, r2.y, c2.w, r2.x
        alloc export = 1
        exec
          mad eA, r2.x, c0, c1
          max eM0, {1}, {1}
        alloc position
        exece
          max oPos.xy01, r0.{0}, r0.{0})",
                                                              test.place, test.index));
    scene().Set(reg::TessellationControl{test.mode});
    // The level is the same for a whole draw except in adaptive mode, where the factors differ by
    // edge and this is set higher than the largest of them, 3.
    scene().Set(reg::VGT_HOS_MAX_TESS_LEVEL, test.mode == kAdaptive ? 7.0f : 1.0f);
    scene().Execute();
    // Marks of the case before would otherwise remain in places that this one does not reach.
    scene().Write(kStream, std::array<float, 25>{});
    if (test.factors.empty()) {
      scene().Draw(test.type, test.count);
    } else {
      // Adaptive draws carry their edge factors as big-endian floats where other draws have their
      // indices.
      scene().DrawIndexed(test.type, test.factors);
    }
    scene().Execute();

    std::string grid;
    for (int i = 0; i < 25; ++i) {
      if (i && i % 5 == 0) grid += ' ';
      const float mark = scene().At<float>(kStream)[i];
      grid += mark ? static_cast<char>('0' + mark) : '.';
    }
    // The pointer difference is the number of the case in the table.
    EXPECT_EQ(grid, test.grid) << &test - cases;
  }
}

// Four resolves to one place, each looked at before the next. In "fast" mode the first has nothing
// older to show and gives red, and from then on each shows the one before: R, R, G, B.
TEST_F(BackendTest, ResolvesReachTheGuestAsTheModeSays) {
  const std::pair<const char*, const char*> cases[] = {
      {"none", "...."}, {"full", "RGBR"}, {"some", "RRRR"}, {"fast", "RRGB"}};
  for (const auto& [mode, seen] : cases) {
    // The scene starts with readback off, and the mode under test is set only afterwards.
    SetFlags({{"readback_resolve", "none"}});
    Start();
    SetFlags({{"readback_resolve", mode}});
    std::string history;
    for (const auto& color :
         {GuestScene::kRed, GuestScene::kGreen, GuestScene::kBlue, GuestScene::kRed}) {
      scene().SetColor(color);
      scene().Fill(0, 0, 1, 1);
      history += ResolveAndSketch(1, 1);
      // With every submission finished, the previous resolve is sure to be complete when the next
      // one asks for it. That makes the outcome of "fast" independent of the GPU's speed.
      scene().Run([&] { scene().processor().AwaitAllSubmissions(); });
    }
    EXPECT_EQ(history, seen) << mode;
  }
}

// Nothing waits between the red and the green resolve, so when the second asks for an older
// result, the red copy may not have been made. The guest has to get green then, not a buffer
// without contents.
TEST_F(BackendTest, AFastResolveNeverHandsOutWhatTheGpuHasNotWritten) {
  Start({{"readback_resolve", "fast"}}).Fill(0, 0, 1, 1);
  scene().Resolve();
  scene().SetColor(GuestScene::kGreen);
  scene().Fill(0, 0, 1, 1);
  EXPECT_EQ(ResolveAndSketch(1, 1), "G");
}

// Copies that take longer than a few small frames.
void KeepGpuBusy(GuestScene& scene) {
  constexpr uint64_t kSize = 128 << 20;
  constexpr int kCopies = 20;
  auto& processor = scene.processor();
  scene.Run([&] {
    const auto make = [&](D3D12_RESOURCE_STATES state) {
      return ui::d3d12::util::CreateGpuResource(processor.provider(),
                                                ui::d3d12::util::BufferDesc(kSize), state);
    };
    const auto from = make(D3D12_RESOURCE_STATE_COPY_SOURCE);
    const auto to = make(D3D12_RESOURCE_STATE_COPY_DEST);
    processor.BeginSubmission(true);
    for (int i = 0; i < kCopies; ++i) {
      processor.recorder().list().CopyBufferRegion(to.Get(), 0, from.Get(), 0, kSize);
    }
    // Both pointers are dropped when the lambda returns, while the GPU still needs the buffers, so
    // the processor keeps them until the submission is done.
    processor.ReleaseAfterCurrentSubmission(from.Get());
    processor.ReleaseAfterCurrentSubmission(to.Get());
  });
}

// All on one page.
TEST_F(BackendTest, ExportsStayWhenTheGuestWritesBesideThemBeforeTheyAreThere) {
  constexpr uint32_t kRing = 0x00600000;
  BeginExporting(Start());
  scene().processor().SuppressPresent();
  Export(scene(), 0);
  KeepGpuBusy(scene());

  const uint64_t submission = scene().processor().submission_current();
  scene().SetVertexConstant(2, 10.0f);
  scene().Draw(kPointList, 3);
  // The packets go through a ring buffer instead of Execute, so that the test can go on while the
  // GPU is still busy. The exchange empties the list, or the later Execute would run the same
  // packets again.
  scene().Write(kRing, scene().packets);
  scene().processor().ConfigureRingBuffer(kRing, 10);
  scene().processor().SetRingWritePointer(std::exchange(scene().packets, {}).size());
  // A new submission number shows that the draw has been handed over. Its exports come after the
  // long copies, so they are most likely still to be written when the guest writes next.
  EXPECT_TRUE(Eventually([&] { return scene().processor().submission_current() != submission; }));
  scene().Write(kStream + 12, std::array{1.0f});

  // The second stream skips the guest's float at byte 12 and fills floats 4 to 6.
  SetStream(scene(), kStream + 16, 3);
  Export(scene(), 20);
  const auto are_all = ElementsAre(10, 11, 12, 1, 20, 21, 22);
  EXPECT_THAT(std::span(scene().At<float>(kStream), 7), are_all);
  EXPECT_THAT(scene().Download<float>(kStream, 7), are_all);
}

// Unlike the test that waits after each resolve, this one keeps the GPU behind, so that the newest
// finished resolve is older than the previous one.
TEST_F(BackendTest, AFastResolveIsTheNewestThatIsThereWithoutWaiting) {
  Start();
  SetFlags({{"readback_resolve", "fast"}});
  const auto show = [&](const GuestScene::Vector& color) {
    scene().SetColor(color);
    scene().Fill(0, 0, 1, 1);
    const std::string seen = ResolveAndSketch(1, 1);
    scene().Swap();
    return seen;
  };
  const auto await = [&] { scene().Run([&] { scene().processor().AwaitAllSubmissions(); }); };
  show(GuestScene::kRed);
  await();
  KeepGpuBusy(scene());
  // Green is queued behind the copies, and red is the only one that is complete.
  EXPECT_EQ(show(GuestScene::kGreen), "R");
  // Red or green may come back, depending on how far the GPU has got, but blue cannot be finished
  // without a wait.
  EXPECT_NE(show(GuestScene::kBlue), "B");
  await();
  // All have finished by now, and the newest of them, blue, must be chosen over green.
  EXPECT_EQ(show(GuestScene::kRed), "B");
}

// An entry that has gone unused for more than 60 frames is dropped, and so is the oldest when
// there are more than 256.
TEST_F(BackendTest, ReadbackBuffersGoWhenTheyAreOldOrTooMany) {
  auto& processor = Start().processor();
  scene().Run([&] {
    graphics::d3d12::ReadbackCache cache(processor);
    const auto use = [&](uint32_t place) {
      // A new entry has submission 0. Putting 1 in its place marks it, so the result tells whether
      // the same entry was still there from an earlier use.
      return std::exchange(cache.Use(place, 4).slots[0].submission, 1) != 0;
    };
    const auto pass_frames = [&](uint32_t count) {
      while (count--) {
        processor.BeginSubmission(true);
        processor.EndSubmission(true);
        cache.PruneReadbackCache();
      }
    };
    use(0);
    pass_frames(60);
    // This use also starts the age of the entry anew, so the next 61 frames count from here.
    EXPECT_TRUE(use(0));
    pass_frames(61);
    EXPECT_FALSE(use(0));

    // The frame in between makes place 0 older than the 256 others. With 257 entries it is the one
    // that has to go.
    pass_frames(1);
    for (uint32_t place = 1; place <= 256; ++place) use(place);
    pass_frames(1);
    EXPECT_FALSE(use(0));
    for (uint32_t place = 1; place <= 256; ++place) EXPECT_TRUE(use(place));
  });
}

// The same gradient is resolved in four formats, unscaled and at 3 x 2, and the guest must receive
// identical bytes.
TEST_F(BackendTest, ScaledResolvesComeBackWithEachTexelInItsPlace) {
  if (!RenderingPath{.scale = 3}.IsOffered()) GTEST_SKIP() << "The device does not scale";
  using enum xenos::TextureFormat;
  const auto draw_gradient = [&](xenos::TextureFormat format) {
    scene().Fill(0, 0, 32, 32);
    scene().Resolve(format);
    const size_t size = format == k_8         ? 0xA00
                        : format == k_8_8     ? 0xC00
                        : format == k_8_8_8_8 ? 0x1000
                                              : 0x2000;
    return std::vector(scene().At(GuestScene::kPicture), scene().At(GuestScene::kPicture + size));
  };
  std::vector<std::vector<uint8_t>> pictures[2];
  for (const bool is_scaled : {false, true}) {
    Start({{"draw_resolution_scale_x", is_scaled ? "3" : "1"},
           {"draw_resolution_scale_y", is_scaled ? "2" : "1"},
           {"readback_resolve_half_pixel_offset", "true"}});
    EXPECT_EQ(scene().system.DescribeBackend().ends_with(" 3x2"), is_scaled);
    // After the floor all host pixels within one guest pixel have the same value. With c0 = (7, 1,
    // 2, 3) / 255 the sum gives 7x + y in red and green, 4x in blue and 6y in alpha. The largest
    // is 7 * 31 + 31 = 248, so nothing saturates and texels in a row differ.
    scene().SetShader(xenos::ShaderType::kPixel, R"(
        exec
          floor r0, r0.xyxy
          mul r0, r0, c0
        alloc colors
        exece
          add oC0, r0, r0.yxzw)");
    scene().SetColor({7 / 255.0f, 1 / 255.0f, 2 / 255.0f, 3 / 255.0f});
    for (const auto format : {k_8, k_8_8, k_8_8_8_8, k_16_16_16_16}) {
      pictures[is_scaled].push_back(draw_gradient(format));
    }
  }
  // Equal pictures could be equally wrong, so one texel of the last, scaled one is checked by
  // value: 7 * 31 + 1 = 218, and 218 * 0x101 is 218 / 255 in 16 bits.
  EXPECT_EQ(scene().PictureAt<uint64_t>(31, 1) & 0xFFFF, (7 * 31 + 1) * 0x101);
  for (size_t i = 0; i < pictures[0].size(); ++i) {
    EXPECT_TRUE(pictures[0][i] == pictures[1][i]) << i;
  }
}

// Asks for the running sample count and waits for the answer. The mark written into the record
// beforehand tells a begin (0) from an end, and the answer then replaces it.
class Counter {
 public:
  explicit Counter(GuestScene& scene) : scene_(scene) {}

  uint32_t Begin(uint32_t address = kStream) { return Ask(address, 0); }
  uint32_t End(uint32_t address = kStream + 32) { return Ask(address, ByteSwap(0xFFFFFEEDu)); }

 private:
  uint32_t Ask(uint32_t address, uint32_t mark) {
    scene_.Write(address, std::array{pm4::SampleCounts{.passed = {mark, mark}}});
    scene_.Set(reg::RB_SAMPLE_COUNT_ADDR, address);
    scene_.Send(pm4::PM4_EVENT_WRITE_ZPD, {0});
    scene_.Execute();
    const auto& counts = *scene_.At<pm4::SampleCounts>(address);
    EXPECT_EQ(counts.total, counts.passed);
    // The count is split over two fields, and only their sum is meaningful here.
    return counts.passed[0] + counts.passed[1];
  }

  GuestScene& scene_;
};

TEST_P(PathTest, QueriesCountTheGuestsSamples) {
  Counter counter(scene());
  EXPECT_EQ(counter.Begin(), 0);
  // 3 * 2 and 5 * 1 samples make 11. The 9 x 9 rectangle further down falls between an end and a
  // begin and must add nothing.
  scene().Fill(0, 0, 3, 2);
  scene().Fill(0, 0, 5, 1);
  EXPECT_EQ(counter.End(), 11);
  scene().Fill(0, 0, 9, 9);
  EXPECT_EQ(counter.Begin(), 11);
  EXPECT_EQ(counter.End(), 11);

  // In another format, the target first takes over what has been drawn.
  counter.Begin();
  scene().Set(reg::RB_COLOR_INFO,
              reg::ColorInfo{.format = xenos::ColorTargetFormat::k_2_10_10_10});
  scene().Fill(0, 0, 3, 2);
  // The count goes on from 11 with the 6 samples of the rectangle alone. What the change of format
  // draws on the host must not be counted.
  EXPECT_EQ(counter.End(), 17);
}

// On the ROV path the host has nothing to test by, and learns from the shader what has passed.
TEST_P(PathTest, QueriesCountWhatPassesEveryTest) {
  using enum xenos::CompareFunction;
  constexpr reg::DepthControl kDepth = {.depth_test_enable = true, .depth_function = kLess};
  // The tested rectangle has 8 x 4 pixels at depth 0.5, over a top row at depth 0.25 with stencil
  // 1. Less-than loses that row, 32 - 8 = 24, and stencil equality keeps only it, 8. Alpha is the
  // x coordinate and passes above 5, in three columns, 3 * 4 = 12, or 3 * 3 = 9 with depth. For
  // edges at 1.45 and 7.45, one sample per pixel leaves 3 rows of 7, which is 21.
  const struct {
    const char* what;
    reg::DepthControl depth;
    reg::ColorControl color;
    // A part of the picture is hidden, another is drawn. With one, two and four samples:
    float hidden_bottom, right;
    std::array<uint32_t, 3> counts;
  } cases[] = {
      {"nothing", {}, {}, 1, 8, {32, 64, 128}},
      {"depth", kDepth, {}, 1, 8, {24, 48, 96}},
      {"stencil", {.stencil_enable = true, .stencil_function = kEqual}, {}, 1, 8, {8, 16, 32}},
      {"alpha", {}, {.alpha_function = kGreater, .alpha_test_enable = true}, 1, 8, {12, 24, 48}},
      {"depth and alpha",
       kDepth,
       {.alpha_function = kGreater, .alpha_test_enable = true},
       1,
       8,
       {9, 18, 36}},
      // Both edges cut through pixels.
      {"samples", kDepth, {}, 1.45f, 7.45f, {21, 37, 75}},
  };
  Counter counter(scene());
  scene().SetShader(xenos::ShaderType::kPixel, "alloc colors\n exece\n max oC0, r0.x, r0.x");
  scene().Set(reg::RB_ALPHA_REF, 5.0f);
  scene().Set(reg::RB_STENCILREFMASK, reg::StencilRefMask{1, 0xFF, 0xFF});
  for (const auto& test : cases) {
    // The counts for edges that cut through pixels hold only at the guest's own resolution.
    if (GetParam().scale > 1 && test.right < 8) continue;
    for (const auto samples :
         {xenos::MsaaSamples::k1X, xenos::MsaaSamples::k2X, xenos::MsaaSamples::k4X}) {
      scene().Set(reg::SurfaceInfo{.pitch = 80, .msaa_samples = samples});
      scene().Resolve();
      scene().Set(reg::ColorControl{});
      // Everything passes in this draw, which lays down depth 0.25 and the stencil reference 1 for
      // the test to meet.
      scene().Set(reg::DepthControl{.stencil_enable = true,
                                    .depth_test_enable = true,
                                    .depth_write_enable = true,
                                    .depth_function = kAlways,
                                    .stencil_function = kAlways,
                                    .stencil_pass = xenos::StencilOp::kReplace});
      scene().Fill(0, 0, 8, test.hidden_bottom, 0.25f);
      scene().Set(test.depth);
      scene().Set(test.color);
      // Counts run on across the cases, so only the difference belongs to this one.
      const uint32_t before = counter.Begin();
      scene().Fill(0, 0, test.right, 4, 0.5f);
      EXPECT_EQ(counter.End() - before, test.counts[static_cast<size_t>(samples)])
          << test.what << ", " << static_cast<int>(samples);
    }
  }
}

// Lies 0x1000 bytes above the records, which take up 32 bytes per event, so a fence never touches
// a count.
constexpr uint32_t kFence = kStream + 0x1000;
constexpr uint32_t kEndMark = ByteSwap(0xFFFFFEEDu);

// Queues events and draws without running them, so that several queries are open or unanswered at
// once, which Counter cannot do because it waits after each event.
class UnansweredQueries : public BackendTest {
 protected:
  // Of rectangles with 6 samples.
  void SetUp() override {
    Start().SetVertices({{0, 0}, {3, 0}, {0, 2}});
    scene().Execute();
  }

  uint32_t CountAt(int event) { return scene().At<pm4::SampleCounts>(AddressOf(event))->passed[0]; }

  // Odd ones end a query.
  static uint32_t AddressOf(int event) { return kStream + 32 * event; }
  void SendEvent(int event) {
    const uint32_t mark = event % 2 ? kEndMark : 0;
    // The mark is in guest memory at once, while the event itself only runs with the packets. Each
    // event therefore needs a record of its own, or a later mark would replace an earlier one
    // before it is read.
    scene().Write(AddressOf(event), std::array{pm4::SampleCounts{.passed = {mark, mark}}});
    scene().Set(reg::RB_SAMPLE_COUNT_ADDR, AddressOf(event));
    scene().Send(pm4::PM4_EVENT_WRITE_ZPD, {0});
  }
  void Draw() { scene().Draw(kRectangleList, 3); }
};

TEST_F(UnansweredQueries, AreSettledTogetherBeforeTheGuestIsToldAnything) {
  const uint64_t submission = scene().processor().submission_current();
  for (int query = 0; query < 3; ++query) {
    SendEvent(2 * query);
    Draw();
    SendEvent(2 * query + 1);
  }
  // The guest's GPU copies the last count.
  scene().Send(pm4::PM4_COND_WRITE,
               {reg::ToWord(pm4::PollInfo{
                    .function = pm4::PollFunction::kEqual, .polls_memory = 1, .writes_memory = 1}),
                AddressOf(5), 18, UINT32_MAX, kFence, 1});
  scene().Execute();
  EXPECT_EQ(*scene().At<uint32_t>(kFence), 1);
  // Begin and end alternate, so the counts run 0, 6, 6, 12, 12, 18.
  for (int event = 0; event < 6; ++event) EXPECT_EQ(CountAt(event), (event + 1) / 2 * 6) << event;
  // All three queries were settled by one submission.
  EXPECT_EQ(scene().processor().submission_current(), submission + 1);
}

TEST_F(UnansweredQueries, LeaveTheOneThatIsActiveWhole) {
  SendEvent(0);
  Draw();
  SendEvent(1);
  SendEvent(2);
  Draw();
  // This write makes the answers due while the second query is still open, with one of its draws
  // before it and one behind.
  scene().Send(pm4::PM4_MEM_WRITE, {kFence, 1});
  Draw();
  SendEvent(3);
  scene().Execute();
  EXPECT_EQ(CountAt(2), 6);
  // 6 from the first query and 12 from the two halves of the second: neither half may be lost or
  // counted twice.
  EXPECT_EQ(CountAt(3), 18);
}

TEST_F(UnansweredQueries, CanHaveMoreDrawsThanTheHostHasQueries) {
  constexpr int kDraws = 1030;
  SendEvent(0);
  for (int i = 0; i < kDraws; ++i) Draw();
  SendEvent(1);
  scene().Send(pm4::PM4_MEM_WRITE, {kFence, 1});
  scene().Execute();
  EXPECT_EQ(CountAt(1), kDraws * 6);
}

// No fence follows the end of the query, so nothing but the ring running empty can bring the
// answer.
TEST_F(UnansweredQueries, AreAnsweredWhileTheRingIsEmpty) {
  constexpr uint32_t kRing = 0x00600000;
  SendEvent(0);
  Draw();
  SendEvent(1);
  scene().Write(kRing, scene().packets);
  scene().processor().ConfigureRingBuffer(kRing, 10);
  scene().processor().SetRingWritePointer(scene().packets.size());
  // The end mark stays in the record until the count replaces it.
  EXPECT_TRUE(Eventually([&] { return CountAt(1) != kEndMark; }));
  EXPECT_EQ(CountAt(1), 6);
}

TEST_F(BackendTest, QueriesThatTheHostCannotFollowAreMadeUp) {
  Counter counter(Start());
  // An end without a begin has nothing to count, and the guest is given 1000.
  EXPECT_EQ(counter.End(), 1000);

  // From a second begin on, the host is not asked any more.
  counter.Begin();
  // Two begins in a row break the pairing, and the single pixel drawn below is answered with 1000
  // as well.
  counter.Begin(kStream + 64);
  EXPECT_EQ(counter.Begin(), 0);
  scene().Fill(0, 0, 1, 1);
  EXPECT_EQ(counter.End(), 1000);
}

TEST_F(BackendTest, WhatTheTitlesOwnRendererDrawsCountsAsSeen) {
  Counter counter(Start({{"qx4_skip_reference_raster", "true"}}));
  scene().processor().SuppressPresent();
  counter.Begin();
  scene().Fill(0, 0, 1, 1);
  // One pixel is drawn, but the answer is the fixed 1000, so the title takes its object for
  // visible.
  EXPECT_EQ(counter.End(), 1000);
}

}  // namespace
}  // namespace zub::test
