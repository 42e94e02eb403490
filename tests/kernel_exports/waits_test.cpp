/*
 * Checks the exports that signal objects and wait for them, both those that take handles and those
 * that take records in guest memory. Most checks signal an object and then poll it with a zero
 * timeout, so the outcome does not depend on timing. Where a second thread is needed, guest.Start
 * runs a lambda on it and Join waits for its end before the captured locals go. Polling is not
 * neutral, because a successful wait uses up an auto-reset event or a semaphore count, and later
 * expectations build on that.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "eventually.h"
#include "guest_kernel.h"
#include "zub/core/status.h"

namespace {

using namespace zub;
using test::GuestKernel;
using test::kNull;

struct WaitExports : testing::Test {
  // Type 1 resets itself when a wait succeeds, type 0 stays signalled until it is reset. By
  // default the event is of type 1 and not signalled.
  uint32_t NewEvent(uint32_t type = 1, uint32_t state = 0) {
    const auto handle = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("NtCreateEvent", handle, kNull, type, state), X_STATUS_SUCCESS);
    return *handle;
  }
  // Puts a timeout into guest memory, in units of 100 ns. Negative values count from now and 0
  // returns at once.
  MappedPtr<be_s64> Timeout(int64_t value) {
    const auto timeout = guest.New<be_s64>();
    *timeout = value;
    return timeout;
  }
  uint32_t Poll(uint32_t handle) {
    return guest.Call("NtWaitForSingleObjectEx", handle, 1, 0, Timeout(0));
  }
  // Gathers references to count them and drops them on return, so that counting keeps no object
  // alive.
  size_t CountObjects(system::XObjectKind kind) {
    std::vector<system::object_ref<system::XObject>> objects;
    guest.kernel_state->object_table()->CollectObjectsOfType(kind, &objects);
    return objects.size();
  }

  GuestKernel guest;
};

TEST_F(WaitExports, Events) {
  guest.Run([&] {
    const auto state = guest.New<be_u32>();
    const uint32_t automatic = NewEvent(1, 1);
    EXPECT_EQ(Poll(automatic), X_STATUS_SUCCESS);
    // The first poll has used up the signal of the auto-reset event.
    EXPECT_EQ(Poll(automatic), X_STATUS_TIMEOUT);
    EXPECT_EQ(guest.Call("NtSetEvent", automatic, state), X_STATUS_SUCCESS);
    // The answer is 1 although the event was not signalled before the call, so this is not the
    // previous state.
    EXPECT_EQ(*state, 1u);
    EXPECT_EQ(guest.Call("NtClearEvent", automatic), X_STATUS_SUCCESS);
    EXPECT_EQ(Poll(automatic), X_STATUS_TIMEOUT);

    const uint32_t manual = NewEvent(0);
    EXPECT_EQ(guest.Call("NtPulseEvent", manual, kNull), X_STATUS_SUCCESS);
    // With nobody waiting, a pulse leaves even a manual-reset event unsignalled.
    EXPECT_EQ(Poll(manual), X_STATUS_TIMEOUT);
    guest.Call("NtSetEvent", manual, kNull);
    EXPECT_EQ(Poll(manual), X_STATUS_SUCCESS);
    EXPECT_EQ(Poll(manual), X_STATUS_SUCCESS);

    *state = 5;
    EXPECT_EQ(guest.Call("NtSetEvent", 0xF8001000, state), X_STATUS_INVALID_HANDLE);
    // An invalid handle leaves the out value alone.
    EXPECT_EQ(*state, 5u);
  });
}

// Guests wait on handles that they have closed.
TEST_F(WaitExports, AStaleHandleMeetsNoHalfMadeObject) {
  guest.Run([&] {
    const uint32_t stale = NewEvent();
    std::atomic<bool> done{false};
    const auto waiter = guest.Start([&] {
      // Made once outside the loop, so that polling does not allocate guest memory on each pass.
      const auto timeout = Timeout(0);
      while (!done) {
        // The stale value may belong to a new event by now, so timeout and invalid handle are both
        // fine. None of these events is ever signalled, so success would mean that the wait met an
        // object before it was ready.
        ASSERT_NE(guest.Call("NtWaitForSingleObjectEx", stale, 1, 0, timeout), X_STATUS_SUCCESS);
      }
    });
    guest.Call("NtClose", stale);
    const auto handle = guest.New<be_u32>();
    for (int i = 0; i < 20'000; ++i) {
      guest.Call("NtCreateEvent", handle, kNull, 1, 0);
      guest.Call("NtClose", *handle);
    }
    // Must come before the join, or the waiter would go on polling for good.
    done = true;
    GuestKernel::Join(waiter);
  });
}

TEST_F(WaitExports, NamesAreSharedByObjectsOfOneKind) {
  guest.Run([&] {
    const auto attributes = guest.NewAttributes("Ready");
    const auto first = guest.New<be_u32>();
    const auto second = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("NtCreateEvent", first, attributes, 0, 0), X_STATUS_SUCCESS);
    // Names match regardless of case, and the existing event is returned as it is. The type and
    // the signalled state asked for here have no effect, which is why the poll below times out.
    EXPECT_EQ(guest.Call("NtCreateEvent", second, guest.NewAttributes("READY"), 1, 1),
              X_STATUS_OBJECT_NAME_EXISTS);
    EXPECT_EQ(*first, *second);
    // Both users have to close it.
    guest.Call("NtClose", *first);
    EXPECT_EQ(Poll(*first), X_STATUS_TIMEOUT);
    guest.Call("NtClose", *first);
    EXPECT_EQ(Poll(*first), X_STATUS_INVALID_HANDLE);
  });
}

TEST_F(WaitExports, Semaphores) {
  guest.Run([&] {
    const auto handle = guest.New<be_u32>();
    const auto count = guest.New<be_u32>();
    *handle = 7;
    EXPECT_EQ(guest.Call("NtCreateSemaphore", handle, kNull, 3, 2), X_STATUS_INVALID_PARAMETER);
    // A start count above the limit is refused, the handle slot is cleared and no object stays
    // behind.
    EXPECT_EQ(*handle, 0u);
    EXPECT_EQ(CountObjects(system::XObjectKind::kSemaphore), 0u);

    // Starts at 1 of 2. The first release reports the old count, 1, and fills it up. The second is
    // refused without changing it, so exactly two polls succeed.
    EXPECT_EQ(guest.Call("NtCreateSemaphore", handle, kNull, 1, 2), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("NtReleaseSemaphore", *handle, 1, count), X_STATUS_SUCCESS);
    EXPECT_EQ(*count, 1u);
    EXPECT_EQ(guest.Call("NtReleaseSemaphore", *handle, 1, kNull), 0xC000012B);
    EXPECT_EQ(Poll(*handle), X_STATUS_SUCCESS);
    EXPECT_EQ(Poll(*handle), X_STATUS_SUCCESS);
    EXPECT_EQ(Poll(*handle), X_STATUS_TIMEOUT);
    *count = 5;
    EXPECT_EQ(guest.Call("NtReleaseSemaphore", NewEvent(), 1, count), X_STATUS_INVALID_HANDLE);
    // Unlike NtSetEvent above, a failing release clears the out value.
    EXPECT_EQ(*count, 0u);
  });
}

// Guests keep such records on their stacks and initialise them at the same address all the time.
TEST_F(WaitExports, InitialisedRecordsStartAnew) {
  guest.Run([&] {
    const auto event = guest.New<KEVENT>();
    const auto semaphore = guest.New<KSEMAPHORE>();
    for (uint32_t i = 0; i < 100; ++i) {
      // Odd rounds start signalled and even ones do not. The poll shows that nothing is carried
      // over from the round before.
      guest.Call("KeInitializeEvent", event, 1, i % 2);
      EXPECT_EQ(guest.Call("KeWaitForSingleObject", event, 3, 1, 0, Timeout(0)),
                i % 2 ? X_STATUS_SUCCESS : X_STATUS_TIMEOUT);
      guest.Call("KeInitializeSemaphore", semaphore, i, 200);
      // Returns the count before the release, which must be the fresh i and not what the last
      // round left. The highest value reached is 99 + 5 = 104, well below the limit of 200.
      EXPECT_EQ(guest.Call("KeReleaseSemaphore", semaphore, 0, 5, 0), i);
    }
    // A hundred initialisations at one address must leave one object each, not a hundred.
    EXPECT_EQ(CountObjects(system::XObjectKind::kEvent), 1u);
    EXPECT_EQ(CountObjects(system::XObjectKind::kSemaphore), 1u);

    EXPECT_EQ(guest.Call("KeSetEvent", event, 0, 0), 1u);
    EXPECT_EQ(guest.Call("KeResetEvent", event), 1u);
    // A record of another kind is answered with 0 and not treated as an event.
    EXPECT_EQ(guest.Call("KeSetEvent", semaphore, 0, 0), 0u);
    const auto thread_header = guest.New<DISPATCHER_HEADER>();
    // A header that claims to be a thread but has none behind it. The wait on it must return 0x80
    // at once, although no timeout is given.
    thread_header->type = kThreadObject;
    EXPECT_EQ(guest.Call("KeSetEvent", thread_header, 0, 0), 0u);
    EXPECT_EQ(guest.Call("KeWaitForSingleObject", thread_header, 3, 1, 0, kNull), 0x80u);
  });
}

TEST_F(WaitExports, Mutants) {
  guest.Run([&] {
    const auto mutant = guest.New<be_u32>();
    // The last argument makes the calling thread the owner.
    EXPECT_EQ(guest.Call("NtCreateMutant", mutant, kNull, 1), X_STATUS_SUCCESS);
    // This needs a second thread, because a wait by the owner itself would succeed.
    GuestKernel::Join(guest.Start([&] {
      EXPECT_EQ(Poll(*mutant), X_STATUS_TIMEOUT);
      EXPECT_EQ(guest.Call("NtReleaseMutant", *mutant), X_STATUS_MUTANT_NOT_OWNED);
    }));
    EXPECT_EQ(guest.Call("NtReleaseMutant", *mutant), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("NtReleaseMutant", NewEvent()), X_STATUS_INVALID_HANDLE);
  });
}

TEST_F(WaitExports, ForSeveralObjects) {
  guest.Run([&] {
    const uint32_t first = NewEvent();
    const uint32_t second = NewEvent();
    // The argument of New is a size in bytes, here enough for two handles.
    const auto handles = guest.New<be_u32>(2 * sizeof(be_u32));
    handles.get()[0] = first;
    handles.get()[1] = second;
    const auto wait = [&](uint32_t type) {
      return guest.Call("NtWaitForMultipleObjectsEx", 2, handles, type, 1, 0, Timeout(0));
    };
    constexpr uint32_t kAll = 0;
    constexpr uint32_t kAny = 1;
    guest.Call("NtSetEvent", second, kNull);
    // A wait for all that times out must not use up the signal of the second event. The wait for
    // any after it still finds that signal and returns the index 1.
    EXPECT_EQ(wait(kAll), X_STATUS_TIMEOUT);
    EXPECT_EQ(wait(kAny), 1u);
    EXPECT_EQ(wait(kAny), X_STATUS_TIMEOUT);
    guest.Call("NtSetEvent", first, kNull);
    guest.Call("NtSetEvent", second, kNull);
    EXPECT_EQ(wait(kAll), X_STATUS_SUCCESS);
    // The successful wait for all has reset both events.
    EXPECT_EQ(wait(kAny), X_STATUS_TIMEOUT);

    handles.get()[1] = 0xF8001000;
    // One bad handle in the array is reported as an invalid parameter, not as an invalid handle.
    EXPECT_EQ(wait(kAny), X_STATUS_INVALID_PARAMETER);
    // A wait takes at most 64 objects, so 65 are refused.
    EXPECT_EQ(guest.Call("NtWaitForMultipleObjectsEx", 65, handles, kAny, 1, 0, kNull),
              X_STATUS_UNSUCCESSFUL);

    const auto event = guest.New<KEVENT>();
    guest.Call("KeInitializeEvent", event, 0, 1);
    // The Ke call takes addresses of records where the Nt call takes handles. With a count of 1,
    // the bad second entry does not matter.
    handles.get()[0] = event.guest_address();
    EXPECT_EQ(guest.Call("KeWaitForMultipleObjects", 1, handles, kAny, 3, 1, 0, kNull, kNull), 0u);
  });
}

TEST_F(WaitExports, SignalAndWaitIsAnsweredByTheOtherThread) {
  guest.Run([&] {
    const uint32_t request = NewEvent();
    const uint32_t answer = NewEvent();
    // Serves exactly as many rounds as are requested below. The waits have no timeout, so a lost
    // signal on either side would hang the test instead of failing it.
    const auto server = guest.Start([&] {
      for (int i = 0; i < 100; ++i) {
        guest.Call("NtWaitForSingleObjectEx", request, 1, 0, kNull);
        guest.Call("NtSetEvent", answer, kNull);
      }
    });
    for (int i = 0; i < 100; ++i) {
      EXPECT_EQ(guest.Call("NtSignalAndWaitForSingleObjectEx", request, answer, 0, 0, kNull),
                X_STATUS_SUCCESS);
    }
    GuestKernel::Join(server);
  });
}

TEST_F(WaitExports, CallsEndAlertableWaits) {
  guest.Run([&] {
    std::atomic<int> calls{0};
    const uint32_t event = NewEvent();
    const uint32_t routine = GuestKernel::AddBody([&] { ++calls; });
    const auto waiter = guest.Start([&] {
      // Nobody has signalled the event yet, so only the queued call can end this wait. It does not
      // matter whether the call is queued before or after the wait begins.
      EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", event, 1, 1, kNull), X_STATUS_USER_APC);
      EXPECT_EQ(calls, 1);
      // Not alertable: the next call waits as well.
      guest.Call("NtSetEvent", event, kNull);
      EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", event, 1, 0, kNull), X_STATUS_SUCCESS);
    });
    guest.Call("NtQueueApcThread", waiter->handle(), GuestKernel::kRunBody, routine, 0, 0);
    GuestKernel::Join(waiter);
    EXPECT_EQ(calls, 1);

    const auto timer = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("NtCreateTimer", timer, kNull, 1), X_STATUS_SUCCESS);
    // Due in 1 ms, when it also queues the routine to the thread that set it.
    EXPECT_EQ(guest.Call("NtSetTimerEx", *timer, Timeout(-10'000), GuestKernel::kRunBody, 1,
                         routine, 0, 0),
              X_STATUS_SUCCESS);
    // The 10 seconds are only an upper bound: the timer's call ends the alertable delay long
    // before.
    EXPECT_EQ(guest.Call("KeDelayExecutionThread", 1, 1, Timeout(-100'000'000)), X_STATUS_USER_APC);
    EXPECT_EQ(calls, 2);
    // Running the routine does not replace the signal, so the timer can still be waited for.
    EXPECT_EQ(Poll(*timer), X_STATUS_SUCCESS);
    const auto state = guest.New<be_u32>();
    *state = 5;
    EXPECT_EQ(guest.Call("NtCancelTimer", event, state), X_STATUS_INVALID_HANDLE);
    // Cancelling something that is no timer clears the out value.
    EXPECT_EQ(*state, 0u);
    EXPECT_EQ(guest.Call("NtCancelTimer", *timer, kNull), X_STATUS_SUCCESS);
  });
}

TEST_F(WaitExports, APulseOfARecordReleasesItsWaiterAndLeavesNothing) {
  const auto event = guest.New<KEVENT>();
  std::atomic<bool> is_released = false;
  guest.Run([&] {
    // Type 0, so a signal left behind would still be seen by the poll at the end.
    guest.Call("KeInitializeEvent", event, 0, 0);
    const auto waiter = guest.Start([&] {
      EXPECT_EQ(guest.Call("KeWaitForSingleObject", event, 0, 0, 0, kNull), X_STATUS_SUCCESS);
      is_released = true;
    });
    // A pulse that comes before the other thread waits is lost. It is therefore repeated until the
    // waiter reports that it was released.
    EXPECT_TRUE(
        test::Eventually([&] { return guest.Call("KePulseEvent", event, 0, 0) && is_released; }));
    GuestKernel::Join(waiter);
    // The event needs no reset after the pulse: a new wait finds it unsignalled.
    EXPECT_EQ(guest.Call("KeWaitForSingleObject", event, 0, 0, 0, Timeout(0)), X_STATUS_TIMEOUT);
  });
}

}  // namespace
