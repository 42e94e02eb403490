// The wait engine: what each object gives to whom, and that nothing is lost or taken in part.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <random>
#include <thread>
#include <vector>

#include "platform/error.h"
#include "platform/synchronization.h"
#include "platform/threads.h"
#include "platform/time.h"

namespace {

using Clock = std::chrono::steady_clock;

// Closes its handle.
class Handle {
 public:
  // Null means that the object could not be created, which fails the test here and not at a later
  // wait.
  explicit Handle(HANDLE handle) : handle_(handle) { EXPECT_TRUE(handle); }
  ~Handle() { CloseHandle(handle_); }
  // A copy would close the same handle a second time.
  Handle(const Handle&) = delete;
  operator HANDLE() const { return handle_; }  // NOLINT: stands for it

 private:
  const HANDLE handle_;
};

HANDLE ManualEvent(bool set = false) { return CreateEventW(nullptr, TRUE, set, nullptr); }
HANDLE AutoEvent(bool set = false) { return CreateEventW(nullptr, FALSE, set, nullptr); }

// With the default of 0 it only looks and takes, without sleeping.
DWORD WaitAny(std::initializer_list<HANDLE> objects, DWORD milliseconds = 0) {
  return WaitForMultipleObjects(objects.size(), objects.begin(), FALSE, milliseconds);
}
DWORD WaitAll(std::initializer_list<HANDLE> objects, DWORD milliseconds = 0) {
  return WaitForMultipleObjects(objects.size(), objects.begin(), TRUE, milliseconds);
}

// Gives the other threads time to fall asleep in their waits. Tests hold whether they did or not.
void LetOthersWait() { std::this_thread::sleep_for(std::chrono::milliseconds(20)); }

TEST(Waits, EventsGiveThemselvesToOneOrToAll) {
  const Handle manual(ManualEvent(true));
  const Handle automatic(AutoEvent(true));
  EXPECT_EQ(WaitForSingleObject(manual, 0), WAIT_OBJECT_0);
  // A manual event stays set after a wait, while the automatic one below is used up by its first.
  EXPECT_EQ(WaitForSingleObject(manual, 0), WAIT_OBJECT_0);
  // Looks at the state without taking it: the wait after it still succeeds.
  EXPECT_TRUE(platform::IsSignaled(automatic));
  EXPECT_EQ(WaitForSingleObject(automatic, 0), WAIT_OBJECT_0);
  EXPECT_FALSE(platform::IsSignaled(automatic));
  EXPECT_EQ(WaitForSingleObject(automatic, 0), WAIT_TIMEOUT);

  const auto start = Clock::now();
  EXPECT_EQ(WaitForSingleObject(automatic, 30), WAIT_TIMEOUT);
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(30));
}

TEST(Waits, PulseReleasesOnlyWhoWaits) {
  constexpr int kThreads = 3;
  for (const bool manual : {false, true}) {
    const Handle event(CreateEventW(nullptr, manual, FALSE, nullptr));
    // Counts the threads that wait. Each releases it in the same step in which it begins to wait
    // for the event, so after three takes all of them can be reached by the pulse.
    const Handle waiting(CreateSemaphoreW(nullptr, 0, kThreads, nullptr));
    std::atomic<int> released{0};
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&] {
        EXPECT_EQ(SignalObjectAndWait(waiting, event, INFINITE, FALSE), WAIT_OBJECT_0);
        ++released;
      });
    }
    for (int i = 0; i < kThreads; ++i) WaitForSingleObject(waiting, INFINITE);
    EXPECT_TRUE(PulseEvent(event));
    const int expected = manual ? kThreads : 1;
    while (released < expected) SwitchToThread();
    // Gives a thread that was wrongly released time to be counted.
    SleepEx(5, FALSE);
    EXPECT_EQ(released, expected);
    // The pulse leaves the event unset, even a manual one. The loop after this sets it until the
    // remaining threads are through.
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
    while (released != kThreads) SetEvent(event);
  }
}

