// What can be asked of threads, whoever made them.

#include "platform/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <string>
#include <thread>

#include "platform/guest_code.h"
#include "platform/synchronization.h"

namespace {

// Gives the thread a stack of 1 MiB. A failed creation is reported, but the handle is still
// returned.
HANDLE Start(LPTHREAD_START_ROUTINE routine, LPVOID parameter = nullptr, DWORD flags = 0) {
  const HANDLE thread = CreateThread(nullptr, 1 << 20, routine, parameter, flags, nullptr);
  EXPECT_TRUE(thread);
  return thread;
}

// Uses the handle up: it waits for the end, reads the code and closes the handle, so callers must
// not touch it afterwards.
DWORD ExitCodeOf(HANDLE thread) {
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  DWORD exit_code = 0;
  EXPECT_TRUE(GetExitCodeThread(thread, &exit_code));
  EXPECT_TRUE(CloseHandle(thread));
  return exit_code;
}

TEST(Threads, StartSuspendedAndTellTheirExitCode) {
  std::atomic<bool> ran{false};
  const auto routine = [](LPVOID ran) -> DWORD {
    *static_cast<std::atomic<bool>*>(ran) = true;
    return 42;
  };
  const HANDLE thread = Start(routine, &ran, CREATE_SUSPENDED);
  // Both calls answer the count before them. Creation made it 1, this makes it 2, and the next
  // resume answers 2 and leaves 1, so the routine still must not run.
  EXPECT_EQ(SuspendThread(thread), 1u);
  EXPECT_EQ(ResumeThread(thread), 2u);
  EXPECT_EQ(WaitForSingleObject(thread, 10), WAIT_TIMEOUT);
  EXPECT_FALSE(ran);
  DWORD exit_code = 0;
  EXPECT_TRUE(GetExitCodeThread(thread, &exit_code));
  EXPECT_EQ(exit_code, STILL_ACTIVE);
  EXPECT_EQ(ResumeThread(thread), 1u);
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  EXPECT_TRUE(ran);
  // A thread that has ended can no longer be suspended, though its handle still gives the exit
  // code.
  EXPECT_EQ(SuspendThread(thread), MAXDWORD);
  EXPECT_EQ(ExitCodeOf(thread), 42u);
}

TEST(Threads, EndWithoutWaitingAnyMore) {
  const auto wait = [](LPVOID) -> DWORD {
    SleepEx(INFINITE, FALSE);
    EXPECT_TRUE(platform::IsEnding());
    // Would last for ever on a thread that runs, since its own handle is signaled only at its end.
    // An ending thread has its waits refused instead.
    EXPECT_EQ(WaitForSingleObject(GetCurrentThread(), INFINITE), WAIT_FAILED);
    return 1;
  };
  const HANDLE waiting = Start(wait);
  const HANDLE never_started = Start(wait, nullptr, CREATE_SUSPENDED);
  SleepEx(10, FALSE);
  for (const HANDLE thread : {waiting, never_started}) {
    EXPECT_TRUE(TerminateThread(thread, 9));
    // A second termination succeeds but changes nothing: the code stays 9. Neither does the 1 that
    // the routine returns replace it.
    EXPECT_TRUE(TerminateThread(thread, 10));
    EXPECT_EQ(ExitCodeOf(thread), 9u);
  }
  const auto end_itself = [](LPVOID) -> DWORD {
    TerminateThread(GetCurrentThread(), 3);
    return 1;
  };
  EXPECT_EQ(ExitCodeOf(Start(end_itself)), 3u);
}

TEST(Threads, ComeAndGoByTheThousand) {
  for (int i = 0; i < 1000; ++i) {
    // The thread reads i through a pointer, which works because ExitCodeOf() waits for its end
    // before the loop changes i.
    ASSERT_EQ(ExitCodeOf(Start([](LPVOID i) -> DWORD { return *static_cast<int*>(i); }, &i)),
              static_cast<DWORD>(i));
  }
}

TEST(Threads, KeepPriorityAffinityAndName) {
  EXPECT_EQ(GetThreadPriority(GetCurrentThread()), THREAD_PRIORITY_NORMAL);
  EXPECT_TRUE(SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_HIGHEST));
  EXPECT_EQ(GetThreadPriority(GetCurrentThread()), THREAD_PRIORITY_HIGHEST);
  // Not one of the levels that Windows defines, so it is refused.
  EXPECT_FALSE(SetThreadPriority(GetCurrentThread(), 3));

