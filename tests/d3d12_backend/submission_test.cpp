// Submissions, what they hold on to, and what is told when they go wrong.

#include <set>
#include <thread>

#include "backend_test.h"
#include "diagnostics/hitch_log.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::test {
namespace {

namespace d3d12 = graphics::d3d12;
using testing::HasSubstr;
using testing::IsEmpty;

// Release returns the count that remains, so taking a reference and giving it back reads the count
// without changing it. The caller's own reference is included.
ULONG ReferencesOf(IUnknown* object) {
  object->AddRef();
  return object->Release();
}

TEST_F(BackendTest, NoMoreThanThreeFramesAreInFlight) {
  auto& processor = Start().processor();
  scene().Run([&] {
    for (int frame = 0; frame < 10; ++frame) {
      ASSERT_TRUE(processor.BeginSubmission(true));
      // Beginning a frame has to wait until the one three before it is complete. In frame 5, for
      // example, frame 2 must be done.
      EXPECT_GE(processor.frame_completed() + 3, processor.frame_current());
      EXPECT_LT(processor.frame_completed(), processor.frame_current());
      ASSERT_TRUE(processor.EndSubmission(true));
    }
    // Neither has anything to end.
    const uint64_t submission = processor.submission_current();
    // Ending when nothing is open succeeds and must not move either number on.
    EXPECT_TRUE(processor.EndSubmission(true) && processor.EndSubmission(false));
    EXPECT_EQ(processor.submission_current(), submission);
    // Frames count from 1, so ten ended frames leave the eleventh as the current one.
    EXPECT_EQ(processor.frame_current(), 11);

    EXPECT_TRUE(processor.AwaitAllSubmissions() && processor.BeginSubmission(true));
    EXPECT_EQ(processor.frame_completed(), 10);
  });
}

TEST_F(BackendTest, TheScratchBufferIsLentOnceAndOutlivesItsCommands) {
  auto& processor = Start().processor();
  scene().Run([&] {
    constexpr auto kState = D3D12_RESOURCE_STATE_COPY_DEST;
    // There is no open submission yet that the buffer could belong to, so none is lent.
    EXPECT_FALSE(processor.RequestScratchGPUBuffer(1, kState));
    processor.BeginSubmission(false);
    // The ComPtr holds a reference of its own, so that the buffer can still be examined after the
    // processor has let go of it.
    const platform::ComPtr first = processor.RequestScratchGPUBuffer(1, kState);
    // Refused while the first loan has not been returned.
    EXPECT_FALSE(processor.RequestScratchGPUBuffer(1, kState));
    processor.ReturnScratchGPUBuffer(first.Get(), kState);

    // 20,000,000 bytes do not fit into 16 MiB, so a larger buffer replaces the first. The sizes
    // are rounded up: 1 byte becomes 16 MiB and this becomes 32 MiB.
    ID3D12Resource* second = processor.RequestScratchGPUBuffer(20'000'000, kState);
    EXPECT_EQ(first->GetDesc().Width, 16 << 20);
    EXPECT_EQ(second->GetDesc().Width, 32 << 20);
    // One reference is the test's and one the processor's, which keeps the replaced buffer until
    // the commands that may use it have finished.
    EXPECT_EQ(ReferencesOf(first.Get()), 2);
    processor.AwaitAllSubmissions();
    EXPECT_EQ(ReferencesOf(first.Get()), 1);
  });
}

TEST_F(BackendTest, BindlessIndicesRunOutAndComeBack) {
  if (!RenderingPath{.bindless = true}.IsOffered()) GTEST_SKIP() << "There are no such resources";
  auto& processor = Start().processor();
  scene().Run([&] {
    uint32_t last = 0;
    for (uint32_t index;
         (index = processor.AllocateViewBindlessIndex()) != d3d12::kNoBindlessIndex;) {
      last = index;
    }
    // Indices are handed out in ascending order up to 2^18 - 1.
    EXPECT_EQ(last, 262'143);

    std::array<d3d12::DescriptorHandles, 2> handles;
    processor.FreeViewBindlessIndex(last);
    processor.BeginSubmission(false);
    // Two are asked for and one is free. The failed request must not use it up, or the next line
    // would fail too.
    EXPECT_FALSE(processor.AllocateTransientViewDescriptors(handles));
    EXPECT_TRUE(processor.AllocateTransientViewDescriptors(std::span(handles).first(1)));
    EXPECT_EQ(processor.AllocateViewBindlessIndex(), d3d12::kNoBindlessIndex);
    // A transient index returns only when its submission is complete, and then the same one can be
    // allocated again.
    processor.AwaitAllSubmissions();
    EXPECT_EQ(processor.AllocateViewBindlessIndex(), last);
  });
}

// Spreads 14 bits over the sampler fields: 3 and 3 for clamping, 1 each for three filters, 2 for
// the border and 3 for the lowest level. State 2113 = 2048 + 64 + 1, for example, sets clamp_x,
// mag_filter and mip_min_level to 1 and the rest to 0.
xenos::TextureFetchConstant WithSamplerState(uint32_t state) {
  auto fetch = GuestTexture{.width = 128, .levels = 8, .base = 0x03000000}.Fetch();
  fetch.clamp_x = xenos::ClampMode{state & 7};
  fetch.clamp_y = xenos::ClampMode{state >> 3 & 7};
  fetch.mag_filter = xenos::TextureFilter{state >> 6 & 1};
  fetch.min_filter = xenos::TextureFilter{state >> 7 & 1};
  fetch.mip_filter = xenos::TextureFilter{state >> 8 & 1};
  fetch.border_color = xenos::BorderColor{state >> 9 & 3};
  fetch.mip_min_level = state >> 11;
  return fetch;
}

// Between two draws come more states than a heap or a page holds.
TEST_F(BackendTest, SamplersOutgrowTheirHeap) {
  for (const char* bindless : {"false", "true"}) {
    Start({{"d3d12_bindless", bindless}});
    const GuestTexture texture{.width = 2, .height = 1, .tiled = false};
    scene().Write(texture.base, std::array{0x0000FFu, 0x00FF00u});
    scene().SetShader(xenos::ShaderType::kPixel, R"(
        exec
          max r0, c0, c0
          tfetch2D r0, r0.xy, tf0
        alloc colors
        exece
          max oC0, r0, r0)");
    // The coordinate 1.25 tells the samplers apart. Repeating takes it to 0.25, the red texel, and
    // clamping to the edge takes it to the green one.
    scene().SetColor({1.25f, 0.5f});
    scene().SetTexture(0, texture.Fetch());
    scene().Fill(0, 0, 1, 1);

    // These fail when their descriptors have been written, which spares the device the samplers.
    ExpectErrors();
    scene().Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 95, 0u);
    std::set<uint32_t> keys;
    scene().Run([&] {
      using enum xenos::TextureFilter;
      // Reads fetch constant 1 and overrides nothing, so the key depends on the fetch constant
      // alone.
      constexpr graphics::DxbcShader::SamplerBinding kBinding = {
          0,
          1,
          kUseFetchConstant,
          kUseFetchConstant,
          kUseFetchConstant,
          xenos::AnisoFilter::kUseFetchConstant};
      for (uint32_t state = 0; state < 1 << 14; ++state) {
        const xenos::TextureFetchConstant fetch = WithSamplerState(state);
        // A texture fetch constant has six words, so this is number 1. It is written straight into
        // the registers just to compute the key, and the draws go on using number 0.
        std::memcpy(
            scene().processor().register_file().data() + reg::SHADER_CONSTANT_FETCH_00_0 + 6,
            &fetch, sizeof fetch);
        // Many states come to the same key. Drawing only with new ones makes every draw ask for
        // another sampler.
        if (!keys.insert(scene().processor().texture_cache().ComputeSamplerKey(kBinding)).second) {
          continue;
        }
        scene().SetTexture(0, fetch);
        scene().Draw(xenos::PrimitiveType::kRectangleList, 3);
      }
    });
    // Checks the premise: with few distinct keys the heap would never overflow, and the picture
    // below would prove nothing.
    ASSERT_GT(keys.size(), 2000);

    xenos::TextureFetchConstant clamped = texture.Fetch();
    clamped.clamp_x = xenos::ClampMode::kClampToEdge;
    scene().SetTexture(0, clamped);
    scene().Fill(1, 0, 2, 1);
    // Red was drawn before the overflow and green after it, so both the old sampler and the new
    // one must have been the right ones.
    EXPECT_EQ(ResolveAndSketch(2, 1), "RG");
  }
}

TEST_F(BackendTest, ARepeatedDrawRecordsNothingButItself) {
  const auto& list = Start().processor().recorder().list();
  scene().Fill(0, 0, 1, 1);
  scene().Execute();
  // Taken after the first draw, when everything it needs is already bound in the list.
  const size_t before = list.size_in_bytes();
  scene().SetPixelConstant(1, GuestScene::kBlue);  // which nobody reads
  scene().Draw(xenos::PrimitiveType::kRectangleList, 3);
  scene().Execute();
  // The second draw may add 32 bytes in all. Binding any state again, or uploading the constant
  // that the shader does not read, would add more.
  EXPECT_EQ(list.size_in_bytes() - before, 16 + 16);
}

TEST_F(BackendTest, WorkWithoutAPipelineIsLeftOut) {
  auto& processor = Start().processor();
  scene().Run([&] {
    // The pipeline is handed over as an atomic pointer that may be filled in later. Here it stays
    // null until the list goes out, and the draw and the dispatch must then be dropped without
    // failing the submission.
    const std::atomic<ID3D12PipelineState*> missing = nullptr;
    processor.BeginSubmission(false);
    processor.recorder().BindGuestPipeline(missing);
    processor.recorder().list().DrawInstanced(3, 1, 0, 0);
    processor.recorder().list().Dispatch(1, 1, 1);
    EXPECT_TRUE(processor.AwaitAllSubmissions());
  });
}

TEST_F(BackendTest, ATraceBeginsWithWhatOnlyTheGpuHas) {
  Start({{"trace_gpu_prefix", "traces"}}).system.RequestFrameTrace();
  // Drawn before the swap, so this pixel exists only in the GPU's memory when the next frame
  // begins. The second pixel belongs to that frame, and taking the trace must not disturb either.
  scene().Fill(0, 0, 1, 1);
  scene().Swap();
  scene().Fill(1, 0, 2, 1);
  EXPECT_EQ(ResolveAndSketch(3, 1), "RR.");
  scene().Swap();
  // The EDRAM's ten megabytes, compressed.
  EXPECT_GT(std::filesystem::directory_iterator("traces")->file_size(), 100'000);
}

// The device takes a list that is still open for the end of it.
void LoseDevice(const ui::d3d12::D3D12Provider& provider) {
  platform::ComPtr<ID3D12CommandAllocator> allocator;
  platform::ComPtr<ID3D12CommandList> list;
  constexpr auto kType = D3D12_COMMAND_LIST_TYPE_DIRECT;
  provider.GetDevice()->CreateCommandAllocator(kType,
                                               IID_PPV_ARGS(allocator.ReleaseAndGetAddressOf()));
  provider.GetDevice()->CreateCommandList(0, kType, allocator.Get(), nullptr,
                                          IID_PPV_ARGS(list.ReleaseAndGetAddressOf()));
  ID3D12CommandList* const lists[] = {list.Get()};
  provider.GetDirectQueue()->ExecuteCommandLists(1, lists);
}

// Runs with and without an open submission, as the loss can be noticed at different points.
// EXPECT_DEATH runs the body in a process of its own, so the device of the test process is not
// lost.
TEST(LostDeviceDeathTest, EndsTheProcessWithItsReason) {
  for (const bool is_submission_open : {false, true}) {
    const auto draw_on = [&] {
      GuestScene scene;
      // Swapping ends the submission that the new scene has open.
      if (!is_submission_open) scene.Swap();
      LoseDevice(scene.processor().provider());
      scene.Run([&] { scene.processor().AwaitAllSubmissions(); });
      scene.Fill(0, 0, 1, 1);
      scene.Swap();
    };
    EXPECT_DEATH(draw_on(),
                 "D3D12 device removed: HRESULT 0x887A0001 - INVALID_CALL.*Graphics device lost");
  }
}

TEST_F(BackendTest, HitchesAreSummedUpByStage) {
  // A sleep of 1 ms is ten times this threshold, so each scope counts as a hitch once profiling is
  // on.
  SetFlags({{"qx4_gpu_hitch_threshold_us", "100"}});
  const auto hitch = [](const char* stage, uint64_t frame) {
    const d3d12::Qx4HitchScope scope(stage, frame, 7);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  // Profiling is still off, so this one must not appear in the sum of 3 below.
  hitch("unmeasured", 1);
  SetFlags({{"qx4_gpu_hitch_profiling", "true"}});
  hitch("twice", 10);
  // 599 frames after the first hitch, which is not yet enough for a summary.
  hitch("once", 609);
  EXPECT_THAT(Logged("[QX4 hitch"), IsEmpty());

  SetFlags({{"qx4_gpu_hitch_log_individual", "true"}});
  // 690 frames after the first, this one brings the summary and is itself included in it. As
  // individual logging was switched on just before, it alone also gets a line of its own.
  hitch("twice", 700);
  EXPECT_THAT(Logged("[QX4 hitch"),
              testing::UnorderedElementsAre("[QX4 hitch summary] frames=10..700 hitches=3",
                                            HasSubstr("stage=twice count=2"),
                                            HasSubstr("max_frame=609 max_item=7"),
                                            HasSubstr("[QX4 hitch] stage=twice elapsed=")));
}

TEST_F(BackendTest, MarkersOfAnyLengthLeaveTheCommandsAroundThemWhole) {
  auto& processor = Start({{"gpu_debug_markers", "true"}}).processor();
  // An empty text, one on each side of a four-byte boundary, and a long one. If a text took up the
  // wrong space in the list, the commands behind it would be misread and the pixel would be
  // missing.
  for (const uint32_t length : {0, 3, 4, 1000}) {
    scene().Run([&] {
      processor.BeginSubmission(true);
      processor.BeginDebugEvent(std::string(length, 'e'));
      processor.InsertDebugMarker(std::string(length, 'm'));
    });
    scene().Fill(0, 0, 1, 1);
    scene().Execute();
    // The event is closed only after the draw has been executed, so it spans the commands of the
    // fill.
    scene().Run([&] { processor.EndDebugEvent(); });
    EXPECT_EQ(ResolveAndSketch(2, 1), "R.") << length;
  }
}

}  // namespace
}  // namespace zub::test
