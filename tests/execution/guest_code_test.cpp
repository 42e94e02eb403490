// The sample program's functions in guest memory: what recompiled code and the runtime owe each
// other.

#include "platform/guest_code.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cmath>
#include <string_view>
#include <thread>
#include <vector>

#include "guest_program.h"
#include "platform/synchronization.h"
#include "platform/threads.h"
#include "zub/core/endian.h"
#include "zub/core/global_mutex.h"
#include "zub/guest/host_services.h"
#include "zub/guest/memory.h"

namespace zub {
namespace {

using testing::ElementsAre;

// Guest addresses of the sample functions. The enum is unscoped, so a value converts to uint32_t
// without a cast, both as a call target and as an argument, as when kSort is handed kCompareWords.
enum Function : uint32_t {
  kApply = 0x820C0030,
  kIsEven = 0x820C0080,
  kFibonacci = 0x820C00C0,
  kAddWide = 0x820C0120,
  kHash = 0x820C0160,
  kCompareWords = 0x820C01A0,
  kSort = 0x820C01C0,
  kCopyBytes = 0x820C0260,
  kClearLines = 0x820C0290,
  kScaleThunk = 0x820C02E8,
  kTotalArea = 0x820C0320,
  kTransformPoints = 0x820C03A0,
  kIncrement = 0x820C0420,
  kCountInSection = 0x820C0440,
  kExchangeRegister = 0x820C0480,
  kDivide = 0x820C04B0,
  kTry = 0x820C04D0,
  kThrow = 0x820C0540,
  kSendWords = 0x820C0580,
};

// Each test gets a program and a guest thread of its own. thread_ is built from program_, so it
// has to be declared after it, which also destroys it first.
class GuestCodeTest : public testing::Test {
 protected:
  // A constructor cannot use ASSERT_TRUE, which returns from the function. A failed load is
  // therefore recorded and the test body still runs.
  GuestCodeTest() { EXPECT_TRUE(program_.loaded()); }

  // The cache line test counts on the 128: it expects clearing to start at byte 128 of the block,
  // which holds only if the block itself starts on such a boundary.
  uint32_t Allocate(uint32_t size) { return program_.memory.AllocKernelMemory(size, 128); }
  // Takes values in host order. The copy assigns them through be_u32, so they lie in memory in the
  // guest's order.
  uint32_t AllocateWords(std::initializer_list<uint32_t> words) {
    const uint32_t address = Allocate(static_cast<uint32_t>(4 * words.size()));
    std::copy(words.begin(), words.end(), Words(address));
    return address;
  }
  be_u32* Words(uint32_t address) { return program_.memory.TranslateVirtual<be_u32>(address); }