  DWORD_PTR process = 0;
  DWORD_PTR system = 0;
  ASSERT_TRUE(GetProcessAffinityMask(GetCurrentProcess(), &process, &system));
  EXPECT_EQ(process & ~system, 0u);
  // Keeps the lowest set bit: 0b1100 gives 0b0100.
  const DWORD_PTR lowest = process & -process;
  // Answers the mask before. An empty mask is refused with 0, and the query below shows that the
  // single processor stays.
  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), lowest), process);
  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), 0), 0u);
  GROUP_AFFINITY affinity{};
  EXPECT_TRUE(GetThreadGroupAffinity(GetCurrentThread(), &affinity));
  EXPECT_EQ(affinity.Mask, lowest);
  // Setting the mask of the process also widens that of its threads again.
  EXPECT_TRUE(SetProcessAffinityMask(GetCurrentProcess(), process));
  EXPECT_TRUE(GetThreadGroupAffinity(GetCurrentThread(), &affinity));
  EXPECT_EQ(affinity.Mask, process);

  // 16 bytes: the last character does not fit whole.
  EXPECT_EQ(SetThreadDescription(GetCurrentThread(), u"Guest thread 1\u00E9"), 0);
  std::string name;
  std::getline(std::ifstream("/proc/thread-self/comm"), name);
  // Linux keeps 15 bytes of a name. The 14 plain ones fit, but only half of the two-byte last
  // character would, so it is left out whole.
  EXPECT_EQ(name, "Guest thread 1");
}

TEST(Threads, HaveSlotsOfTheirOwn) {
  const DWORD index = TlsAlloc();
  ASSERT_NE(index, TLS_OUT_OF_INDEXES);
  int value;
  EXPECT_TRUE(TlsSetValue(index, &value));
  std::jthread([&] { EXPECT_EQ(TlsGetValue(index), nullptr); }).join();
  EXPECT_EQ(TlsGetValue(index), &value);
  EXPECT_TRUE(TlsFree(index));
  EXPECT_FALSE(TlsFree(index));
  // The freed index comes back, which makes this the place where an old value would show.
  EXPECT_EQ(TlsAlloc(), index);
  EXPECT_EQ(TlsGetValue(index), nullptr) << "a new slot holds what an old one left";
}

#ifndef __SANITIZE_THREAD__  // which knows only stacks that it has been told of
TEST(Threads, SwitchBetweenFibers) {
  struct State {
    LPVOID thread;
    std::string steps;
  } state;
  state.thread = ConvertThreadToFiber(nullptr);
  ASSERT_TRUE(state.thread);
  // The thread is a fiber already.
  EXPECT_FALSE(ConvertThreadToFiber(nullptr));
  const auto routine = [](LPVOID parameter) {
    State& state = *static_cast<State*>(parameter);
    for (;;) {
      state.steps += 'f';
      // The next switch to this fiber goes on from here, into another turn of the loop. The
      // routine must not return, as that would end the thread.
      SwitchToFiber(state.thread);
    }
  };
  const LPVOID fiber = CreateFiber(0, routine, &state);
  for (int i = 0; i < 3; ++i) {
    state.steps += 't';
    SwitchToFiber(fiber);
  }
  // Each of the three turns adds one t before the switch and one f in the fiber.
  EXPECT_EQ(state.steps, "tftftf");
  DeleteFiber(fiber);
  EXPECT_TRUE(ConvertFiberToThread());
  EXPECT_FALSE(ConvertFiberToThread());
}

TEST(Threads, EndWithTheirFibersRoutine) {
  // Static, because the routine captures nothing and the test still needs both fibers after the
  // thread has ended.
  static LPVOID fibers[2];
  const auto routine = [](LPVOID) -> DWORD {
    fibers[0] = ConvertThreadToFiber(nullptr);
    fibers[1] = CreateFiber(
        0, [](LPVOID) {}, nullptr);
    // This fiber's routine returns at once, and that ends the whole thread: the return below is
    // not reached.
    SwitchToFiber(fibers[1]);
    return 1;
  };
  const HANDLE thread = CreateThread(nullptr, 0, routine, nullptr, 0, nullptr);
  EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
  CloseHandle(thread);
  // Both are deleted from another thread, the one that the ended thread was converted to as well.
  for (const LPVOID fiber : fibers) DeleteFiber(fiber);
}
#endif

}  // namespace
