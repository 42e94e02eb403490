/*
 * Exercises the thread exports against a real guest kernel: creation, suspension, exit, queued
 * calls, stacks, priorities and local storage. The code that a created thread runs is a C++ lambda
 * registered with AddBody. The number this returns is passed as the argument of the guest routine
 * kRunBody, which runs the lambda. Threads are mostly created suspended, so that the test can
 * inspect them before it resumes them and waits for their end. Results are read from return values
 * and also from the guest's own records, such as KTHREAD and KPCR.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "guest_kernel.h"
#include "set_flag.h"
#include "zub/core/status.h"

namespace {

using namespace zub;
using test::GuestKernel;
using test::kNull;

// GoogleTest builds a new fixture for each test, so each starts with a kernel of its own.
struct ThreadExports : testing::Test {
  GuestKernel guest;
};

TEST_F(ThreadExports, CreateSuspendResumeAndEnd) {
  guest.Run([&] {
    const auto handle = guest.New<be_u32>();
    const auto id = guest.New<be_u32>();
    const auto count = guest.New<be_u32>();
    // Atomic because the body counts on another thread than the one that checks.
    std::atomic<int> steps{0};
    const uint32_t body = GuestKernel::AddBody([&] {
      ++steps;
      guest.Call("ExTerminateThread", 77);
    });
    EXPECT_EQ(guest.Call("ExCreateThread", handle, 0, id, 0, GuestKernel::kRunBody, body,
                         system::kCreateSuspended),
              X_STATUS_SUCCESS);
    const auto thread = guest.kernel_state->FindThreadById(*id);
    // Has to stop the body here on failure, as the thread is dereferenced from now on.
    ASSERT_TRUE(thread);
    EXPECT_EQ(thread->handle(), *handle);

    // The count starts at 1 because the thread was created suspended. This call reports 1 and
    // makes it 2, KeResumeThread brings it to 1, KeSuspendThread reports 1 and makes it 2 again,
    // and NtResumeThread reports 2 and leaves 1. The body has therefore not run yet, and one more
    // resume starts it.
    EXPECT_EQ(guest.Call("NtSuspendThread", *handle, count), X_STATUS_SUCCESS);
    EXPECT_EQ(*count, 1u);
    EXPECT_EQ(guest.Call("KeResumeThread", thread->guest_object()), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("KeSuspendThread", thread->guest_object()), 1u);
    EXPECT_EQ(guest.Call("NtResumeThread", *handle, count), X_STATUS_SUCCESS);
    EXPECT_EQ(*count, 2u);
    EXPECT_EQ(steps, 0);
    EXPECT_EQ(guest.Call("NtResumeThread", *handle, kNull), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", *handle, 1, 0, kNull), X_STATUS_SUCCESS);
    EXPECT_EQ(steps, 1);
    // The code given to ExTerminateThread stays readable in the record after the thread has ended.
    EXPECT_EQ(thread->Record()->exit_status, 77u);

    *count = 5;
    // 0xC000004B says that the thread is terminating. The count is left as it was.
    EXPECT_EQ(guest.Call("NtSuspendThread", *handle, count), 0xC000004B);
    EXPECT_EQ(*count, 5u);
  });
}

// Titles close a handle twice, and the requests of the thread must find it all the same.
TEST_F(ThreadExports, KeepsItsHandleUntilItEnds) {
  uint32_t handle = 0;
  int completions = 0;
  guest.Run([&] {
    handle = system::XThread::CurrentHandle();
    // Four closes, by the real handle and by the pseudo handle of the current thread, all succeed
    // and must not remove the running thread's handle.
    for (const uint32_t closed : {handle, 0xFFFFFFFEu, handle, 0xFFFFFFFEu}) {
      EXPECT_EQ(guest.Call("NtClose", closed), X_STATUS_SUCCESS);
    }
    const auto request = guest.New<XOVERLAPPED>();
    request->completion_routine = GuestKernel::kRunBody;
    // Completing the request queues its routine as a call to this thread, which must still be
    // found through the handle closed above.
    guest.kernel_state->CompleteOverlappedNow(request.guest_address(),
                                              GuestKernel::AddBody([&] { ++completions; }));
    const auto second = guest.New<be_s64>();
    *second = -10'000'000;
    // The wait is alertable and at most one second long (10,000,000 units of 100 ns). It ends
    // early because the queued completion runs.
    EXPECT_EQ(guest.Call("KeDelayExecutionThread", 1, 1, second), X_STATUS_USER_APC);
  });
  EXPECT_EQ(completions, 1);
  // Once the thread has ended, nothing holds the handle any more.
  EXPECT_FALSE(guest.kernel_state->object_table()->ObjectRefForHandle(handle));
}

TEST_F(ThreadExports, EndsWithQueuedCallsThatTheGuestHasOverwritten) {
  // Allocated outside the run, as the records are changed and read after it.
  const auto calls = guest.New<KAPC[2]>();
  guest.Run([&] {
    const auto handle = guest.New<be_u32>();
    // Stays suspended, so the calls queued to it are still waiting when the title ends.
    guest.Call("ExCreateThread", handle, 0, kNull, 0, GuestKernel::kRunBody, 0,
               system::kCreateSuspended);
    const auto thread = guest.New<be_u32>();
    guest.Call("ObReferenceObjectByHandle", *handle, 0, thread);
    for (uint32_t i = 0; i < 2; ++i) {
      const uint32_t call = calls.guest_address() + i * sizeof(KAPC);
      guest.Call("KeInitializeApc", call, *thread, 0, 0, GuestKernel::kRunBody, 1, 0);
      EXPECT_EQ(guest.Call("KeInsertQueueApc", call, 0, 0, 0), 1u);
    }
    // The test gives back its reference and its handle, which leaves the suspended thread to the
    // kernel.
    guest.Call("ObDereferenceObject", *thread);
    guest.Call("NtClose", *handle);
  });
  (*calls)[1] = {};
  // The second record has been zeroed by now, links included, while the thread's queue still
  // refers to it. Ending the title has to cope with that and still mark the first record as no
  // longer inserted.
  guest.kernel_state->TerminateTitle();
  EXPECT_EQ((*calls)[0].inserted, 0);
}

TEST_F(ThreadExports, StackSizesAndTheRecordInPlaceOfAHandle) {
  guest.Run([&] {
    const auto record = guest.New<be_u32>();
    const uint32_t body = GuestKernel::AddBody([] {});
    // Stacks are whole pages of 64 KiB.
    const std::pair<uint32_t, uint32_t> kSizes[] = {
        {1, 0x10000}, {0x10000, 0x10000}, {0x10001, 0x20000}};
    for (const auto& [asked, given] : kSizes) {
      // With kCreateReturnsThreadAddress the slot receives the address of the thread's record
      // instead of a handle, so the calls below work on the record.
      EXPECT_EQ(guest.Call("ExCreateThread", record, asked, kNull, 0, GuestKernel::kRunBody, body,
                           system::kCreateReturnsThreadAddress | system::kCreateSuspended),
                X_STATUS_SUCCESS);
      const auto thread = guest.At<KTHREAD>(*record);
      // Stacks grow downwards, so the base is the upper end: 0x10001 bytes asked for make two
      // pages, 0x20000.
      EXPECT_EQ(thread->stack_base - thread->stack_limit, given);
      EXPECT_EQ(guest.Call("KeResumeThread", thread), X_STATUS_SUCCESS);
      EXPECT_EQ(guest.Call("KeWaitForSingleObject", thread, 3, 1, 0, kNull), X_STATUS_SUCCESS);
    }
    // Rounded up to 64 KiB this size would be 0x100000000, which no longer fits in 32 bits.
    EXPECT_EQ(
        guest.Call("ExCreateThread", record, 0xFFFFFFFF, kNull, 0, GuestKernel::kRunBody, body, 0),
        X_STATUS_NO_MEMORY);
  });
}

TEST_F(ThreadExports, WhatIsNoThread) {
  guest.Run([&] {
    const auto handle = guest.New<be_u32>();
    const auto count = guest.New<be_u32>();
    guest.Call("NtCreateEvent", handle, kNull, 0, 0);
    for (const char* name : {"NtResumeThread", "NtSuspendThread"}) {
      *count = 5;
      EXPECT_EQ(guest.Call(name, *handle, count), X_STATUS_INVALID_HANDLE);
      // For an object of the wrong kind the count is cleared, whereas an ended thread leaves it
      // alone.
      EXPECT_EQ(*count, 0u);
    }
    const auto event = guest.New<KEVENT>();
    guest.Call("KeInitializeEvent", event, 0, 0);
    EXPECT_EQ(guest.Call("KeResumeThread", event), X_STATUS_INVALID_HANDLE);
    // This call and the next return a count and a priority, not a status, so 0 is their answer for
    // a record that is no thread.
    EXPECT_EQ(guest.Call("KeSuspendThread", event), 0u);
    EXPECT_EQ(guest.Call("KeQueryBasePriorityThread", event), 0u);
    // An empty mask is rejected before the thread is looked at: the same event with mask 1 gets a
    // different status.
    EXPECT_EQ(guest.Call("KeSetAffinityThread", event, 0, kNull), X_STATUS_INVALID_PARAMETER);
    EXPECT_EQ(guest.Call("KeSetAffinityThread", event, 1, kNull), X_STATUS_INVALID_HANDLE);
  });
}

TEST_F(ThreadExports, TheCallingThreadsOwnSettings) {
  guest.Run([&] {
    const auto thread = guest.At<KTHREAD>(system::XThread::Current()->guest_object());
    // Returns the previous setting. The 0x101 stored here comes back as 1 from the next call.
    EXPECT_EQ(guest.Call("KeSetDisableBoostThread", thread, 0x101), 0u);
    EXPECT_EQ(guest.Call("KeSetDisableBoostThread", thread, 0), 1u);

    const auto previous = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("KeSetAffinityThread", thread, 1 << 4, kNull), X_STATUS_SUCCESS);
    // The old mask is written only where a pointer is given: 1 << 4, from the call before.
    EXPECT_EQ(guest.Call("KeSetAffinityThread", thread, 1 << 2, previous), X_STATUS_SUCCESS);
    EXPECT_EQ(*previous, 1u << 4);

    // The type of the title's process is not the thread's own.
    const uint32_t type = guest.Call("KeGetCurrentProcessType");
    guest.Call("KeSetCurrentProcessType", 2);
    EXPECT_EQ(guest.Call("KeGetCurrentProcessType"), type);
    const auto kpcr = guest.At<KPCR>(system::XThread::Current()->kpcr_address());
    // With this mark in the processor record, the type set by the thread counts for the thread
    // itself.
    kpcr->has_own_process_type = 1;
    guest.Call("KeSetCurrentProcessType", 1);
    EXPECT_EQ(guest.Call("KeGetCurrentProcessType"), 1u);

    EXPECT_EQ(guest.Call("KeQueryPerformanceFrequency"), 50'000'000u);
    const auto interval = guest.New<be_s64>();
    *interval = -20'000;
    const uint64_t before = thread::TickCountMillis();
    EXPECT_EQ(guest.Call("KeDelayExecutionThread", 1, 0, interval), X_STATUS_SUCCESS);
    // 20,000 units of 100 ns are 2 ms. Only 1 ms is demanded because the tick count has whole
    // milliseconds.
    EXPECT_GE(thread::TickCountMillis() - before, 1u);
  });
}

TEST_F(ThreadExports, LocalStorage) {
  // Slots come from the title's process; without an executable it has none of its own.
  guest.kernel_state->SetupProcessTlsSlots(
      guest.kernel_state->kernel_block_address() + offsetof(GuestKernelBlock, title_process), 16,
      0);
  guest.Run([&] {
    const uint32_t slot = guest.Call("KeTlsAlloc");
    ASSERT_LT(slot, 256u);
    EXPECT_EQ(guest.Call("KeTlsGetValue", slot), 0u);
    EXPECT_EQ(guest.Call("KeTlsSetValue", slot, 42), 1u);
    EXPECT_EQ(guest.Call("KeTlsGetValue", slot), 42u);
    EXPECT_EQ(guest.Call("KeTlsFree", slot), 1u);
    // The freed slot is handed out again, and the 42 stored in it must not show through to its
    // next user.
    EXPECT_EQ(guest.Call("KeTlsAlloc"), slot);
    EXPECT_EQ(guest.Call("KeTlsGetValue", slot), 0u);
    EXPECT_EQ(guest.Call("KeTlsFree", 0xFFFFFFFF), 0u);
    EXPECT_EQ(guest.Call("KeTlsSetValue", 5000, 1), 0u);
    EXPECT_EQ(guest.Call("KeTlsGetValue", 5000), 0u);
  });
}

TEST_F(ThreadExports, PrioritiesReachTheHostOnRequest) {
  // Set before the thread runs, since this flag decides whether priorities are passed on to the
  // host.
  test::SetFlag("ignore_thread_priorities", "false");
  guest.Run([&] {
    const auto thread = guest.At<KTHREAD>(system::XThread::Current()->guest_object());
    // Increments of 18 and more step outside the normal range: 17 gives host step 0, 18 gives 1
    // and 35 gives 2, and likewise downwards. The record holds the increment limited to 0 to 31,
    // so 35 becomes 31 and -18 becomes 0.
    const struct {
      int32_t increment, on_host;
      uint8_t in_record;
    } cases[] = {{17, 0, 17}, {18, 1, 18}, {35, 2, 31}, {-18, -1, 0}, {-35, -2, 0}};
    uint32_t before = 0;
    for (const auto& [increment, on_host, in_record] : cases) {
      EXPECT_EQ(guest.Call("KeSetBasePriorityThread", thread, increment), before) << increment;
      EXPECT_EQ(thread->priority, in_record) << increment;
      // The next call returns the host step, not the increment. Stored unsigned, -1 becomes
      // 0xFFFFFFFF.
      before = on_host;
    }
    EXPECT_EQ(guest.Call("KeQueryBasePriorityThread", thread), before);
  });
}

TEST_F(ThreadExports, TheCallerGoesOnOnAnotherStack) {
  guest.Run([&] {
    const auto thread = guest.At<KTHREAD>(system::XThread::Current()->guest_object());
    const auto kpcr = guest.At<KPCR>(system::XThread::Current()->kpcr_address());
    // A copy, so the export can move the stack pointer without disturbing the stack that this test
    // is running on. The handler is called directly because the test has to see r1 afterwards.
    PPCContext context = *system::GuestThreadState::Current()->context();
    // Sign-extended to 0xFFFFFFFF80007F00 on purpose: r1 must come out with its upper half clear.
    context.r3.s64 = static_cast<int32_t>(0x80007F00);
    context.r4.u64 = thread.guest_address();
    context.r5.u64 = 0x80009000, context.r6.u64 = 0x80008000, context.r7.u64 = 0x80004000;
    GuestKernel::FindExport("KeSetCurrentStackPointers")(context, guest.memory.virtual_membase());
    EXPECT_EQ(context.r1.u64, 0x80007F00);
    EXPECT_EQ(thread->stack_allocation_base, 0x80009000);
    // Base and limit are kept both in the thread's record and in the processor's, and the two must
    // agree.
    EXPECT_EQ(thread->stack_base, 0x80008000);
    EXPECT_EQ(kpcr->stack_base, 0x80008000);
    EXPECT_EQ(thread->stack_limit, 0x80004000);
    EXPECT_EQ(kpcr->stack_limit, 0x80004000);
  });
}

}  // namespace
