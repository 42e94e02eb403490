// Stopping threads in guest code, in the host and on the way between them.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "platform/guest_code.h"
#include "platform/synchronization.h"
#include "platform/threads.h"

namespace {

using platform::GuestMutex;
using platform::HostScope;
using platform::RunGuestCode;

// Created on first use and shared by the tests below and the threads they start.
GuestMutex& Mutex() {
  static GuestMutex mutex;
  return mutex;
}

// Runs a function on a thread that can be stopped.
class TestThread {
 public:
  // The thread starts in the constructor and gets this object's address, so function_ has to be
  // set before the body runs and the object must stay where it is.
  explicit TestThread(std::function<void()> function) : function_(std::move(function)) {
    const auto run = [](LPVOID self) -> DWORD {
      static_cast<TestThread*>(self)->function_();
      // Differs from the 5 that End() gives by default, so a test that expects 5 knows that the
      // termination decided the code and not a normal return.
      return 7;
    };
    handle_ = CreateThread(nullptr, 0, run, this, 0, nullptr);
  }
  ~TestThread() {
    // Waits for the thread, so locals declared before the TestThread outlive what it does with
    // them. A test has to let the function return or call End() first; after End() this wait
    // succeeds at once.
    EXPECT_EQ(WaitForSingleObject(handle_, 10'000), WAIT_OBJECT_0);
    CloseHandle(handle_);
  }

  void Suspend() { EXPECT_NE(SuspendThread(handle_), MAXDWORD); }
  // Answers how often it was suspended.
  DWORD Resume() {
    // The count is the one before the call: 0 means that the thread was not suspended, 1 that it
    // runs again now.
    const DWORD count = ResumeThread(handle_);
    EXPECT_NE(count, MAXDWORD);
    return count;
  }
  DWORD End(DWORD exit_code = 5) {
    EXPECT_TRUE(TerminateThread(handle_, exit_code));
    EXPECT_EQ(WaitForSingleObject(handle_, 10'000), WAIT_OBJECT_0);
    DWORD result = 0;
    GetExitCodeThread(handle_, &result);
    return result;
  }

 private:
  const std::function<void()> function_;
  HANDLE handle_;
};

// Has no time limit: a value that is not reached hangs the test.
void WaitFor(const std::atomic<int>& value, int least) {
  while (value < least) SwitchToThread();
}

void ExpectStill(const std::atomic<int>& value) {
  const int before = value;
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(value, before);
}

// Host code as guest code calls it.
void HostCall(std::atomic<int>& calls) {
  // Lasts until the function returns, so the increment is host code and the way back leads into
  // guest code.
  HostScope host;
  ++calls;
}

TEST(GuestCode, SuspendedThreadsRunNoGuestInstruction) {
  std::atomic<int> spins{0};
  std::atomic<int> calls{0};
  std::atomic<bool> done{false};
  TestThread spinner([&] {
    EXPECT_TRUE(RunGuestCode([&] {
      while (!done) ++spins;
    }));
  });
  TestThread caller([&] {
    EXPECT_TRUE(RunGuestCode([&] {
      while (!done) HostCall(calls);
    }));
  });
  for (int i = 0; i < 5; ++i) {
    spinner.Suspend();
    caller.Suspend();
    // The count goes to 2 and the one Resume() brings it to 1, so the caller has to stay stopped
    // until the second Resume() below.
    caller.Suspend();
    caller.Resume();
    ExpectStill(spins);
    ExpectStill(calls);
    // Read while both threads are stopped, so that one more than this can come only from running
    // on after the resume.
    const int spins_before = spins;
    const int calls_before = calls;
    spinner.Resume();
    caller.Resume();
    WaitFor(spins, spins_before + 1);
    WaitFor(calls, calls_before + 1);
  }
  // Has to come before the destructors of the two threads, which wait for the loops to end.
  done = true;
}

TEST(GuestCode, WaitsOfSuspendedThreadsKeepTheirPlace) {
  const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  std::atomic<int> host{0};
  std::atomic<int> guest{0};
  {
    TestThread thread([&] {
      EXPECT_TRUE(RunGuestCode([&] {
        // The inner function bounds the host scope: it ends after host = 2 and before guest = 1,
        // so the suspended thread is caught on its way back.
        [&] {
          HostScope scope;
          host = 1;
          EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_OBJECT_0);
          host = 2;
        }();
        guest = 1;
      }));
    });
    WaitFor(host, 1);
    thread.Suspend();
    // The wait in the host takes the event although its thread is suspended, and host code goes on
    // to 2. Guest code has to stay at 0 until the resume.
    SetEvent(event);
    WaitFor(host, 2);
    ExpectStill(guest);
    EXPECT_EQ(guest, 0);
    thread.Resume();
  }
  EXPECT_EQ(guest, 1);
  CloseHandle(event);
}

TEST(GuestCode, HoldersOfTheMutexStopWhenTheyGiveItBack) {
  std::atomic<int> steps{0};
  std::atomic<int> free_steps{0};
  std::atomic<bool> done{false};
  TestThread thread([&] {
    EXPECT_TRUE(RunGuestCode([&] {
      while (!done) {
        Mutex().lock();
        // Locked twice, so the inner unlock does not yet free the mutex. A thread that stopped
        // there would leave the mutex held and block the test's own lock().
        Mutex().lock();
        for (int i = 0; i < 1000; ++i) ++steps;
        Mutex().unlock();
        Mutex().unlock();
        ++free_steps;
      }
    }));
  });
  for (int i = 0; i < 200; ++i) {
    // Makes the thread finish rounds between suspensions: at i = 3 it has unlocked three times,
    // and steps has reached at least 3000.
    WaitFor(free_steps, i);
    thread.Suspend();
    Mutex().lock();
    // Steps grows by 1000 within one hold, so whoever gets the mutex sees a whole number of
    // rounds.
    EXPECT_EQ(steps % 1000, 0);
    Mutex().unlock();
    thread.Resume();
  }
  done = true;
}

TEST(GuestCode, SuspendersWaitOnlyWhileTheirRequestStands) {
  std::atomic<int> holds{0};
  std::atomic<bool> done{false};
  TestThread holder([&] {
    EXPECT_TRUE(RunGuestCode([&] {
      Mutex().lock();
      holds = 1;
      while (!done) continue;
      Mutex().unlock();
    }));
  });
  WaitFor(holds, 1);
  // Needs a thread of its own, since Suspend() does not come back while the holder keeps the mutex
  // and the request stands.
  std::jthread suspender([&] { holder.Suspend(); });
  while (holder.Resume() == 0) SwitchToThread();
  suspender.join();
  done = true;
}

TEST(GuestCode, ThreadsEndWhereverTheyAre) {
  const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  std::atomic<int> begun{0};
  std::atomic<int> destroyed{0};
  const auto in_guest = [&](auto body) {
    // The body is copied because the parameter is gone when the thread runs; begun lives in the
    // test and is shared.
    return [&begun, body] {
      // False tells that the thread was ended inside. The call still returns, so the host frames
      // around it finish in the normal way.
      EXPECT_FALSE(RunGuestCode([&] {
        ++begun;
        body();
      }));
      EXPECT_TRUE(platform::IsEnding());
      EXPECT_FALSE(RunGuestCode([] { ADD_FAILURE() << "it runs guest code again"; }));
    };
  };
  const auto spin = [] {
    // Makes no call and takes no lock, so ending has to interrupt plain running code. The volatile
    // counter keeps the loop from being optimized away.
    for (volatile int i = 0;;) i = i + 1;
  };

  std::vector<std::function<void()>> cases;
  cases.push_back(in_guest(spin));
  cases.push_back(in_guest([&] {
    HostScope host;
    // Nobody sets the event, so the wait can come back only because the thread is being ended.
    EXPECT_EQ(WaitForSingleObject(event, INFINITE), WAIT_FAILED);
  }));
  cases.push_back(in_guest([&] {
    HostScope host;
    // A system call that nobody ends but the signal.
    while (!platform::IsEnding()) pause();
  }));
  cases.push_back(in_guest([&] {
    // Never unlocked here; the try_lock() after the case shows that ending gives it back.
    Mutex().lock();
    spin();
  }));
  // Guest code that the host has called for guest code, under the host's hold of the mutex.
  cases.push_back(in_guest([&] {
    HostScope host;
    const std::lock_guard lock(Mutex());
    // Its destructor shows that the host frame between two runs of guest code is left properly and
    // not dropped.
    struct Counted {
      std::atomic<int>& count;
      ~Counted() { ++count; }
    } counted{destroyed};
    EXPECT_FALSE(RunGuestCode([&] {
      Mutex().lock();
      spin();
    }));
    // The host's guard made the depth 1 and the guest's lock made it 2. Ending drops the guest's
    // hold alone, and the guard still has its own to release.
    EXPECT_EQ(Mutex().depth(), 1u);
  }));

  for (size_t i = 0; i < cases.size(); ++i) {
    SCOPED_TRACE(i);
    begun = 0;
    TestThread thread(cases[i]);
    WaitFor(begun, 1);
    // Begun is raised before the body, so this gives the thread time to get into its loop or wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(thread.End(), 5u);
    ASSERT_TRUE(Mutex().try_lock());
    Mutex().unlock();
  }
  EXPECT_EQ(destroyed, 1);

  // One that waits for the mutex does not need it to end; a suspended one ends too.
  Mutex().lock();
  TestThread waiter(in_guest([] { Mutex().lock(); }));
  TestThread suspended(in_guest(spin));
  // The last case left begun at 1, and these two threads add one each.
  WaitFor(begun, 3);
  suspended.Suspend();
  // The test itself holds the mutex until after both have ended.
  EXPECT_EQ(waiter.End(), 5u);
  EXPECT_EQ(suspended.End(), 5u);
  Mutex().unlock();
  CloseHandle(event);
}

// Its host frames give it back when they return.
TEST(GuestCode, AThreadThatEndsWhileItYieldsTheMutexGetsItBack) {
  std::atomic<int> held{0};
  TestThread thread([&] {
    RunGuestCode([&] {
      Mutex().lock();
      HostScope host;
      // The second hold after the guest's own. Yield() has to give up both, or the other thread
      // could not get in.
      const std::lock_guard lock(Mutex());
      ++held;
      while (!platform::IsEnding()) Mutex().Yield();
      EXPECT_EQ(Mutex().depth(), 2u);
    });
  });
  WaitFor(held, 1);
  std::thread holder([&] {
    const std::lock_guard lock(Mutex());
    ++held;
    // Keeps the mutex long enough for End() to reach the thread while it is without it.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  });
  // The second count is made under the mutex, so the first thread has yielded by then.
  WaitFor(held, 2);
  EXPECT_EQ(thread.End(), 5u);
  holder.join();
  ASSERT_TRUE(Mutex().try_lock());
  Mutex().unlock();
}

TEST(GuestCode, JumpsOutOfHostFramesLandInTheGuest) {
  std::atomic<int> spins{0};
  TestThread thread([&] {
    EXPECT_FALSE(RunGuestCode([&] {
      jmp_buf place;
      platform::GuestFrame* const innermost = platform::InnermostGuestFrame();
      if (_setjmp(place) == 0) {
        HostScope host;
        // Jumps from the inner guest code to _setjmp, which then answers 1, and so past the normal
        // end of both the inner call and the host scope.
        RunGuestCode([&] { _longjmp(place, 1); });
      }
      // Hands back the frame noted before the jump, so that the thread counts as being in that
      // guest code again. Suspending and ending it below depend on this.
      platform::ReturnToGuestCode(innermost);
      for (;;) ++spins;
    }));
  });
  WaitFor(spins, 1);
  thread.Suspend();
  ExpectStill(spins);
  EXPECT_EQ(thread.End(), 5u);
}

TEST(GuestCode, StopsUnderStress) {
  constexpr int kThreads = 6;
  std::atomic<int> work{0};
  // Not atomic: the mutex guards it, and the test reads it when all threads are suspended.
  int guarded = 0;
  std::vector<std::unique_ptr<TestThread>> threads;
  for (int i = 0; i < kThreads; ++i) {
    // On the heap, since each thread keeps its object's address while the vector grows.
    threads.push_back(std::make_unique<TestThread>([&] {
      EXPECT_FALSE(RunGuestCode([&] {
        for (;;) {
          HostCall(work);
          Mutex().lock();
          ++guarded;
          // Others may take the mutex in the middle of a round, and the host scope ends before the
          // second increment.
          [] {
            HostScope host;
            Mutex().Yield();
          }();
          ++guarded;
          Mutex().unlock();
        }
      }));
    }));
  }
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    // Both may be the same thread; its count then goes to 2 and back to 0.
    TestThread& first = *threads[random() % kThreads];
    TestThread& second = *threads[random() % kThreads];
    first.Suspend();
    second.Suspend();
    first.Resume();
    second.Resume();
  }
  for (const auto& thread : threads) thread->Suspend();
  const int before = work;
  const int guarded_before = guarded;
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(work, before);
  EXPECT_EQ(guarded, guarded_before);
  for (const auto& thread : threads) EXPECT_EQ(thread->End(), 5u);
  Mutex().lock();
  EXPECT_EQ(Mutex().depth(), 1u);
}

}  // namespace
