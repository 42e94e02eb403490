// The sample game on the whole runtime, without a window.

#include <gmock/gmock.h>

#include <filesystem>
#include <map>
#include <set>

#include "guest_program.h"
#include "recorded_sound.h"
#include "set_flag.h"
#include "test_gpu.h"
#include "text_files.h"
#include "trace_reader.h"
#include "zub/app/runtime.h"
#include "zub/audio/sdl/sdl_audio_system.h"
#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub {
namespace {

namespace pm4 = graphics::pm4;
namespace reg = graphics::reg;

using testing::Contains;
using testing::IsSupersetOf;
using testing::Not;

// Runs the sample game on a complete runtime and judges it by what it prints, saves, plays and
// sends to the GPU. Play sets the command line, calls Start for a new runtime, waits for the
// game's main thread to end and returns its output. The runtime stays alive afterwards, so a test
// can still look into it. Files in the user folder outlive it, which lets a second Play see what
// the first one saved.
class SampleTest : public testing::Test {
 protected:
  // Works on a copy of the game folder. The copy does not overwrite, so it throws if the files are
  // already there: each test needs a working directory of its own.
  SampleTest() {
    std::filesystem::copy(SAMPLE_GAME, "game", std::filesystem::copy_options::recursive);
  }

  // What the application does with a game folder.
  void Start() {
    // The old runtime must be gone before the next is built. Assignment alone would construct the
    // new one first, and both would exist for a while.
    runtime_.reset();
    runtime_ = std::make_unique<Runtime>("game", "user", "", "");
    RuntimeConfig config;
    config.audio_system_factory = audio::sdl::SDLAudioSystem::Create;
    // Has to be read before the next line moves gpu_ away. The move also means that a test's own
    // graphics system serves one start only.
    config.native_rendering = gpu_ != nullptr;  // so that it needs no window
    config.graphics_system = std::move(gpu_);
    config.post_init_hook = InstallSystemModules;
    ASSERT_EQ(runtime_->Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
    image_info.post_setup_hook(runtime_->kernel_state());
    ASSERT_EQ(runtime_->LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  }

  // What the game prints, from its start to its end.
  std::vector<std::string> Play(const char* command_line) {
    // Set before Start, so that the flag is in place before the runtime exists.
    test::SetFlag("cl", command_line);
    Start();
    const auto sink = std::make_shared<LogCaptureSink>();
    sink->set_pattern("%v");
    // Added before the thread is resumed, so that the first line of the game is not missed, and
    // after Start, so that messages from loading are left out.
    AddLogSink(sink);
    const auto thread = runtime_->PrepareModuleLaunch();
    thread->Resume();
    // A null timeout waits without limit, until the thread has ended.
    EXPECT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
    RemoveLogSink(sink);

    std::vector<CapturedLogEntry> entries;
    sink->Snapshot(entries);
    std::vector<std::string> printed;
    for (const CapturedLogEntry& entry : entries) {
      // Only lines with the marker come from the game. Its 8 characters, and whatever stands
      // before them, are cut off.
      if (const size_t at = entry.text.find("sample: "); at != std::string::npos) {
        printed.push_back(entry.text.substr(at + 8));
      }
    }
    return printed;
  }

  std::unique_ptr<system::IGraphicsSystem> gpu_;  // for the next start
  std::unique_ptr<Runtime> runtime_;
};

TEST_F(SampleTest, RunsFromItsExecutable) {
  // An unknown variable or command is reported, but the game goes on and finishes. Other lines may
  // appear in between, since only a superset is asked for.
  EXPECT_THAT(Play("+set nothing 1 +dance +quit"),
              IsSupersetOf({"game:\\5-qx4mp_demo.xex has started", "4 threads counted to 4000",
                            "5 kinds of objects were waited for", "Hello from the game folder.",
                            "there is no variable nothing", "there is no command +dance",
                            "1 frames were played", "finished"}));
}

// Prepares a saved score of 2 and an unrelated save, and plays twice. The tour makes 4 hits, which
// beats 2, so the second run must find 4 in the new save. The old score is deleted by then, but
// the screenshot must not be.
TEST_F(SampleTest, TourHitsItsTargetsAndSavesTheScore) {
  test::SetFlag("user_xuid", "1");
  const std::filesystem::path saves = "user/0000000000000001/5A550001/00000001";
  const std::filesystem::path headers = "user/0000000000000001/5A550001/Headers/00000001";
  std::filesystem::create_directories(saves / "score_2");
  std::filesystem::create_directories(headers);
  // The score is a big-endian 32-bit word. The length is given because the text would otherwise
  // end at its first zero byte.
  test::WriteText(saves / "score_2/best.dat", {"\0\0\0\2", 4});
  test::WriteText(headers / "score_2.header", std::string(328, 0));
  std::filesystem::create_directories(saves / "screenshot");
  test::WriteText(headers / "screenshot.header", std::string(328, 0));

  EXPECT_THAT(Play("+tour"), IsSupersetOf({"the best score is 2", "the match begins",
                                           "the match ends with 4 hits", "finished"}));
  EXPECT_THAT(Play("+quit"), IsSupersetOf({"User is signed in", "the best score is 4"}));
  EXPECT_FALSE(std::filesystem::exists(saves / "score_2"));
  EXPECT_TRUE(std::filesystem::exists(saves / "screenshot"));
}

TEST_F(SampleTest, TourHasMusicOnBothSidesAndEffects) {
  // Far ahead, so that a busy machine leaves no gap.
  test::SetFlag("audio_maxqframes", "64");
  test::RecordedSound::Begin("sound");
  Play("+tour");
  // Ends the audio system together with the runtime, so that the recording is complete before it
  // is read.
  runtime_.reset();
  const test::RecordedSound sound("sound");
  ASSERT_GT(sound.seconds(), 2);
  EXPECT_EQ(sound.CountGaps(), 0);
  // The held tones, at the 0.4 that a front speaker has of a stereo side.
  EXPECT_NEAR(sound.ToneLevel(0, 110), 0.016, 0.002);
  EXPECT_NEAR(sound.ToneLevel(1, 165), 0.016, 0.002);
  // Each side must hold its own tone and almost nothing of the other's, which would show sides
  // that are swapped or mixed.
  EXPECT_LT(sound.ToneLevel(0, 165), 0.002);
  EXPECT_LT(sound.ToneLevel(1, 110), 0.002);
  // The music alone stays below 0.05.
  EXPECT_GE(sound.CountBursts(0.1), 4);
}

TEST_F(SampleTest, DrivesTheGpuThroughItsRing) {
  using enum graphics::TraceRecordType;
  test::SetFlag("trace_gpu_prefix", "traces");
  test::SetFlag("trace_gpu_stream", "true");
  // Kept as a plain pointer because Start moves the ownership into the runtime. It is valid as
  // long as runtime_ is.
  auto* const gpu = new test::NotingGraphicsSystem;
  gpu_.reset(gpu);
  EXPECT_THAT(Play("+play +quit"), Contains("finished"));
  // Pausing and ending the trace come before the first look at the notes and the file, so that
  // nothing is added to them while they are read.
  gpu->Pause();
  gpu->StopTracing();
  ASSERT_THAT(gpu->processor().swaps, Not(testing::IsEmpty()));
  EXPECT_THAT(gpu->processor().swaps[0], testing::ElementsAre(Not(0), 1280, 720));

  std::multiset<uint32_t> opcodes;
  std::map<graphics::TraceRecordType, size_t> records;
  const test::TraceReader trace(std::filesystem::directory_iterator("traces")->path());
  for (const test::TraceRecord& record : trace.records) {
    ++records[record.type];
    // Only the start record of a packet carries its header, as a big-endian first word. Other
    // packet types have no opcode, so they are counted as records but not by opcode.
    if (record.type != kPacketStart) continue;
    const auto header = reg::FromWord<pm4::Type3Header>(LoadBig<uint32_t>(record.data.data()));
    if (header.type == pm4::PacketType::kOperation) opcodes.insert(header.opcode);
  }
  EXPECT_EQ(records[kPacketStart], records[kPacketEnd]);
  EXPECT_EQ(records[kEvent], gpu->processor().swaps.size());
  EXPECT_GT(gpu->processor().draws.size(), 0u);
  // Draws can come in two kinds of packets. Together they must match what the command processor
  // noted, so that none is lost or counted twice.
  EXPECT_EQ(opcodes.count(pm4::PM4_DRAW_INDX) + opcodes.count(pm4::PM4_DRAW_INDX_2),
            gpu->processor().draws.size());
  EXPECT_THAT(opcodes, Contains(pm4::PM4_EVENT_WRITE_SHD));
}

// By a long jump out of the start, and a second one out of main.
TEST_F(SampleTest, EndsWhenAZoneIsMissing) {
  const std::vector<std::string> printed = Play("+set mapname nowhere +play");
  EXPECT_THAT(printed, Contains("the start failed: the zone nowhere is missing"));
  // Play has already checked that the thread ended, so the failure leaves the game in an orderly
  // way, without its usual last line.
  EXPECT_THAT(printed, Not(Contains("finished")));
}

// Global, so that the lambda put in the function table needs no capture.
int library_calls;

// The program's own table does not hold the target.
TEST_F(SampleTest, ResolvesIndirectCallsThatMissTheTable) {
  constexpr uint32_t kTry = 0x820C04D0;
  constexpr uint32_t kLibraryCode = 0x88010000;
  Start();
  runtime::FunctionDispatcher& dispatcher = *runtime_->function_dispatcher();
  memory::Memory& memory = *runtime_->memory();
  // Adds a second code range beside the program's own. The call through kTry then misses the
  // program's table but finds a host function here.
  ASSERT_TRUE(dispatcher.InitializeFunctionTable(kLibraryCode, 0x100, 0x88000000, 0x20000, false));
  dispatcher.SetFunction(kLibraryCode, [](PPCContext&, uint8_t*) { ++library_calls; });
  // Eight bytes: a lone return instruction in the first word, written in guest byte order, and a
  // second word without code.
  const uint32_t lone_return = memory.AllocKernelMemory(8);
  *memory.TranslateVirtual<be_u32>(lone_return) = 0x4E800020;

  test::GuestThread thread(memory, dispatcher);
  EXPECT_EQ(thread.Call(kTry, {kLibraryCode, 0}), 0u);
  EXPECT_EQ(library_calls, 1);
  // No function is registered at this address, but code that only returns can still be called. The
  // context keeps the address that was asked for.
  EXPECT_EQ(thread.Call(kTry, {lone_return, 0}), 0u);
  EXPECT_EQ(thread.context().indirect_target, lone_return);

  // Empty memory, the program's code without a function, a device, memory that nobody has.
  for (const uint32_t target : {lone_return + 4, 0x820C0004u, 0x7FC80000u, 0x20000000u}) {
    // A target that cannot be resolved gives the trap function instead of null, so the caller
    // always has something to call.
    EXPECT_EQ(runtime::ResolveIndirectFunction(target), runtime::InvalidFunctionTrap);
  }
}

}  // namespace
}  // namespace zub