  test::GuestProgram program_;
  test::GuestThread thread_{program_};
};

TEST_F(GuestCodeTest, FunctionsComputeWhatTheGuestWould) {
  const uint32_t text = Allocate(16);
  std::string_view("recompiled").copy(program_.memory.TranslateVirtual<char>(text), 10);
  uint32_t hash = 0;
  // The expected hash is worked out on the host. After 'r' (0x72) it is 0x72, after 'e' (0x65) it
  // is 0xE40 ^ 0x65 = 0xE25, and so on.
  for (const char c : std::string_view("recompiled")) hash = std::rotl(hash, 5) ^ c;

  // Arguments fill whole 64-bit registers, so negative ones are sign-extended by the cast. The
  // first argument of kApply picks the operation: 0 adds, 1 subtracts, 2 multiplies, and 3 gives
  // 0.
  const struct {
    Function function;
    std::initializer_list<uint64_t> arguments;
    uint32_t result;
  } calls[] = {
      {kApply, {0, 40, 2}, 42},
      {kApply, {1, 40, 2}, 38},
      {kApply, {2, 40, static_cast<uint64_t>(-2)}, static_cast<uint32_t>(-80)},
      {kApply, {3, 40, 2}, 0},
      {kDivide, {42, static_cast<uint64_t>(-2)}, static_cast<uint32_t>(-21)},
      {kDivide, {42, 0}, 0},
      {kFibonacci, {20}, 6765},
      {kIsEven, {50'000'001}, 0},  // 50 million tail branches in one host frame
      {kHash, {text}, hash},
  };
  for (const auto& call : calls) {
    // Only the low word counts as the result; the upper half of the returned register is dropped
    // before comparing.
    EXPECT_EQ(static_cast<uint32_t>(thread_.Call(call.function, call.arguments)), call.result)
        << std::hex << call.function;
  }
}

TEST_F(GuestCodeTest, FunctionsWorkOnGuestMemory) {
  // Two 64-bit numbers, high word first: 0x1FFFFFFFF + 0x200000003 = 0x400000002. The low words
  // carry into the high one, 1 + 2 + 1 = 4, and the sum replaces the first operand.
  const uint32_t numbers = AllocateWords({1, 0xFFFFFFFF, 2, 3});
  thread_.Call(kAddWide, {numbers, numbers, numbers + 8});
  EXPECT_EQ(Words(numbers)[0], 4u);
  EXPECT_EQ(Words(numbers)[1], 2u);

  const uint32_t lines = Allocate(512);
  program_.memory.FillGuest(lines, 512, 0xEE);
  // The address is rounded down to its line, from 130 to 128. Two lines of 128 bytes then cover
  // bytes 128 to 383, which are words 32 to 95, and the words on either side keep the filling.
  thread_.Call(kClearLines, {lines + 130, 2});
  EXPECT_EQ(Words(lines)[31], 0xEEEEEEEE);
  EXPECT_EQ(Words(lines)[32], 0u);
  EXPECT_EQ(Words(lines)[95], 0u);
  EXPECT_EQ(Words(lines)[96], 0xEEEEEEEE);
  // Copies the bytes 00 00 00 04 to an address that is not word aligned, so they straddle two
  // words and leave the outer halves alone.
  thread_.Call(kCopyBytes, {lines + 2, numbers, 4});
  EXPECT_EQ(Words(lines)[0], 0xEEEE0000u);
  EXPECT_EQ(Words(lines)[1], 0x0004EEEEu);
}

TEST_F(GuestCodeTest, VirtualCallsAndFloatingPoint) {
  // An object is two table addresses and a float at offset 8. The square has no second table, so
  // only the circle can be scaled.
  const uint32_t circle = AllocateWords({sample::kCircleTable, sample::kScalableCircleTable, 0});
  const uint32_t square = AllocateWords({sample::kSquareTable, 0, 0});
  *program_.memory.TranslateVirtual<be_f32>(circle + 8) = 1.0f;
  *program_.memory.TranslateVirtual<be_f32>(square + 8) = 3.0f;
  thread_.context().f[1].f64 = 2.0;
  // The thunk gets the address of the circle's second table pointer, not of the object. With the
  // factor 2 in f1 the radius has to go from 1 to 2, which the area 4 * pi below confirms.
  thread_.Call(kScaleThunk, {circle + 4});
  // The callee must preserve f31, so a value left there before the call has to be found again
  // after it.
  thread_.context().f[31].f64 = -1.0;
  thread_.Call(kTotalArea, {AllocateWords({circle, square}), 2});
  EXPECT_DOUBLE_EQ(thread_.context().f[1].f64, 4 * M_PI + 9);
  EXPECT_EQ(thread_.context().f[31].f64, -1.0);

  const uint32_t vectors = Allocate(6 * 16);
  // The first four vectors are the matrix, the last two the points, which are transformed in
  // place. (1, 1, 1) becomes (1 + 5, 2 + 6, 3 + 7), and (0, 0, -1) becomes (5, 6, -3 + 7).
  const float values[] = {1, 0, 0, 0, 0, 2, 0,  0, 0, 0, 3, 0, 5, 6, 7, 1,  // scales, then moves
                          1, 1, 1, 1, 0, 0, -1, 1};
  std::copy(std::begin(values), std::end(values),
            program_.memory.TranslateVirtual<be_f32>(vectors));
  thread_.Call(kTransformPoints, {vectors, vectors + 64, 2});
  const be_f32* points = program_.memory.TranslateVirtual<be_f32>(vectors + 64);
  EXPECT_THAT(std::vector<float>(points, points + 8), ElementsAre(6, 8, 10, 1, 5, 6, 4, 1));
}

// A guest callback that is host code, which calls back into the guest.
test::GuestThread* comparing_thread;
// Swaps the two arguments, which turns the ascending order of kCompareWords into a descending one.
// A thunk receives only the context and the memory base, so the thread to call on comes from a
// global that the test sets first.
void CompareThroughTheGuest(PPCContext& ctx, uint8_t*) {
  platform::HostScope host;
  ctx.r3.u64 = comparing_thread->Call(kCompareWords, {ctx.r4.u64, ctx.r3.u64});
}

TEST_F(GuestCodeTest, CallsNestThroughTheHost) {
  comparing_thread = &thread_;
  // The thunk gives the host function a guest address, so kSort calls it just as it calls
  // kCompareWords.
  const uint32_t descending = program_.dispatcher.AllocateThunk(CompareThroughTheGuest, 0);
  // -9 shows that the comparison is signed: as an unsigned word it would sort last.
  const uint32_t words = AllocateWords({3, 1, 4, 1, 5, static_cast<uint32_t>(-9), 2, 6});
  const PPCContext before = thread_.context();
  thread_.Call(kSort, {words, words + 32, kCompareWords});
  EXPECT_THAT(std::vector<int>(Words(words), Words(words) + 8),
              ElementsAre(-9, 1, 1, 2, 3, 4, 5, 6));
  thread_.Call(kSort, {words, words + 32, descending});
  EXPECT_THAT(std::vector<int>(Words(words), Words(words) + 8),
              ElementsAre(6, 5, 4, 3, 2, 1, 1, -9));
  // The stack pointer, the link register and the preserved registers must survive both sorts,
  // including the one whose comparisons went through the host and back.
  EXPECT_EQ(thread_.context().r1.u64, before.r1.u64);
  EXPECT_EQ(thread_.context().lr, before.lr);
  EXPECT_EQ(thread_.context().r29.u64, before.r29.u64);
  EXPECT_EQ(thread_.context().r31.u64, before.r31.u64);
}

// Throws from inside another host-to-guest call, on another context.
test::GuestThread* inner_thread;
// kThrow jumps to a buffer that was set outside this call, so control leaves the inner call and
// this host frame without coming back here.
void ThrowFromAnInnerCall(PPCContext& ctx, uint8_t*) {
  platform::HostScope host;
  inner_thread->Call(kThrow, {ctx.r3.u64, ctx.r4.u64});
  ADD_FAILURE() << "the jump returned";
}

TEST_F(GuestCodeTest, JumpsLeaveNestedFramesAndRestoreTheRegisters) {
  test::GuestThread inner(program_);
  inner_thread = &inner;
  const uint32_t callback = program_.dispatcher.AllocateThunk(ThrowFromAnInnerCall, 0);
  thread_.context().r31.u64 = 0x3131;
  // First the jump starts directly in guest code, then from below a host function that runs guest
  // code on a second context. Both must land in the same kTry.
  for (const uint32_t function : {uint32_t{kThrow}, callback}) {
    EXPECT_EQ(thread_.Call(kTry, {function, 5}), 77u);
    EXPECT_EQ(thread_.context().r31.u64, 0x3131u);
    // A landed jump must also undo what the abandoned calls had set up: no guest thread may remain
    // current, and the floating point mode must match the context. The mask leaves out the six
    // sticky exception flags.
    EXPECT_EQ(system::GuestThreadState::Current(), nullptr);
    EXPECT_EQ(_mm_getcsr() & 0xFFC0, thread_.context().mxcsr & 0xFFC0);
  }
  // kTry returns 0 when its function comes back normally, which sets it apart from the 77 of a
  // landed jump.
  EXPECT_EQ(thread_.Call(kTry, {kCompareWords, 5}), 0u);
  EXPECT_DEATH(thread_.Call(kThrow, {0x1234, 0}), "longjmp to the buffer at 00001234");
}

// Suspended and at last ended at any point between a setjmp and where its longjmp lands.
TEST_F(GuestCodeTest, JumpingThreadsCanBeStopped) {
  // Shared between the test and one thread. The counters are atomic because both sides use them
  // while the thread runs.
  struct Jumper {
    test::GuestProgram& program;
    std::atomic<int> jumps = 0;
    std::atomic<bool> failed = false;
    HANDLE thread = nullptr;
  };
  const auto jump = [](LPVOID argument) -> DWORD {
    Jumper& self = *static_cast<Jumper*>(argument);
    test::GuestThread thread(self.program);
    while (!platform::IsEnding()) {
      const uint64_t result = thread.Call(kTry, {kThrow, 3});
      // A call that the ending cuts short may give any result, so a wrong one counts only while
      // the thread is not ending.
      if (result != 77 && !platform::IsEnding()) self.failed = true;
      ++self.jumps;
    }
    return 0;
  };
  // The atomics make a Jumper neither copyable nor movable, so each element is written out and
  // constructed in place.
  std::array<Jumper, 4> jumpers{Jumper{program_}, Jumper{program_}, Jumper{program_},
                                Jumper{program_}};
  for (Jumper& jumper : jumpers) {
    jumper.thread = CreateThread(nullptr, 0, jump, &jumper, 0, nullptr);
  }
  for (int i = 0; i < 100; ++i) {
    Jumper& jumper = jumpers[i % jumpers.size()];
    SuspendThread(jumper.thread);
    const int jumps = jumper.jumps;
    SwitchToThread();
    // The suspension may catch the thread just before it counts a round, so one more is allowed,
    // but not a second.
    EXPECT_LE(jumper.jumps, jumps + 1);
    ResumeThread(jumper.thread);
  }
  for (Jumper& jumper : jumpers) {
    while (jumper.jumps < 100) SwitchToThread();
    // The thread has done at least 100 rounds by now and may be anywhere in a jump. It must still
    // end within ten seconds, and has to be gone before its Jumper goes out of scope.
    TerminateThread(jumper.thread, 5);
    EXPECT_EQ(WaitForSingleObject(jumper.thread, 10'000), WAIT_OBJECT_0);
    EXPECT_FALSE(jumper.failed);
    CloseHandle(jumper.thread);
  }
}

TEST_F(GuestCodeTest, CallsToNowhereNameTheirTarget) {
  // The target lies below the first function. The link register points into kTry, where the call
  // was made, so the message names both the bad address and its caller.
  EXPECT_DEATH(thread_.Call(kTry, {0x820C0004, 0}),
               "guest address 0x820C0004 \\(lr=0x820C050C, ctr=0x820C0004");
}

TEST_F(GuestCodeTest, DeviceRegistersAreReachedByCallAndByFault) {
  // Static, so that the handlers can use them without captures. They outlive a test run, hence the
  // explicit reset.
  static uint32_t device_register;
  static int writes;
  device_register = 0x11223344;
  // The mask selects 0x7FC80000 to 0x7FC8FFFF, so 0x7F000010 further down belongs to no handler
  // and reads as 0.
  ASSERT_TRUE(program_.memory.AddVirtualMappedRange(
      0x7FC80000, 0xFFFF0000, 0xFFFF, nullptr,
      [](void*, void*, uint32_t) { return device_register; },
      [](void*, void*, uint32_t, uint32_t value) {
        device_register = value;
        ++writes;
      }));
  EXPECT_EQ(thread_.Call(kExchangeRegister, {0x7FC80010, 5}), 0x11223344u);
  EXPECT_EQ(device_register, 5u);
  EXPECT_EQ(thread_.Call(kExchangeRegister, {0x7F000010, 6}), 0u);  // nobody there
  const uint32_t word = AllocateWords({7});
  // The same function must also exchange a word of ordinary memory.
  EXPECT_EQ(thread_.Call(kExchangeRegister, {word, 8}), 7u);
  EXPECT_EQ(Words(word)[0], 8u);

  // Ordinary accesses to the same register.
  thread_.Call(kCountInSection, {0x7FC80010});
  EXPECT_EQ(device_register, 6u);
  writes = 0;
  thread_.Call(kSendWords, {0x7FC80010, AllocateWords({1, 2, 3}), 3});
  EXPECT_EQ(device_register, 3u);
  // The register keeps only the last word, so the count is what shows that each of the three
  // writes arrived once.
  EXPECT_EQ(writes, 3);
}

TEST_F(GuestCodeTest, ManyThreadsUpdateSharedWords) {
  constexpr int kThreads = 6;
  constexpr int kRounds = 2000;
  const uint32_t counters = AllocateWords({0, 0, 0});
  std::atomic<bool> failed = false;
  std::vector<std::thread> threads;
  for (int n = 0; n < kThreads; ++n) {
    threads.emplace_back([&, n] {
      test::GuestThread thread(program_);
      // Each thread sorts in its own block; only the counters are shared.
      const uint32_t words = Allocate(64);
      for (int round = 0; round < kRounds; ++round) {
        thread.Call(kIncrement, {counters});
        thread.Call(kCountInSection, {counters + 4});
        // In an interrupt callback too.
        const uint64_t arguments[] = {counters + 4};
        // Odd threads count a second time per round, which is three of the six: 12000 + 6000 =
        // 18000, the 3 / 2 below.
        if (n % 2) {
          program_.dispatcher.ExecuteInterrupt(thread.state(), kCountInSection, arguments, 1);
        }
        // 7 and 16 have no common factor, so the values are 0 to 15 in some order, and after
        // sorting word i must hold i.
        for (int i = 0; i < 16; ++i) Words(words)[i] = (i * 7 + round) % 16;
        thread.Call(kSort, {words, words + 64, kCompareWords});
        for (uint32_t i = 0; i < 16; ++i) failed = failed || Words(words)[i] != i;
        failed = failed || thread.Call(kTry, {kThrow, 3}) != 77;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_FALSE(failed);
  EXPECT_EQ(Words(counters)[0], uint32_t{kThreads * kRounds});
  EXPECT_EQ(Words(counters)[1], uint32_t{kThreads * kRounds * 3 / 2});
  // No section may still be held, even though jumps and interrupt callbacks ran in between.
  EXPECT_EQ(GlobalMutex().depth(), 0u);
}

TEST_F(GuestCodeTest, SectionsNestAndKeepOthersOut) {
  PPCContext& ctx = thread_.context();
  EXPECT_EQ(guest::ReadGuestMsr(), 0x8000u);
  guest::DisableGuestInterrupts(ctx);
  EXPECT_EQ(guest::ReadGuestMsr(), 0u);
  guest::DisableGuestInterrupts(ctx);
  // Starts at 1, which is neither of the two states that the test expects to read.
  std::atomic<uint64_t> seen = 1;
  // Reading the state waits while another thread is inside a section, so this thread can store its
  // result only after the outermost restore.
  std::thread other([&] { seen = guest::ReadGuestMsr(); });
  // Restores the state that the inner disable found, which was already disabled. The section
  // therefore stays closed until 0x8000 is restored.
  guest::RestoreGuestInterrupts(ctx, 0);
  EXPECT_EQ(guest::ReadGuestMsr(), 0u);
  EXPECT_EQ(seen, 1u);
  guest::RestoreGuestInterrupts(ctx, 0x8000);
  EXPECT_EQ(ctx.msr, 0x8000u);
  other.join();
  EXPECT_EQ(seen, 0x8000u);
}

}  // namespace
}  // namespace zub