TEST(Waits, SemaphoresRefuseWhatExceedsTheirMaximum) {
  const Handle semaphore(CreateSemaphoreW(nullptr, 1, 3, nullptr));
  LONG previous = -1;
  // The count is 1, and 3 more would make 4 where 3 are allowed. The call is refused as a whole,
  // and previous keeps its -1.
  EXPECT_FALSE(ReleaseSemaphore(semaphore, 3, &previous));
  EXPECT_EQ(GetLastError(), ERROR_TOO_MANY_POSTS);
  EXPECT_EQ(previous, -1);
  EXPECT_FALSE(ReleaseSemaphore(semaphore, 0, nullptr));
  // 1 and 2 make exactly the maximum of 3, which the three waits below then take.
  EXPECT_TRUE(ReleaseSemaphore(semaphore, 2, &previous));
  EXPECT_EQ(previous, 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(WaitForSingleObject(semaphore, 0), WAIT_OBJECT_0);
  EXPECT_EQ(WaitForSingleObject(semaphore, 0), WAIT_TIMEOUT);
  EXPECT_FALSE(CreateSemaphoreW(nullptr, 2, 1, nullptr));
}

TEST(Waits, MutexesBelongToTheirThread) {
  const Handle mutex(CreateMutexW(nullptr, TRUE, nullptr));
  // Created as owned, so this is a second hold by the same thread. It takes two releases to free
  // it, and the third fails.
  EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0);
  std::jthread([&] {
    // Neither taking nor releasing works from a thread that is not the owner.
    EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_TIMEOUT);
    EXPECT_FALSE(ReleaseMutex(mutex));
    EXPECT_EQ(GetLastError(), ERROR_NOT_OWNER);
  }).join();
  EXPECT_TRUE(ReleaseMutex(mutex));
  EXPECT_TRUE(ReleaseMutex(mutex));
  EXPECT_FALSE(ReleaseMutex(mutex));

  // Whose owner has ended goes to the next one, who is told.
  const Handle event(ManualEvent());
  // The thread ends without releasing what it took.
  std::jthread([&] { WaitForSingleObject(mutex, INFINITE); }).join();
  // The event is unset, so the mutex at index 1 answers. The caller owns it now although it was
  // abandoned, and has to release it.
  EXPECT_EQ(WaitAny({event, mutex}), WAIT_ABANDONED_0 + 1);
  EXPECT_TRUE(ReleaseMutex(mutex));
  // The abandonment is told once; after a proper release the mutex answers as usual.
  EXPECT_EQ(WaitForSingleObject(mutex, 0), WAIT_OBJECT_0);
  EXPECT_TRUE(ReleaseMutex(mutex));
}

TEST(Waits, ForSeveralTakeOneOrAllOfThem) {
  const Handle first(AutoEvent());
  const Handle second(AutoEvent(true));
  const Handle third(CreateSemaphoreW(nullptr, 1, 1, nullptr));
  // The first is unset, so the wait must leave the other two alone. The next line takes both to
  // prove it.
  EXPECT_EQ(WaitAll({first, second, third}), WAIT_TIMEOUT);
  EXPECT_EQ(WaitAll({second, third}), WAIT_OBJECT_0) << "the wait before took something";
  EXPECT_EQ(WaitAny({first, second, third}), WAIT_TIMEOUT);
  SetEvent(second);
  ReleaseSemaphore(third, 1, nullptr);
  // Two are ready and the lower index wins. The third is not touched, and so is there for the next
  // wait.
  EXPECT_EQ(WaitAny({first, second, third}), WAIT_OBJECT_0 + 1);
  EXPECT_EQ(WaitAny({first, second, third}), WAIT_OBJECT_0 + 2);

  // A waiter that cannot get everything leaves the rest to others.
  std::jthread waiter([&] { EXPECT_EQ(WaitAll({first, second}, INFINITE), WAIT_OBJECT_0); });
  LetOthersWait();
  SetEvent(second);
  // The waiter wants both events and may not keep the second while the first is missing, so it can
  // be taken from under it here.
  EXPECT_EQ(WaitForSingleObject(second, 0), WAIT_OBJECT_0);
  SetEvent(first);
  // Now both are set together and the waiter can finish. It is joined before the handles are
  // closed, as it was declared after them.
  SetEvent(second);

  // Waiting for all does not allow the same object twice.
  EXPECT_EQ(WaitAll({first, first}), WAIT_FAILED);
  // One handle more than a single wait may name; none at all and a null handle are refused too.
  const std::vector<HANDLE> many(MAXIMUM_WAIT_OBJECTS + 1, third);
  EXPECT_EQ(WaitForMultipleObjects(many.size(), many.data(), FALSE, 0), WAIT_FAILED);
  EXPECT_EQ(WaitForMultipleObjects(0, many.data(), FALSE, 0), WAIT_FAILED);
  EXPECT_EQ(WaitForSingleObject(nullptr, 0), WAIT_FAILED);
}

