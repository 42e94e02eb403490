/*
 * Checks what the presentation code does when its surroundings fall short: missing debugging aids
 * are logged and skipped, a missing adapter ends the process with advice, and RenderDoc is used
 * only once it hands out its functions. The last test feeds stage timings to the hitch profiler
 * and reads its summaries back. The captured log is the main evidence, and Take empties it, so
 * each check sees just the lines written since the one before.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>

#include "captured_log.h"
#include "set_flag.h"
#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/d3d12/present_hitches.h"
#include "zub/ui/renderdoc_api.h"

namespace zub::ui::d3d12 {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

TEST(Provider, DoesWithoutWhatTheHostLacks) {
  test::CapturedLog log;
  test::SetFlag("d3d12_debug", "true");
  test::SetFlag("d3d12_break_on_error", "true");
  test::SetFlag("d3d12_queue_priority", "2");
  EXPECT_TRUE(D3D12Provider::ProbeD3D12Library());
  const auto provider = D3D12Provider::MakeInitialized();
  // ElementsAre fixes both the order and the number of lines, so a new message during start-up
  // fails here even when the provider works.
  EXPECT_THAT(log.Take(),
              ElementsAre("Failed to enable the Direct3D 12 debug layer",
                          StartsWith("Failed to enable DRED"), StartsWith("DXGI adapter: "),
                          StartsWith("Failed to enable SeIncreaseBasePriorityPrivilege"),
                          StartsWith("Direct3D 12 device and OS features:\n")));
  EXPECT_NE(provider->GetDirectQueue(), nullptr);
  EXPECT_NE(provider->GetAdapterVendorId(), 0u);
  EXPECT_EQ(provider->GetDisassembleFunction(), nullptr);
  EXPECT_EQ(provider->GetGraphicsAnalysis(), nullptr);
}

TEST(Provider, SaysWhatToInstallWithoutAnAdapter) {
  const auto make_without_driver = [] {
    // EXPECT_EXIT runs this in a child process, so the changed variable does not reach the
    // providers made further down.
    setenv("VK_ICD_FILENAMES", "none.json", true);
    D3D12Provider::MakeInitialized();
  };
  EXPECT_EXIT(make_without_driver(), testing::ExitedWithCode(1), "Install .* Vulkan driver");
  // No other adapter stands in for the one that was asked for.
  test::SetFlag("d3d12_adapter", "99");
  EXPECT_EXIT(D3D12Provider::MakeInitialized(), testing::ExitedWithCode(1),
              "Failed to get an adapter");
  for (const char* adapter : {"0", "-5"}) {
    // Unlike 99, a negative number still gives a provider.
    test::SetFlag("d3d12_adapter", adapter);
    EXPECT_NE(D3D12Provider::MakeInitialized(), nullptr);
  }
}

TEST(RenderDoc, IsConnectedWhenItHandsOutItsFunctions) {
  test::CapturedLog log;
  // As when the debugger has put it into the process.
  void* const library = dlopen(RENDERDOC_LIBRARY, RTLD_NOW);
  ASSERT_NE(library, nullptr);
  for (const char* answer : {"refusal", "no table"}) {
    setenv("RENDERDOC_ANSWER", answer, true);
    EXPECT_EQ(RenderDocAPI::CreateIfConnected(), nullptr) << answer;
  }
  EXPECT_THAT(log.Take(), IsEmpty());
  setenv("RENDERDOC_ANSWER", "table", true);
  EXPECT_NE(RenderDocAPI::CreateIfConnected(), nullptr);
  EXPECT_THAT(log.Take(), ElementsAre("RenderDoc API initialized"));

  dlclose(library);
  // RTLD_NOLOAD returns null once the library is out of the process, so this proves that
  // CreateIfConnected left no reference behind.
  EXPECT_EQ(dlopen(RENDERDOC_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
}

TEST(PresentHitches, AreSummedUpByStage) {
  test::CapturedLog log;
  Qx4RecordPresentStage("not profiled", 9000, 1);
  FLAGS(qx4_present_hitch_profiling) = true;
  test::SetFlag("qx4_present_hitch_summary_frames", "10");
  const std::string same_label = "a";
  // The threshold is 4000 microseconds: 3999 is no hitch, and the summary's range starts at
  // present 10 rather than 5.
  Qx4RecordPresentStage("b", 3999, 5);
  Qx4RecordPresentStage("b", 4000, 10);
  Qx4RecordPresentStage("a", 5000, 10);
  // The same text at another address has to count towards the same stage.
  Qx4RecordPresentStage(same_label.c_str(), 7000, 12);
  Qx4RecordPresentStage("a", 1, 25);
  EXPECT_THAT(log.Take(), IsEmpty());

  // Present 25 was already more than 10 past the start but was no hitch, so the summary waits for
  // this one. Stage a averages (5000 + 7000) / 2 = 6 ms and b (4000 + 4500) / 2 = 4.25 ms.
  Qx4RecordPresentStage("b", 4500, 30);
  EXPECT_THAT(
      log.Take(),
      ElementsAre(
          "[QX4 present hitch summary] presents=10..30 hitches=4",
          "[QX4 present hitch summary] #1 stage=a count=2 avg=6.000ms max=7.000ms max_present=12",
          "[QX4 present hitch summary] #2 stage=b count=2 avg=4.250ms max=4.500ms max_present=30"));

  test::SetFlag("qx4_present_hitch_log_individual", "true");
  // The new range starts where the last one ended, at 30, so present 40 completes it with a single
  // hitch.
  Qx4RecordPresentStage("c", 4321, 40);
  const auto lines = log.Take();
  EXPECT_THAT(lines, Contains("[QX4 present hitch summary] presents=30..40 hitches=1"));
  EXPECT_EQ(lines.back(),
            "[QX4 present hitch] stage=c elapsed=4.321ms present=40 threshold=4.000ms");
}

}  // namespace
}  // namespace zub::ui::d3d12
