/*
 * Runs a graphics system with its worker and checks the register window, guest interrupts,
 * pausing, shutdown, saved state and settings. Packets go in through the fixture's ring, and
 * interrupts come back through SetCallback: interrupt packets call with r3 at 1, vertical blanks
 * with r3 at 0. Blanks arrive on their own while a test runs, so callbacks that care about one
 * kind look at r3 first.
 */
#include "gpu_fixture.h"
#include "set_flag.h"
#include "zub/core/display_settings.h"
#include "zub/guest/host_services.h"
#include "zub/guest/memory.h"

namespace zub::graphics {
namespace {

using namespace pm4;

class GraphicsSystemTest : public RunningGpuTest {
 protected:
  static constexpr uint32_t kCallback = test::GuestKernel::kCodeBase + 0x100;

  // A RecompiledFunction is a plain function pointer, so callbacks cannot capture, and what they
  // share with a test is static. The function must be known at kCallback before the GPU is told to
  // call it. The second argument reaches the callback in r4.
  void SetCallback(RecompiledFunction callback) {
    ASSERT_TRUE(kernel.dispatcher.SetFunction(kCallback, callback));
    gpu.SetInterruptCallback(kCallback, 0x1234);
  }

  // By a fault, as guest code without a hint does.
  uint32_t ReadWindow(uint32_t index) {
    return ByteSwap(
        *kernel.memory.TranslateVirtual<volatile uint32_t>(kGpuRegisterWindowBase + 4 * index));
  }
};

TEST(RegisterNamesTest, AreWhereTheHardwareHasThem) {
  uint32_t named = 0;
  uint32_t floats = 0;
  for (uint32_t index = 0; index < 0x6000; ++index) {
    const RegisterInfo* const info = RegisterFile::GetRegisterInfo(index);
    named += info != nullptr;
    floats += info && info->type == RegisterInfo::Type::kFloat;
  }
  EXPECT_EQ(named, 3434u);
  EXPECT_EQ(floats, 2104u);
  // Several of these lie deep in repeated groups, where a wrong stride would show: constant 511, Z
  // is 0x4000 + 4 * 511 + 2 = 0x47FE.
  const std::pair<uint32_t, const char*> kCases[] = {{0x01C5, "CP_RB_WPTR"},
                                                     {0x2000, "RB_SURFACE_INFO"},
                                                     {0x239F, "PA_CL_UCP_5_W"},
                                                     {0x47FE, "SHADER_CONSTANT_511_Z"},
                                                     {0x4807, "SHADER_CONSTANT_FETCH_01_1"},
                                                     {0x4901, "SHADER_CONSTANT_BOOL_032_063"},
                                                     {0x4927, "SHADER_CONSTANT_LOOP_31"},
                                                     {0x5002, "SHADER_CONSTANT_FLUSH_FETCH_2"}};
  for (const auto& [index, name] : kCases) {
    EXPECT_STREQ(RegisterFile::GetRegisterInfo(index)->name, name);
  }
}

TEST_F(GraphicsSystemTest, TheWindowAnswersForTheDisplayAndHasNoEffects) {
  for (const uint32_t index : {reg::D1MODE_VBLANK_VLINE_STATUS, reg::COHER_STATUS_HOST,
                               reg::D1GRPH_PRIMARY_SURFACE_ADDRESS}) {
    gpu.WriteRegister(kGpuRegisterWindowBase + 4 * index, 6);
  }
  // The third write is taken silently. Of the two that are logged, 0x0A31 keeps the 6 and reads it
  // back, while 0x1951 goes on answering 1.
  EXPECT_THAT(Messages(),
              ElementsAre("Unknown GPU register 1951 write: 00000006", HasSubstr("0A31")));
  const std::pair<uint32_t, uint32_t> kCases[] = {
      {0x0F00, 0x08100748}, {0x0F01, 0x200E},           {0x194C, 720},
      {0x1951, 1},          {0x1961, 1280 << 16 | 720}, {0x0A31, 6}};
  for (const auto& [index, value] : kCases) EXPECT_EQ(ReadWindow(index), value);
}

TEST_F(GraphicsSystemTest, InterruptPacketsCallTheGuestOnEachProcessor) {
  static std::vector<std::pair<uint32_t, uint32_t>> calls;
  calls.clear();
  // No callback is set yet, so this packet must pass without a call.
  Execute(Operation(PM4_INTERRUPT, {1}));
  SetCallback([](PPCContext& context, uint8_t*) {
    const platform::HostScope host;
    if (context.r3.u32 == 1) {
      calls.emplace_back(system::XThread::Current()->ActiveCpu(), context.r4.u32);
    }
  });
  // The argument is a mask of processors. 0x45 has bits 0, 2 and 6, and as there are six
  // processors, numbered from 0, bit 6 calls nobody.
  Execute(Operation(PM4_INTERRUPT, {0x45}));
  EXPECT_THAT(calls, ElementsAre(std::pair(0u, 0x1234u), std::pair(2u, 0x1234u)));
}

// A loaded machine drops blanks, so it gets several tries at the higher rate.
TEST_F(GraphicsSystemTest, VerticalBlanksComeAtTheVideoModesRateOrEveryMillisecond) {
  static std::atomic<uint32_t> blanks;
  SetCallback([](PPCContext& context, uint8_t*) { blanks += context.r3.u32 == 0; });
  const auto seconds_for = [](uint32_t count) {
    const auto start = std::chrono::steady_clock::now();
    blanks = 0;
    EXPECT_TRUE(Eventually([count] { return blanks >= count; }));
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  // Twelve blanks span at least eleven intervals of 1/60 s; the bound of nine leaves room for
  // jitter. Below, sixty blanks would take about a second at the old rate but 0.06 s at one per
  // millisecond.
  EXPECT_GT(seconds_for(12), 9 / 60.0);
  FLAGS(vsync) = false;
  EXPECT_TRUE(Eventually([&] { return seconds_for(60) < 0.5; }));
}

// The guest's threads are on other processors. They go on while the callback waits for a lock of
// theirs, by the kernel's function or by itself.
TEST_F(GraphicsSystemTest, AnInterruptMayWaitForALockOfTheGuests) {
  constexpr uint32_t kPage = 0x140000;
  auto* const page = test::AllocatePhysical(kernel.memory, kPage, 0x1000) + kPage;
  static uint32_t lock;
  static std::atomic<int> begun, ended;
  static const RecompiledFunction acquire =
      test::GuestKernel::FindExport("KeAcquireSpinLockAtRaisedIrql");
  lock = kernel.New<be_u32>().guest_address();
  const RecompiledFunction callbacks[] = {[](PPCContext& context, uint8_t* base) {
                                            ++begun;
                                            context.r3.u64 = lock;
                                            acquire(context, base);
                                            ++ended;
                                            guest::Store<uint32_t>(base, lock, 0);
                                          },
                                          [](PPCContext&, uint8_t* base) {
                                            ++begun;
                                            while (guest::Load<uint32_t>(base, lock)) {
                                            }
                                            ++ended;
                                          }};
  for (const RecompiledFunction callback : callbacks) {
    kernel.Run([&] {
      // The lock is taken before the callback is set, so the first blank that calls it is certain
      // to get stuck. Both callbacks use the same lock, which is why the first one stores 0 to it
      // at its end.
      kernel.Call(acquire, lock);
      begun = ended = 0;
      SetCallback(callback);
      ASSERT_TRUE(Eventually([] { return begun > 0; }));
      // What an atomic update and a write to what the GPU has copied take.
      PPCContext& context = *system::GuestThreadState::Current()->context();
      guest::DisableGuestInterrupts(context);
      guest::RestoreGuestInterrupts(context, 0x8000);
      kernel.memory.WatchPhysicalRange(kPage, 1);
      *reinterpret_cast<volatile uint8_t*>(page) = 1;
      // Reaching this line is the main check: the interrupt switch and the write to a watched page
      // had to finish while the callback was stuck. It cannot have ended, as the lock is still
      // held.
      EXPECT_EQ(ended, 0);
      kernel.Call("KeReleaseSpinLockFromRaisedIrql", lock);
      EXPECT_TRUE(Eventually([] { return ended > 0; }));
      // Takes the callback back before the next round puts another function at the same address
      // and resets the counters.
      gpu.SetInterruptCallback(0, 0);
    });
  }
}

// The guest frees what its callback uses as soon as it has taken that back.
TEST_F(GraphicsSystemTest, ACallbackThatWasTakenBackRunsNoMore) {
  static std::atomic<bool> runs;
  SetCallback([](PPCContext&, uint8_t*) {
    const platform::HostScope host;
    runs = true;
    // At 20 ms the callback outlasts a blank interval of 16.7 ms, so it is running nearly all the
    // time. Taking it back has to wait for the current call to end, or runs would still be true
    // below.
    thread::SleepMicros(20'000);
    runs = false;
  });
  ASSERT_TRUE(Eventually([] { return runs.load(); }));
  gpu.SetInterruptCallback(0, 0);
  EXPECT_FALSE(runs);
}

TEST_F(GraphicsSystemTest, NoLoopOfTheGuestsKeepsItFromEnding) {
  static std::atomic<bool> called;
  SetCallback([](PPCContext& context, uint8_t*) {
    if (context.r3.u32 != 1) return;
    // Nothing sets this to false, so the loop ends only if the shutdown breaks it off. Blanks have
    // returned above and do not get caught here.
    for (called = true; called;) {
    }
  });
  Submit(Operation(PM4_INTERRUPT, {1}) + Operation(PM4_WAIT_REG_MEM, {0, 0, 0, 0, ~0u}));
  ASSERT_TRUE(Eventually([] { return called.load(); }));
  const uint64_t start = thread::TickCountMillis();
  gpu.Shutdown();
  EXPECT_EQ(gpu.command_processor(), nullptr);
  EXPECT_LT(thread::TickCountMillis() - start, 1000u) << "that is all that closing the game gets";
}

TEST_F(GraphicsSystemTest, EndsDuringAWaitThatNothingAnswers) {
  Submit(Operation(PM4_MEM_WRITE, {kData, 1}) + Operation(PM4_WAIT_REG_MEM, {0, 0, 0, 0, ~0u}) +
         Operation(PM4_MEM_WRITE, {kData + 4, 1}));
  ASSERT_TRUE(Eventually([this] { return Word(kData) != 0; }));
  gpu.Shutdown();
  // The first write proves that the worker has got as far as the wait. Ending must abandon the
  // wait, not let it succeed and carry on with this packet.
  EXPECT_EQ(Word(kData + 4), 0u);
}

TEST_F(GraphicsSystemTest, APausedWorkerRestsUntilItIsResumedOrStopped) {
  gpu.Resume();
  for (uint32_t round = 1; round <= 20; ++round) {
    gpu.Pause();
    // Pauses do not add up: the single Resume below ends both, and the Resume before the loop,
    // without a pause, has no effect.
    gpu.Pause();
    Submit({0});
    // Opening a storage and waiting for it has to work while the worker rests, without letting it
    // touch the ring.
    gpu.InitializeShaderStorage("", round, true);
    EXPECT_EQ(processor().opened_storages.size(), round);
    EXPECT_FALSE(IsIdle());
    gpu.Resume();
    Finish();
  }
  gpu.Pause();
}

TEST_F(GraphicsSystemTest, JobsRunInOrderAndTheWorkersOwnAtOnce) {
  std::vector<int> order;
  processor().PostToWorker([&] { order.push_back(1); });
  processor().CallOnWorker([&] {
    // Posted from the worker itself, the job runs on the spot. If it were queued, the order would
    // be 1, 3, 2.
    processor().PostToWorker([&] { order.push_back(2); });
    order.push_back(3);
  });
  EXPECT_THAT(order, ElementsAre(1, 2, 3));

  gpu.InitializeShaderStorage("", 1, false);
  gpu.InitializeShaderStorage("", 2, true);
  test::SetFlag("store_shaders", "false");
  gpu.InitializeShaderStorage("", 3, true);
  EXPECT_THAT(processor().opened_storages, ElementsAre(1, 2));
}

TEST_F(GraphicsSystemTest, TheRingsStateIsSavedAndRestored) {
  Execute({0, 0, 0});
  gpu.Pause();
  std::array<uint32_t, 8> state;
  stream::ByteStream saved(reinterpret_cast<uint8_t*>(state.data()), sizeof(state));
  ASSERT_TRUE(gpu.SaveState(&saved));
  // The worker is paused, so the values hold still. The 3 before the 16 and the 3 at the end are
  // the read and write positions after three words; 16 comes from the block size given in SetUp,
  // 2^6 bytes being 16 words.
  EXPECT_THAT(state, ElementsAre(0, 0, kRing, 4 * kRingWords, 3, 16, kReadPointer, 3));

  gpu.ConfigureRingBuffer(0, 0);
  // A new stream starts reading at the first word again.
  stream::ByteStream restored(saved.data(), sizeof(state));
  ASSERT_TRUE(gpu.RestoreState(&restored));
  gpu.Resume();
  Execute(SetRegisters(reg::RB_COLOR_MASK, {5}));
  EXPECT_EQ(Register(reg::RB_COLOR_MASK), 5u);
}

TEST_F(GraphicsSystemTest, ARingThatCannotBeReadFailsItsPasses) {
  gpu.WriteRegister(kGpuRegisterWindowBase + 4 * reg::CP_RB_WPTR, 0xBAADF00D);
  // One ring is far too large, the other starts 0x100 bytes before the end of 512 MB of physical
  // memory and is 0x400 long. A failed pass must still move the read pointer, or Finish would wait
  // in vain.
  for (const auto& [base, size_log2] : {std::pair(kRing, 40u), std::pair(0x1FFFFF00u, 7u)}) {
    gpu.Pause();
    EXPECT_EQ(Word(kReadPointer), write_index);
    gpu.ConfigureRingBuffer(base, size_log2);
    Submit({0});
    gpu.Resume();
    Finish();
    EXPECT_THAT(Messages(), testing::Contains(HasSubstr("PRIMARY RINGBUFFER")));
  }
}

TEST_F(GraphicsSystemTest, OlderReadbackFlagsCountWhileTheNewOnesAreUntouched) {
  using enum CommandProcessor::ReadbackResolveMode;
  EXPECT_EQ(processor().ParseReadbackResolveMode(false), kNone);
  EXPECT_EQ(processor().ParseReadbackResolveMode(true), kFast);
  test::SetFlag("readback_resolve", "full");
  EXPECT_EQ(processor().ParseReadbackResolveMode(true), kFull);

  processor().legacy_memexport_flag_name_ = "native_2x_msaa";
  EXPECT_FALSE(processor().ShouldReadbackMemexport(true));
  // What counts is that the older flag was set, not to what. The value passed in then decides, so
  // true comes back although the flag is now false.
  test::SetFlag("native_2x_msaa", "false");
  EXPECT_TRUE(processor().ShouldReadbackMemexport(true));
}

TEST(GraphicsSystemSetupTest, NeedsADeviceToPresentAndTakesItsSettings) {
  test::GuestKernel kernel;
  test::NotingGraphicsSystem gpu;
  EXPECT_EQ(GraphicsSystem::GetCurrent(), &gpu);
  EXPECT_EQ(gpu.SetupPresentation(nullptr), X_STATUS_UNSUCCESSFUL);

  cvar::FindFlag("swap_post_effect")->parse("FXAA-Extreme");
  ASSERT_EQ(gpu.SetupGuestGpu(&kernel.dispatcher, kernel.kernel_state.get()), X_STATUS_SUCCESS);
  // Waits until the worker has run a job, so that its setup is over before the setting is read.
  gpu.processor().CallOnWorker([] {});
  EXPECT_EQ(gpu.processor().swap_post_effect(), CommandProcessor::SwapPostEffect::kFxaaExtreme);
}

}  // namespace
}  // namespace zub::graphics