TEST(Waits, SignalAndWaitAreOneStep) {
  // Two threads hand a token to and fro by pulses, which are lost on a thread that does not wait.
  constexpr int kRounds = 2000;
  const Handle ping(AutoEvent());
  const Handle pong(AutoEvent());
  std::jthread other([&] {
    WaitForSingleObject(ping, INFINITE);
    for (int i = 0; i < kRounds; ++i) {
      // Lost unless the main thread waits for pong already, so setting ping and starting that wait
      // must not come apart. A gap between them would show as a timeout of 10 seconds.
      PulseEvent(pong);
      WaitForSingleObject(ping, INFINITE);
    }
    // Answers the last of the 2001 signals. The 2000 before it are answered by pulses.
    SetEvent(pong);
  });
  for (int i = 0; i <= kRounds; ++i) {
    ASSERT_EQ(SignalObjectAndWait(ping, pong, 10'000, FALSE), WAIT_OBJECT_0) << i;
  }

  const Handle full(CreateSemaphoreW(nullptr, 1, 1, nullptr));
  // The semaphore is full, so the signal fails and no wait takes place, although the event is set.
  EXPECT_EQ(SignalObjectAndWait(full, Handle(ManualEvent(true)), 0, FALSE), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_TOO_MANY_POSTS);
}

TEST(Waits, QueuedCallsRunInAlertableWaitsAlone) {
  // Calls run on the thread they were queued to, and the functions capture nothing, so a list per
  // thread collects them.
  static thread_local std::vector<ULONG_PTR> calls;
  const Handle event(AutoEvent());
  const auto call = [](ULONG_PTR data) {
    calls.push_back(data);
    if (data == 2) {
      // Queued while the second call runs, and still run by the same wait: the list below ends
      // with 3.
      QueueUserAPC([](ULONG_PTR more) { calls.push_back(more); }, GetCurrentThread(), 3);
    }
  };
  QueueUserAPC(call, GetCurrentThread(), 1);
  QueueUserAPC(call, GetCurrentThread(), 2);
  EXPECT_EQ(WaitForSingleObjectEx(event, 0, FALSE), WAIT_TIMEOUT);
  SetEvent(event);
  EXPECT_EQ(WaitForSingleObjectEx(event, 0, TRUE), WAIT_OBJECT_0) << "the object comes first";
  EXPECT_TRUE(calls.empty());
  EXPECT_EQ(SleepEx(0, TRUE), WAIT_IO_COMPLETION);
  EXPECT_EQ(calls, (std::vector<ULONG_PTR>{1, 2, 3}));
  // The queue is empty now, so the sleep ends in the ordinary way.
  EXPECT_EQ(SleepEx(0, TRUE), 0u);

  // One that comes during the wait ends it; what the thread never ran runs at its end.
  static std::atomic<int> total{0};
  const auto count = [](ULONG_PTR) { ++total; };
  std::atomic<int> step{0};
  const Handle thread(CreateThread(
      nullptr, 0,
      [](LPVOID step) -> DWORD {
        // Nobody else knows this event, so only the queued call can end the wait.
        EXPECT_EQ(WaitForSingleObjectEx(Handle(ManualEvent()), INFINITE, TRUE), WAIT_IO_COMPLETION);
        auto& value = *static_cast<std::atomic<int>*>(step);
        value = 1;
        while (value != 2) SwitchToThread();
        return 0;
      },
      &step, 0, nullptr));
  // The outcome is the same if the call arrives before the wait has begun.
  LetOthersWait();
  EXPECT_TRUE(QueueUserAPC(count, thread, 0));
  while (step != 1) SwitchToThread();
  // The thread spins in code that is not alertable until step is 2 and then returns, so this call
  // is left for its end.
  EXPECT_TRUE(QueueUserAPC(count, thread, 0));
  step = 2;
  WaitForSingleObject(thread, INFINITE);
  EXPECT_EQ(total, 2);
  // A thread that has ended takes no more calls.
  EXPECT_FALSE(QueueUserAPC(count, thread, 0));
}

// Negative times count from now, in units of 100 nanoseconds: 20 milliseconds give -200,000.
LARGE_INTEGER In(int64_t milliseconds) { return {.QuadPart = -milliseconds * 10'000}; }

TEST(Waits, TimersSignalAndCallTheThreadThatSetThem) {
  static std::atomic<int> calls{0};
  const auto routine = [](LPVOID argument, DWORD low, DWORD high) {
    EXPECT_EQ(*static_cast<DWORD*>(argument), GetCurrentThreadId());
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    // The two halves form the time at which the timer was signaled, which cannot lie after the
    // present.
    EXPECT_LE((uint64_t{high} << 32 | low),
              (uint64_t{now.dwHighDateTime} << 32 | now.dwLowDateTime));
    ++calls;
  };
  DWORD id = GetCurrentThreadId();
  const Handle timer(CreateWaitableTimerW(nullptr, FALSE, nullptr));
  // Far enough away not to come during the test; setting the timer again replaces it.
  LARGE_INTEGER due = In(1'000'000);
  ASSERT_TRUE(SetWaitableTimer(timer, &due, 0, routine, &id, FALSE));
  EXPECT_EQ(WaitForSingleObject(timer, 0), WAIT_TIMEOUT);
  due = In(20);
  const auto start = Clock::now();
  ASSERT_TRUE(SetWaitableTimer(timer, &due, 0, routine, &id, FALSE));
  EXPECT_EQ(WaitForSingleObject(timer, INFINITE), WAIT_OBJECT_0);
  EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(20));
  EXPECT_EQ(WaitForSingleObject(timer, 0), WAIT_TIMEOUT);
  // The signal has been taken, but no wait was alertable, so the call is still queued. The sleep
  // below runs it.
  EXPECT_EQ(calls, 0);
  EXPECT_EQ(SleepEx(10'000, TRUE), WAIT_IO_COMPLETION);
  EXPECT_EQ(calls, 1);

  // Again and again, and what was not delivered is taken back.
  due = In(1);
  ASSERT_TRUE(SetWaitableTimer(timer, &due, 1, routine, &id, FALSE));
  // Three periods pass in waits that run no calls. Cancelling removes what they queued, so the
  // sleep finds nothing and calls stays 1.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(WaitForSingleObject(timer, 10'000), WAIT_OBJECT_0);
  EXPECT_TRUE(CancelWaitableTimer(timer));
  EXPECT_EQ(SleepEx(5, TRUE), 0u);
  EXPECT_EQ(calls, 1);

  // A system time that has passed; setting it clears the signal before.
  FILETIME now;
  GetSystemTimeAsFileTime(&now);
  // Positive times are absolute system times, so this one is due as soon as it is set.
  due = {.QuadPart = static_cast<int64_t>(uint64_t{now.dwHighDateTime} << 32 | now.dwLowDateTime)};
  ASSERT_TRUE(SetWaitableTimer(timer, &due, 0, nullptr, nullptr, FALSE));
  EXPECT_EQ(WaitForSingleObject(timer, 10'000), WAIT_OBJECT_0);
}

// Threads take and give back tokens that lie in objects of all kinds, and queue calls to each
// other. A token that is lost or taken twice, a call that never runs and a thread that is never
// woken show.
class Stress {
 public:
  explicit Stress(std::chrono::milliseconds duration) : end_(Clock::now() + duration) {
    // The other objects are created with their tokens in them, while a new timer is unset and has
    // to be given its token.
    GiveBack(kTimer);
  }

  void Run() {
    for (HANDLE& thread : threads_) {
      const auto work = [](LPVOID self) -> DWORD {
        static_cast<Stress*>(self)->Work();
        return 0;
      };
      // Suspended, because workers pick any entry of threads_ to queue calls to. All handles have
      // to be stored before the first one runs.
      thread = CreateThread(nullptr, 0, work, this, CREATE_SUSPENDED, nullptr);
    }
    for (const HANDLE thread : threads_) ResumeThread(thread);
    EXPECT_EQ(WaitForMultipleObjects(kThreads, threads_, TRUE, INFINITE), WAIT_OBJECT_0);
    for (const HANDLE thread : threads_) CloseHandle(thread);
    // Holds only after all threads have ended, since calls left in a queue run at the end of their
    // thread.
    EXPECT_EQ(calls_run_, calls_queued_);

    // Takes one token of each kind, and the loop takes the other two of the semaphore. A lost
    // token hangs or fails here, and one too many shows in the last wait.
    EXPECT_EQ(WaitForMultipleObjects(kKinds, objects_, TRUE, INFINITE), WAIT_OBJECT_0);
    for (LONG i = 1; i < kTokens; ++i) {
      EXPECT_EQ(WaitForSingleObject(semaphore_, 0), WAIT_OBJECT_0);
    }
    EXPECT_EQ(WaitForSingleObject(semaphore_, 0), WAIT_TIMEOUT);
    EXPECT_TRUE(ReleaseMutex(mutex_));
  }

  int64_t rounds() const { return rounds_; }

 private:
  // Indexes objects_ and holders_, so the order has to be that of objects_.
  enum Kind { kEvent, kSemaphore, kMutex, kTimer, kKinds };
  static constexpr LONG kTokens = 3;
  static constexpr int kThreads = 12;
  static constexpr int64_t kLeastRounds = 1000;

  void Work() {
    std::mt19937 random(GetCurrentThreadId());
    // Goes on past the time until all threads together have made 1000 rounds, so that a slow host
    // tests something too.
    while (Clock::now() < end_ || rounds_ < kLeastRounds) {
      if (random() % 4 == 0) QueueCall(threads_[random() % kThreads]);
      // A rotated run of the kinds, so that waits for all name them in every order.
      const int first = random() % kKinds;
      const DWORD count = 1 + random() % kKinds;
      HANDLE wanted[kKinds];
      // With first 3 and count 2 this names the timer and then the event.
      for (DWORD i = 0; i < count; ++i) wanted[i] = objects_[(first + i) % kKinds];
      const bool all = random() % 2;
      // Three of four waits have no limit, the others last 0 or 1 millisecond. No thread keeps a
      // token while it waits, so an endless wait points to a lost token or wakeup.
      const DWORD timeout = random() % 4 ? INFINITE : random() % 2;
      const DWORD result = WaitForMultipleObjectsEx(count, wanted, all, timeout, random() % 2);
      if (result == WAIT_TIMEOUT || result == WAIT_IO_COMPLETION) continue;
      // Indexes lie below count. A failed wait or an abandoned mutex answers more and ends this
      // worker with a failure.
      ASSERT_LT(result, count);
      // A wait for all has taken every object named, one for any just the object at the index it
      // answered.
      const DWORD begin = all ? 0 : result;
      const DWORD stop = all ? count : result + 1;
      for (DWORD i = begin; i < stop; ++i) {
        const int kind = (first + i) % kKinds;
        EXPECT_LE(++holders_[kind], kind == kSemaphore ? kTokens : 1) << kind;
      }
      if (random() % 8 == 0) SwitchToThread();
      for (DWORD i = begin; i < stop; ++i) {
        const int kind = (first + i) % kKinds;
        // Has to come before the token goes back: the next thread could otherwise take it and
        // count itself as a second holder.
        --holders_[kind];
        EXPECT_TRUE(GiveBack(kind));
      }
      ++rounds_;
    }
  }

  void QueueCall(HANDLE thread) {
    const auto count = [](ULONG_PTR self) { ++reinterpret_cast<Stress*>(self)->calls_run_; };
    // Counted only if the thread accepted the call, as one that has ended refuses.
    if (QueueUserAPC(count, thread, reinterpret_cast<ULONG_PTR>(this))) ++calls_queued_;
  }

  BOOL GiveBack(int kind) {
    // Zero is an absolute time long past, so the timer is signaled as soon as it is set.
    const LARGE_INTEGER at_once = In(0);
    switch (kind) {
      case kEvent:
        return SetEvent(event_);
      case kSemaphore:
        return ReleaseSemaphore(semaphore_, 1, nullptr);
      case kMutex:
        return ReleaseMutex(mutex_);
      default:
        return SetWaitableTimer(timer_, &at_once, 0, nullptr, nullptr, FALSE);
    }
  }

  const Clock::time_point end_;
  const Handle event_{AutoEvent(true)};
  const Handle semaphore_{CreateSemaphoreW(nullptr, kTokens, kTokens, nullptr)};
  const Handle mutex_{CreateMutexW(nullptr, FALSE, nullptr)};
  const Handle timer_{CreateWaitableTimerW(nullptr, FALSE, nullptr)};
  // Members are set up in the order of declaration, so this has to follow the four handles it
  // copies.
  const HANDLE objects_[kKinds] = {event_, semaphore_, mutex_, timer_};
  HANDLE threads_[kThreads];
  std::atomic<int> holders_[kKinds] = {};
  std::atomic<int64_t> calls_queued_{0};
  std::atomic<int64_t> calls_run_{0};
  std::atomic<int64_t> rounds_{0};
};

TEST(Waits, HoldUnderStress) {
  // Whole seconds for a longer run. Text that is no number counts as 0, which leaves the least
  // number of rounds.
  const char* const seconds = std::getenv("ZUB_STRESS_SECONDS");
  Stress stress(std::chrono::milliseconds(seconds ? std::atoi(seconds) * 1000 : 700));
  stress.Run();
  RecordProperty("rounds", std::to_string(stress.rounds()));
}

}  // namespace
