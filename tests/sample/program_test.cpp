// The sample game on the whole runtime, without a window.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "guest_program.h"
#include "zub/app/runtime.h"
#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

class SampleTest : public testing::Test {
 protected:
  SampleTest() {
    std::filesystem::copy(SAMPLE_GAME, "game", std::filesystem::copy_options::recursive);
    std::ofstream("game/data/frames.dat") << std::string_view("\0\0\0\2", 4);
    Start();
  }

  // What the application does with a game folder.
  void Start() {
    runtime_.reset();
    runtime_ = std::make_unique<Runtime>("game", "user", "", "");
    RuntimeConfig config;
    config.post_init_hook = InstallSystemModules;
    ASSERT_EQ(runtime_->Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
    image_info.post_setup_hook(runtime_->kernel_state());
    ASSERT_EQ(runtime_->LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  }

  std::unique_ptr<Runtime> runtime_;
};

TEST_F(SampleTest, RunsFromItsExecutable) {
  const auto sink = std::make_shared<LogCaptureSink>();
  sink->set_pattern("%v");
  AddLogSink(sink);
  for (int run = 0; run < 2; ++run) {
    if (run) Start();
    const auto thread = runtime_->PrepareModuleLaunch();
    ASSERT_TRUE(thread);
    thread->Resume();
    EXPECT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  }

  std::vector<CapturedLogEntry> entries;
  sink->Snapshot(entries);
  std::vector<std::string> printed;
  for (const CapturedLogEntry& entry : entries) {
    if (const size_t at = entry.text.find("sample: "); at != std::string::npos) {
      printed.push_back(entry.text.substr(at + 8));
    }
  }
  const auto run = [](const char* progress) {
    return std::vector<std::string>{"game:\\5-qx4mp_demo.xex has started",
                                    "4 threads counted to 4000",
                                    "5 kinds of objects were waited for",
                                    "Hello from the game folder.",
                                    progress,
                                    "2 frames were played",
                                    "finished"};
  };
  std::vector<std::string> expected = run("this is run 1");
  std::ranges::copy(run("this is run 2"), std::back_inserter(expected));
  EXPECT_EQ(printed, expected);
}

int library_calls;

// The program's own table does not hold the target.
TEST_F(SampleTest, ResolvesIndirectCallsThatMissTheTable) {
  constexpr uint32_t kTry = 0x820C04D0;
  constexpr uint32_t kLibraryCode = 0x88010000;
  runtime::FunctionDispatcher& dispatcher = *runtime_->function_dispatcher();
  memory::Memory& memory = *runtime_->memory();
  ASSERT_TRUE(dispatcher.InitializeFunctionTable(kLibraryCode, 0x100, 0x88000000, 0x20000, false));
  dispatcher.SetFunction(kLibraryCode, [](PPCContext&, uint8_t*) { ++library_calls; });
  const uint32_t lone_return = memory.AllocKernelMemory(8);
  *memory.TranslateVirtual<be_u32>(lone_return) = 0x4E800020;

  test::GuestThread thread(memory, dispatcher);
  EXPECT_EQ(thread.Call(kTry, {kLibraryCode, 0}), 0u);
  EXPECT_EQ(library_calls, 1);
  EXPECT_EQ(thread.Call(kTry, {lone_return, 0}), 0u);
  EXPECT_EQ(thread.context().indirect_target, lone_return);

  // Empty memory, the program's code without a function, a device, memory that nobody has.
  for (const uint32_t target : {lone_return + 4, 0x820C0004u, 0x7FC80000u, 0x20000000u}) {
    EXPECT_EQ(runtime::ResolveIndirectFunction(target), runtime::InvalidFunctionTrap);
  }
}

}  // namespace
}  // namespace zub
