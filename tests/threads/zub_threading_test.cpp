// The runtime's threads, timers and timer queue on top of the host's.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "eventually.h"
#include "platform/exceptions.h"
#include "zub/core/clock.h"
#include "zub/core/threading.h"
#include "zub/core/timer_queue.h"

namespace zub::thread {
namespace {

constexpr int64_t kMillisecond = 1'000'000;

TEST(Threading, ThreadsRunFunctionsAndCallbacks) {
  std::atomic<int> steps{0};
  // Starts suspended, so the settings and the callback below are in place before the function
  // runs.
  const auto thread = Thread::Create({.stack_size = 1 << 20, .create_suspended = true}, [&] {
    EXPECT_EQ(Thread::Current(), Thread::Current());
    EXPECT_EQ(GetCurrentGuestThreadId(), CurrentHostThreadId());
    // The guest's id can be set apart from the host's, which it equals at first.
    SetCurrentGuestThreadId(0x11);
    EXPECT_EQ(GetCurrentGuestThreadId(), 0x11u);
    // True tells that a callback cut the sleep short. The one queued before the start does so at
    // once; otherwise the test's wait of 10 seconds would run out.
    EXPECT_TRUE(AlertableSleepMicros(60'000'000));
    ++steps;
  });
  ASSERT_TRUE(thread);
  EXPECT_NE(thread->SystemId(), CurrentHostThreadId());
  thread->SetName("worker");
  EXPECT_EQ(thread->name(), "worker");
  EXPECT_TRUE(thread->SetPriority(-1));
  EXPECT_EQ(thread->Priority(), -1);
  const uint64_t mask = thread->AffinityMask();
  // Answers the mask before. The new one holds the lowest processor alone.
  EXPECT_EQ(thread->SetAffinityMask(mask & -mask), mask);
  EXPECT_EQ(thread->AffinityMask(), mask & -mask);

  EXPECT_TRUE(thread->QueueCallback([&] { ++steps; }));
  EXPECT_EQ(steps, 0);
  uint32_t count = 0;
  EXPECT_TRUE(thread->Resume(&count));
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(Wait(thread.get(), false, 10'000), WaitOutcome::kSignaled);
  // One step from the callback and one from the function after its sleep.
  EXPECT_EQ(steps, 2);
  EXPECT_FALSE(thread->Suspend(&count));
  EXPECT_EQ(count, 0u);

  // What a thread that has been ended leaves is destroyed and does not run.
  const auto owned = std::make_shared<int>();
  const auto ended = Thread::Create({.create_suspended = true}, [owned] { ADD_FAILURE(); });
  ended->QueueCallback([owned] { ADD_FAILURE(); });
  EXPECT_TRUE(ended->Terminate(1));
  EXPECT_EQ(Wait(ended.get(), false), WaitOutcome::kSignaled);
  // The function and the callback held a copy each; both are gone once the thread has ended,
  // without having run.
  EXPECT_EQ(owned.use_count(), 1);
}

TEST(Threading, WaitsTellTheirOutcome) {
  const auto event = Event::CreateAutoResetEvent(false);
  const auto semaphore = Semaphore::Create(1, 2);
  const auto mutant = Mutant::Create(false);
  WaitHandle* const all[] = {event.get(), mutant.get(), semaphore.get()};

  EXPECT_EQ(Wait(event.get(), false, 0), WaitOutcome::kTimedOut);
  // The thread ends while it owns the mutant, which leaves it abandoned.
  std::jthread([&] { Wait(mutant.get(), false); }).join();
  WaitResult result = WaitForHandleSet(all, false, false);
  EXPECT_EQ(result.outcome, WaitOutcome::kAbandoned);
  // The event is unset. The semaphore could be taken too, but the mutant comes before it and wins.
  EXPECT_EQ(result.index, 1u);
  WaitHandle* const some[] = {event.get(), semaphore.get()};
  result = WaitForHandleSet(some, false, false, 0);
  EXPECT_EQ(result.outcome, WaitOutcome::kSignaled);
  EXPECT_EQ(result.index, 1u);
  EXPECT_EQ(WaitForHandleSet(some, false, false, 0).outcome, WaitOutcome::kTimedOut);
  // The wait for the set made this thread the owner, so the mutant can be released here. The
  // release stands although the wait times out, and a second one fails.
  EXPECT_EQ(SignalThenWait(mutant.get(), event.get(), false, 0), WaitOutcome::kTimedOut);
  EXPECT_FALSE(mutant->Release());
  // Sets the event and takes it again in one call.
  EXPECT_EQ(SignalThenWait(event.get(), event.get(), false, 0), WaitOutcome::kSignaled);
  // One more than the 64 handles that a Windows wait can name.
  const std::vector<WaitHandle*> many(65, event.get());
  EXPECT_EQ(WaitForHandleSet(many, false, false, 0).outcome, WaitOutcome::kFailed);
  EXPECT_FALSE(Semaphore::Create(1, 0));

  Thread::Current()->QueueCallback([] {});
  // Nothing sets the event, so the queued callback ends this wait.
  EXPECT_EQ(Wait(event.get(), true), WaitOutcome::kAlerted);
}

TEST(Threading, TimersCallTheThreadThatArmedThem) {
  std::atomic<int> calls{0};
  const auto timer = Timer::CreateSynchronizationTimer();
  const auto count = [&] { ++calls; };
  // The first wait takes the signal without running the call, and the sleep then runs it. Exchange
  // sets the count back for the next way of arming.
  const auto expect_one_call = [&] {
    EXPECT_EQ(Wait(timer.get(), false, 10'000), WaitOutcome::kSignaled);
    EXPECT_TRUE(AlertableSleepMicros(10'000'000));
    EXPECT_EQ(calls.exchange(0), 1);
  };
  timer->ArmOnceIn(10'000, count);
  expect_one_call();
  timer->ArmOnceAt(SteadyNanoseconds() + kMillisecond, count);
  expect_one_call();
  // File times count in 100 nanoseconds, so this is a millisecond ahead, like the steady time
  // above.
  timer->ArmOnceAtFileTime(QuerySystemFileTime() + 10'000, count);
  expect_one_call();
  // A negative delay has to act as one that is over, and not as a very long one.
  timer->ArmOnceIn(-5, count);
  expect_one_call();

  timer->ArmPeriodicIn(0, 1, count);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Wait(timer.get(), false, 10'000), WaitOutcome::kSignaled);
  // Takes back the calls of the periods before, none of which could run in the waits above. So the
  // sleep is not cut short.
  EXPECT_TRUE(timer->Cancel());
  EXPECT_FALSE(AlertableSleepMicros(3000));
  EXPECT_EQ(calls, 0);
}

// A timer may be destroyed on one thread while its call is on the way to another.
TEST(Threading, TimersGoWhileTheirCallsArrive) {
  std::atomic<bool> done{false};
  std::atomic<Timer*> armed{nullptr};
  std::jthread arming([&] {
    while (!done) {
      auto timer = Timer::CreateManualResetTimer();
      // The callback owns this value, and reading it checks that the callback still exists when it
      // runs.
      const auto alive = std::make_shared<int>(1);
      timer->ArmOnceIn(0, [alive] { EXPECT_EQ(*alive, 1); });
      // Hands the timer to the main thread, which deletes it. Meanwhile this thread sleeps
      // alertably, so that its call can arrive during the deletion.
      armed = timer.release();
      while (armed && !done) AlertableSleepMicros(0);
    }
  });
  for (int i = 0; i < 2000; ++i) {
    while (!armed) YieldThread();
    // Takes the pointer out before deleting, so each timer is deleted once and the arming thread
    // can go on to the next.
    delete armed.exchange(nullptr);
  }
  done = true;
  arming.join();
  // A timer may have been armed after the last round; if not, this deletes null, which does
  // nothing.
  delete armed.load();
}

// Items that come after their time run in the order in which they come. So all have to be there in
// time, for which a busy host gets longer and longer.
TEST(TimerQueue, RunsItemsInOrderOfTime) {
  bool in_time = false;
  for (int64_t step = 10 * kMillisecond; !in_time; step *= 2) {
    std::vector<int> order;
    std::atomic<int> runs{0};
    const int64_t start = SteadyNanoseconds();
    const auto add = [&](int number, int64_t due_time) {
      // The number is copied because the callback runs after add has returned; the rest refers to
      // locals of this round.
      ScheduleOneShotTimer(
          [&, number](void* data) {
            EXPECT_EQ(data, &order);
            order.push_back(number);
            // Raised after the number is stored, so that the test reads the list only when five
            // entries are in it.
            ++runs;
          },
          &order, due_time);
    };
    add(0, start - step);
    // Added out of order. Items 3 and 4 are due at the same time and have to keep the order in
    // which they were added.
    add(3, start + 3 * step);
    add(1, start + step);
    add(2, start + 2 * step);
    add(4, start + 3 * step);
    // True if all items were there before the first future one was due. Otherwise the order is not
    // checked, and the round is repeated with twice the step.
    in_time = SteadyNanoseconds() < start + step;
    while (runs < 5) YieldThread();
    EXPECT_GE(SteadyNanoseconds(), start + 3 * step);
    EXPECT_TRUE(!in_time || order == (std::vector<int>{0, 1, 2, 3, 4}));
  }
}

TEST(TimerQueue, TakesMoreItemsThanItsRingHolds) {
  std::atomic<int> runs{0};
  const auto count = [&](void*) { ++runs; };
  {
    std::vector<std::jthread> producers;
    for (int i = 0; i < 4; ++i) {
      producers.emplace_back([&] {
        // Four producers add 1000 each, and the callback below adds another 1000, which makes the
        // 5000 expected.
        for (int item = 0; item < 1000; ++item) ScheduleOneShotTimer(count, nullptr, 0);
      });
    }
  }
  // A callback that schedules more than that does not wait for itself.
  ScheduleOneShotTimer(
      [&](void*) {
        for (int item = 0; item < 1000; ++item) ScheduleOneShotTimer(count, nullptr, 0);
      },
      nullptr, 0);
  ASSERT_TRUE(zub::test::Eventually([&] { return runs == 5000; }));

  // Nor does one that comes again at once keep the others out.
  std::atomic<bool> others_ran{false};
  std::atomic<bool> ended{false};
  // A named std::function, so that the callback can schedule itself again by reference.
  const std::function<void(void*)> come_again = [&](void*) {
    if (others_ran) {
      ended = true;
    } else {
      // Due at once, so there is always a next item that is ready. The one that sets others_ran
      // has to get its turn all the same.
      ScheduleOneShotTimer(come_again, nullptr, 0);
    }
  };
  ScheduleOneShotTimer(come_again, nullptr, 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  ScheduleOneShotTimer([&](void*) { others_ran = true; }, nullptr, 0);
  ASSERT_TRUE(zub::test::Eventually([&] { return ended.load(); }));
}

TEST(TimerQueue, DisarmedItemsRunNoMore) {
  std::atomic<int> runs{0};
  std::atomic<bool> inside{false};
  const auto item = ScheduleRepeatingTimer(
      [&](void*) {
        inside = true;
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        ++runs;
        inside = false;
      },
      nullptr, SteadyNanoseconds(), kMillisecond / 2);
  while (runs < 5) YieldThread();
  while (!inside) YieldThread();
  // Called while the callback most likely sleeps. Disarm() has to wait until it is through, or
  // inside could still be true on the next line.
  item.lock()->Disarm();
  EXPECT_FALSE(inside);
  const int before = runs;
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(runs, before);

  // A callback can disarm its own item.
  std::atomic<int> own_runs{0};
  std::weak_ptr<TimerQueueWaitItem> own;
  std::atomic<bool> ready{false};
  // The callback may start before this assignment is done, so it waits for ready before it uses
  // own.
  own = ScheduleRepeatingTimer(
      [&](void*) {
        while (!ready) YieldThread();
        ++own_runs;
        // Runs inside the item's own callback and so cannot wait for that to end. The item expires
        // afterwards, and the count stays 1.
        own.lock()->Disarm();
      },
      nullptr, 0, kMillisecond);
  ready = true;
  while (!own.expired()) YieldThread();
  EXPECT_EQ(own_runs, 1);

  std::atomic<int> ticks{0};
  const int64_t begin = SteadyNanoseconds();
  {
    const HighResolutionTimer timer(1, [&] { ++ticks; });
    EXPECT_TRUE(zub::test::Eventually([&] { return ticks >= 30; }, std::chrono::seconds(5)));
  }
  const int last = ticks;
  // At most one tick for each millisecond passed and two more: 30 ticks need at least 28
  // milliseconds. The timer is destroyed by now, so the number is final.
  EXPECT_LE(last, (SteadyNanoseconds() - begin) / kMillisecond + 2);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(ticks, last);
}

TEST(Threading, CapturesOnlyWhatGuestCodeRaises) {
  // For an access violation, the 1 stands for a write and the second value is the address.
  EXCEPTION_RECORD record{.ExceptionCode = EXCEPTION_ACCESS_VIOLATION,
                          .ExceptionInformation = {1, 0x1234}};
  const EXCEPTION_POINTERS exception{&record, nullptr};
  EXPECT_EQ(CaptureGuestException(EXCEPTION_ACCESS_VIOLATION, &exception), 1);
  // This code is not captured, and the record of the first exception stays in place, as the next
  // lines check.
  EXPECT_EQ(CaptureGuestException(0x406D1388, nullptr), 0);
  EXPECT_EQ(CapturedGuestException()->code, EXCEPTION_ACCESS_VIOLATION);
  EXPECT_EQ(CapturedGuestException()->parameters[1], 0x1234u);
  // Runs in a child process, which has to die of the signal as from a real fault.
  EXPECT_EXIT(RethrowCapturedGuestException(), testing::KilledBySignal(SIGSEGV), "");
}

TEST(Threading, FibersOfAThreadShareItsLocalSlots) {
  struct State {
    uint32_t slot = AllocateTlsIndex();
    HostFiber* thread = HostFiber::ConvertCurrentThread();
  } state;
  const auto routine = [](void* parameter) {
    const auto& [slot, thread] = *static_cast<State*>(parameter);
    // Set while the fiber runs and read after the switch back, so both have to use the slots of
    // their thread. Another thread finds its own slot empty.
    SetTlsValue(slot, parameter);
    thread->SwitchTo();
  };
  HostFiber* const fiber = HostFiber::Create(0x10000, routine, &state);
  fiber->SwitchTo();
  EXPECT_EQ(GetTlsValue(state.slot), &state);
  std::thread([&] { EXPECT_EQ(GetTlsValue(state.slot), nullptr); }).join();
  // The fiber is destroyed from the thread's own one, while it rests in SwitchTo().
  fiber->Destroy();
  state.thread->Destroy();
  EXPECT_TRUE(FreeTlsIndex(state.slot));
}

}  // namespace
}  // namespace zub::thread
