// Guest threads: how they start, wait for each other, are stopped and end.

#include <spdlog/details/null_mutex.h>
#include <spdlog/sinks/base_sink.h>
#include <spdlog/sinks/stdout_sinks.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "kernel_fixture.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/guest/host_services.h"
#include "zub/system/guest_apc.h"

IMPORT(ExAcquireReadWriteLockExclusive);
IMPORT(ExAcquireReadWriteLockShared);
IMPORT(ExCreateThread);
IMPORT(ExInitializeReadWriteLock);
IMPORT(ExReleaseReadWriteLock);
IMPORT(ExTerminateThread);
IMPORT(InterlockedPopEntrySList);
IMPORT(InterlockedPushEntrySList);
IMPORT(KeDelayExecutionThread);
IMPORT(KeEnterCriticalRegion);
IMPORT(KeInsertQueueApc);
IMPORT(KeReleaseSemaphore);
IMPORT(KeSetEvent);
IMPORT(KeSuspendThread);
IMPORT(KeWaitForMultipleObjects);
IMPORT(KeWaitForSingleObject);
IMPORT(NtClose);
IMPORT(NtCreateMutant);
IMPORT(NtCreateSemaphore);
IMPORT(NtCreateTimer);
IMPORT(NtQueueApcThread);
IMPORT(NtReleaseMutant);
IMPORT(NtReleaseSemaphore);
IMPORT(NtSetEvent);
IMPORT(NtSetTimerEx);
IMPORT(NtWaitForSingleObjectEx);

namespace zub::test {
namespace {

using std::chrono::milliseconds;
using system::object_ref;
using system::XThread;

class ThreadTest : public KernelTest {};

// The thread writes these big-endian words into guest memory, and the host reads them after the
// join.
struct StartRecord {
  be_u32 r3, r4, r5, stack_pointer, saved_exceptions;
};

// Stands in for the start-up routine, which gets the start address in r3 and the start context in
// r4. The context is the address of the record to fill.
void RecordStart(PPCContext& ctx, uint8_t* base) {
  auto& record = At<StartRecord>(base, ctx.r4.u32);
  record.r3 = ctx.r3.u32;
  record.r4 = ctx.r4.u32;
  record.r5 = ctx.r5.u32;
  record.stack_pointer = ctx.r1.u32;
  // These six bits of MXCSR mask the floating-point exceptions. With all of them set, no such
  // exception traps.
  record.saved_exceptions = ctx.mxcsr & 0x1F80;
  ctx.r3.u64 = 5;
}

// Leaves r3 alone, so the start context comes back as the exit status.
void ReturnContext(PPCContext&, uint8_t*) {}

TEST_F(ThreadTest, StartsWithItsRecordsAndArguments) {
  const auto record = guest.New<StartRecord>();
  const uint32_t address = record.guest_address();
  // The thread is made suspended so that its records can be checked before any guest code runs.
  // The start address is only handed to the start-up routine here and is not called. In the flags,
  // the top byte 0x02 has bit 1 set, which puts the thread on processor 1.
  auto thread = system::NewObject<XThread>(
      kernel, XThread::StartOptions{.stack_size = 1,
                                    .startup_routine = Place(RecordStart),
                                    .start_address = 0x82010F00,
                                    .start_context = address,
                                    .creation_flags = 0x02000000 | system::kCreateSuspended});
  ASSERT_EQ(thread->Create(), X_STATUS_SUCCESS);

  const uint32_t kthread = thread->guest_object();
  const KTHREAD& fields = *thread->Record();
  const auto& kpcr = *memory.TranslateVirtual<KPCR>(thread->kpcr_address());
  EXPECT_EQ(kthread & 0x1F, 0x18u);
  EXPECT_EQ(fields.header.type, kThreadObject);
  EXPECT_EQ(fields.header.native.handle, thread->handle());
  EXPECT_EQ(fields.suspend_count, 1);
  EXPECT_EQ(fields.current_cpu, 1);
  // The list is empty, so its head points to itself.
  EXPECT_EQ(fields.apc_lists[kUserMode].next, kthread + 0x7C);
  // The requested size of 1 is raised to 0x10000 bytes.
  EXPECT_EQ(fields.stack_base - fields.stack_limit, 0x10000u);
  EXPECT_EQ(*memory.TranslateVirtual<uint8_t>(fields.stack_limit), 0xBE);
  EXPECT_EQ(kpcr.current_thread, kthread);
  EXPECT_EQ(kpcr.tls_block, fields.tls_slots);
  const KPROCESS& process = kernel->kernel_block()->title_process;
  EXPECT_EQ(process.thread_count, 1u);
  EXPECT_EQ(process.threads.next, kthread + offsetof(KTHREAD, process_link));
  uint32_t value = 1;
  // Slots run from 0 to 1023. The last one reads as zero before its first use, and the one after
  // it is refused.
  EXPECT_TRUE(thread->ReadTlsSlot(1023, &value));
  EXPECT_EQ(value, 0u);
  EXPECT_FALSE(thread->WriteTlsSlot(1024, 1));

  // Kept from before the run, so that the later comparison does not depend on what the thread's
  // end leaves in the record.
  const uint32_t stack_base = fields.stack_base;
  EXPECT_EQ(thread->Resume(), X_STATUS_SUCCESS);
  EXPECT_EQ(Join(thread), 0u);  // what the start-up routine returns is not the exit status
  EXPECT_EQ(record->r3, 0x82010F00u);
  EXPECT_EQ(record->r4, address);
  EXPECT_EQ(record->r5, 0u);
  EXPECT_EQ(record->stack_pointer, stack_base);
  EXPECT_EQ(record->saved_exceptions, 0x1F80u);
  EXPECT_EQ(fields.header.signal_state, 1u);
  EXPECT_EQ(fields.terminated, 1);
  EXPECT_EQ(process.thread_count, 0u);
  // With its only thread unlinked, both ends of the list point to the same place, the head.
  EXPECT_EQ(process.threads.next, process.threads.previous);

  // Without a start-up routine the value that the start address returns is the exit status.
  EXPECT_EQ(Join(Start(ReturnContext, 41)), 41u);
}

// Every worker passes through every kind of lock; what the locks guard is counted without atomics.
struct Shared {
  // An addition to one of these fields is a separate load and store. Two threads that a lock fails
  // to keep apart lose additions, and the totals checked at the end fall short.
  be_u32 semaphore, mutant;
  be_u32 in_mutant, in_exclusive;
  be_u32 torn_reads;
  be_u32 pushed, popped;
  // The lock test keeps these two equal outside the exclusive section. TakeTurns uses the same
  // words as the array of object addresses for its wait.
  be_u32 pair[2];
  ERWLOCK lock;
  SLIST_HEADER list;
  // An event takes 16 bytes, so with this alignment own ^ 16 leads from either one to the other.
  alignas(32) KEVENT turn[2];  // their addresses differ in one bit
  KSEMAPHORE finished;
  struct {
    be_u32 next;
    be_u32 unused;
  } entries[64];
};
// Must be a multiple of 3 for the exclusive count to come out: 100 of 300 rounds are exclusive,
// which makes 600 for six workers.
constexpr uint32_t kRounds = 300;

void UseEveryLock(PPCContext& ctx, uint8_t* base) {
  const uint32_t address = ctx.r3.u32;
  auto& shared = At<Shared>(base, address);
  const uint32_t lock = address + offsetof(Shared, lock);
  const uint32_t list = address + offsetof(Shared, list);
  for (uint32_t i = 0; i < kRounds; ++i) {
    // The semaphore lets three of the six workers in, and the mutant then lets one of those three
    // on, so both kinds of wait really block.
    Call(ctx, base, __imp__NtWaitForSingleObjectEx, shared.semaphore.value(), 1, 0, 0);
    Call(ctx, base, __imp__NtWaitForSingleObjectEx, shared.mutant.value(), 1, 0, 0);
    shared.in_mutant += 1;
    Call(ctx, base, __imp__NtReleaseMutant, shared.mutant.value());
    Call(ctx, base, __imp__NtReleaseSemaphore, shared.semaphore.value(), 1, 0);

    if (i % 3 == 0) {
      Call(ctx, base, __imp__ExAcquireReadWriteLockExclusive, lock);
      // Between the two additions the pair differs. A reader let in at that moment would see it.
      shared.pair[0] += 1;
      shared.in_exclusive += 1;
      shared.pair[1] += 1;
    } else {
      Call(ctx, base, __imp__ExAcquireReadWriteLockShared, lock);
      // Readers run side by side, so they set a flag where a count could lose additions.
      if (shared.pair[0].value() != shared.pair[1].value()) shared.torn_reads = 1;
    }
    Call(ctx, base, __imp__ExReleaseReadWriteLock, lock);

    // The entry belongs to this worker alone until it is pushed back. An empty list gives 0, and
    // then there is nothing to return.
    const uint32_t entry = Call(ctx, base, __imp__InterlockedPopEntrySList, list);
    if (entry) Call(ctx, base, __imp__InterlockedPushEntrySList, list, entry);
  }
  // Comes last, when the worker is done with the shared data. Each worker adds one, and the limit
  // of six has room for them all.
  Call(ctx, base, __imp__KeReleaseSemaphore, address + offsetof(Shared, finished), 0, 1, 0);
  ctx.r3.u64 = 0;
}

TEST_F(ThreadTest, LocksOfEveryKindKeepThreadsApart) {
  constexpr uint32_t kWorkers = 6;
  const auto shared = guest.New<Shared>();
  const uint32_t address = shared.guest_address();
  auto semaphore = system::MakeObject<system::XSemaphore>(kernel);
  ASSERT_TRUE(semaphore->SetupNew(3, 3));
  auto mutant = system::MakeObject<system::XMutant>(kernel);
  mutant->SetupNew(false);
  shared->semaphore = semaphore->handle();
  shared->mutant = mutant->handle();
  shared->finished.header.type = kSemaphoreObject;
  shared->finished.limit = kWorkers;
  // The calls are made from a host thread, so an empty context serves to carry their arguments.
  PPCContext no_context = {};
  Call(no_context, memory.virtual_membase(), __imp__ExInitializeReadWriteLock,
       address + offsetof(Shared, lock));
  for (uint32_t i = 0; i < std::size(shared->entries); ++i) {
    Call(no_context, memory.virtual_membase(), __imp__InterlockedPushEntrySList,
         address + offsetof(Shared, list), address + offsetof(Shared, entries) + 8 * i);
  }

  const uint32_t function = Place(UseEveryLock);
  std::vector<object_ref<XThread>> threads;
  for (uint32_t i = 0; i < kWorkers; ++i) threads.push_back(Start(function, address));
  // Workers may have released the semaphore by now, so this lookup has to lead to the same count
  // that their calls raise.
  auto finished = system::XObject::FromGuestObject(kernel, &shared->finished.header);
  ASSERT_TRUE(finished);
  for (uint32_t i = 0; i < kWorkers; ++i) {
    EXPECT_EQ(finished->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  }
  for (const auto& thread : threads) EXPECT_EQ(Join(thread), 0u);
  EXPECT_EQ(shared->in_mutant, kWorkers * kRounds);
  EXPECT_EQ(shared->in_exclusive, kWorkers * kRounds / 3);
  EXPECT_EQ(shared->torn_reads, 0u);
  // A lock that nobody holds has a count of -1. Each acquire must have been undone by its release,
  // and the 64 entries must all be back in the list.
  EXPECT_EQ(shared->lock.lock_count, -1);
  EXPECT_EQ(shared->list.depth, 64);
}

// Two threads hand a turn back and forth, one through a wait for several objects.
void TakeTurns(PPCContext& ctx, uint8_t* base) {
  // The record is aligned to 32 bytes, so bit 0 of its address is free to tell the two sides
  // apart.
  const uint32_t address = ctx.r3.u32 & ~1u;
  const uint32_t side = ctx.r3.u32 & 1;
  auto& shared = At<Shared>(base, address);
  const uint32_t own = address + static_cast<uint32_t>(offsetof(Shared, turn)) + 16 * side;
  const uint32_t other = own ^ 16;
  uint32_t failures = 0;
  for (uint32_t i = 0; i < kRounds; ++i) {
    if (side) {
      // The semaphore comes first and is never released, so the wait has to end with index 1, that
      // of the event. Only this side writes the array, so the two threads do not collide over it.
      shared.pair[0] = address + static_cast<uint32_t>(offsetof(Shared, finished));
      shared.pair[1] = own;
      failures += Call(ctx, base, __imp__KeWaitForMultipleObjects, 2,
                       address + offsetof(Shared, pair), 1, 3, 1, 0, 0, 0) != 1;
    } else {
      failures += Call(ctx, base, __imp__KeWaitForSingleObject, own, 3, 1, 0, 0) != 0;
    }
    // Nothing but the turn guards this addition. If both threads ever ran at once, the total of
    // 600 could fall short.
    shared.in_mutant += 1;
    Call(ctx, base, __imp__KeSetEvent, other, 1, 0);
  }
  ctx.r3.u64 = failures;
}

TEST_F(ThreadTest, EventsHandTheTurnOver) {
  const auto shared = guest.New<Shared>();
  const uint32_t address = shared.guest_address();
  // A synchronization event is cleared by the wait it ends. Were it to stay set, a thread could go
  // twice in a row. Just one starts signaled, or both threads would go at once.
  shared->turn[0].type = shared->turn[1].type = kSynchronizationEvent;
  shared->turn[0].signal_state = 1;
  shared->finished.header.type = kSemaphoreObject;
  shared->finished.limit = 1;
  const uint32_t function = Place(TakeTurns);
  const auto first = Start(function, address);
  const auto second = Start(function, address | 1);
  EXPECT_EQ(Join(first), 0u);
  EXPECT_EQ(Join(second), 0u);
  EXPECT_EQ(shared->in_mutant, 2 * kRounds);
}

struct CallRecord {
  be_u32 event, timer;
  be_u32 calls;
  be_u32 arguments[3];
  be_u32 ready;
  be_u32 waits_ended;
  be_s64 due_time;
  be_u32 routine;
};
// The three argument registers are taken by the call's own values, so the routine finds its record
// through this address. It is set before the threads start.
uint32_t call_record;

void RecordCall(PPCContext& ctx, uint8_t* base) {
  auto& record = At<CallRecord>(base, call_record);
  record.arguments[0] = ctx.r3.u32;
  record.arguments[1] = ctx.r4.u32;
  record.arguments[2] = ctx.r5.u32;
  record.calls += 1;
}

// Arms a periodic timer and waits alertably until its routine has run three times and another
// thread's call has.
void WaitForCalls(PPCContext& ctx, uint8_t* base) {
  const uint32_t address = ctx.r3.u32;
  auto& record = At<CallRecord>(base, address);
  // This is 1 ms from now. The 0x77 in the call below reaches the routine as its first argument
  // and ends up as the thread's exit status.
  record.due_time = -10'000;
  Call(ctx, base, __imp__NtSetTimerEx, record.timer.value(),
       address + offsetof(CallRecord, due_time), record.routine.value(), 1, 0x77, 0, 1);
  // Nobody sets the event, so only delivered calls end the wait. The routine runs on this same
  // thread during the wait, which is why the count needs no lock.
  while (record.calls < 3) {
    if (Call(ctx, base, __imp__NtWaitForSingleObjectEx, record.event.value(), 1, 1, 0) ==
        X_STATUS_USER_APC) {
      record.waits_ended += 1;
    }
  }
  ctx.r3.u64 = record.arguments[0];
}

TEST_F(ThreadTest, AlertableWaitsRunTheCallsOfTimersAndThreads) {
  const auto record = guest.New<CallRecord>();
  call_record = record.guest_address();
  auto event = system::MakeObject<system::XEvent>(kernel);
  event->SetupNew(false, false);
  auto timer = system::MakeObject<system::XTimer>(kernel);
  timer->SetupNew(1);
  record->event = event->handle();
  record->timer = timer->handle();
  record->routine = Place(RecordCall);
  const auto waiter = Start(WaitForCalls, call_record);
  EXPECT_EQ(Join(waiter), 0x77u);
  // One wait may end for two expiries.
  const uint32_t calls = record->calls;
  EXPECT_GE(calls, 3u);
  EXPECT_GE(record->waits_ended, 1u);
  EXPECT_EQ(timer->Cancel(), X_STATUS_SUCCESS);

  // A call that was queued before the thread starts runs first.
  const auto late = Start(ReturnContext, 3, system::kCreateSuspended);
  // The thread's own code does not wait, so the call has to be delivered before the start address
  // is entered. The three values arrive in r3, r4 and r5.
  late->EnqueueApc(record->routine, 10, 11, 12);
  EXPECT_EQ(late->Resume(), X_STATUS_SUCCESS);
  Join(late);
  EXPECT_EQ(record->calls, calls + 1);
  EXPECT_EQ(record->arguments[0], 10u);
  EXPECT_EQ(record->arguments[1], 11u);
  EXPECT_EQ(record->arguments[2], 12u);
}

// A kernel routine gets the addresses of the call's four words. This one calls an odd context off
// and raises the first argument of the others.
void FilterCall(PPCContext& ctx, uint8_t* base) {
  // A zero in the routine's word keeps the call from being made. Of the contexts 20, 21 and 22,
  // the middle one is dropped.
  if (At<be_u32>(base, ctx.r5.u32) & 1) At<be_u32>(base, ctx.r4.u32) = 0;
  At<be_u32>(base, ctx.r6.u32) += 100;
}

// Queues its own record where no call is delivered, and returns.
void LeaveCallBehind(PPCContext& ctx, uint8_t* base) {
  const uint32_t apc = ctx.r3.u32;
  // Inside the region the queued call is held back, so it is still queued when the thread returns.
  Call(ctx, base, __imp__KeEnterCriticalRegion);
  Call(ctx, base, __imp__KeInsertQueueApc, apc, 1, 2, 0);
  // The record is already queued, so the second insertion must give 0. That value becomes the exit
  // status.
  const uint32_t failures = Call(ctx, base, __imp__KeInsertQueueApc, apc, 1, 2, 0);
  Call(ctx, base, __imp__KeDelayExecutionThread, 0, 1, apc + 3 * sizeof(KAPC));  // zeros
  ctx.r3.u64 = failures;
}

TEST_F(ThreadTest, RecordsOfTheGuestAreFilteredAndRunDown) {
  const auto record = guest.New<CallRecord>();
  call_record = record.guest_address();
  const auto records = guest.New<KAPC[4]>();
  KAPC* const apcs = *records;
  const uint32_t address = records.guest_address();
  const uint32_t routine = Place(RecordCall);
  const uint32_t filter = Place(FilterCall);
  const auto initialize = [&](int i, const object_ref<XThread>& thread, uint32_t context) {
    // RecordCall serves as both the rundown routine and the normal one. Its first argument tells
    // which it was: the record's address for the former, the context for the latter.
    kernel::xboxkrnl::InitializeGuestApc(&apcs[i], thread->guest_object(), filter, routine, routine,
                                         kUserMode, context);
  };
  PPCContext no_context = {};
  // The insertion is made from a host thread, which has no KPCR of its own, so r13 is pointed at a
  // block made for it.
  no_context.r13.u64 = memory.AllocKernelMemory(sizeof(KPCR));
  const auto thread = Start(ReturnContext, 0, system::kCreateSuspended);
  for (int i = 0; i < 3; ++i) {
    initialize(i, thread, 20 + i);
    EXPECT_TRUE(kernel::xboxkrnl::InsertGuestApc(&apcs[i], i, 0, 0, no_context));
  }
  thread->Resume();
  Join(thread);
  EXPECT_EQ(record->calls, 2u);
  EXPECT_EQ(record->arguments[0], 22u);
  // The last call had 2 as its first argument, and the filter added 100.
  EXPECT_EQ(record->arguments[1], 102u);

  const auto leaver = Start(LeaveCallBehind, address, system::kCreateSuspended);
  initialize(0, leaver, 0);
  leaver->Resume();
  EXPECT_EQ(Join(leaver), 0u);
  EXPECT_EQ(record->calls, 3u);
  EXPECT_EQ(record->arguments[0], address);
  // Running the record down also marks it as no longer queued.
  EXPECT_EQ(apcs[0].inserted, 0);
}

// Serves as a sign of life for the spinning threads. Some routines also store ~0 in it after a
// call that must not return.
std::atomic<uint64_t> spins;

// Makes no kernel call, so the thread has to be stopped from outside.
void Spin(PPCContext&, uint8_t*) {
  for (;;) ++spins;
}

void SuspendSelf(PPCContext& ctx, uint8_t* base) {
  // In guest code r13 holds the address of the thread's KPCR.
  const uint32_t thread = At<KPCR>(base, ctx.r13.u32).current_thread;
  Call(ctx, base, __imp__KeSuspendThread, thread);
  ctx.r3.u64 = 9;
}

TEST_F(ThreadTest, SuspendedThreadsStandStillUntilTheLastResume) {
  const auto thread = Start(Spin);
  while (!spins) std::this_thread::yield();
  // 99 is a value no call here reports, so it shows that the count is written even when it is 0.
  uint32_t count = 99;
  EXPECT_EQ(thread->Resume(&count), X_STATUS_SUCCESS);
  EXPECT_EQ(count, 0u);
  // The reported count is the one before the call: two suspensions give 0 and 1 and leave 2. The
  // resume of a running thread above must not have taken the count below zero.
  EXPECT_EQ(thread->Suspend(&count), X_STATUS_SUCCESS);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(thread->Suspend(&count), X_STATUS_SUCCESS);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(thread->SuspendCount(), 2);
  thread->Resume();
  // One suspension is left, and the thread must already be still when this is read. A single
  // further round of Spin would break the comparison.
  const uint64_t before = spins;
  std::this_thread::sleep_for(milliseconds(20));
  EXPECT_EQ(spins, before);
  thread->Resume();
  while (spins == before) std::this_thread::yield();

  // The loop below waits for the suspension. A resume that came before it would do nothing, and
  // the thread would then sleep on.
  const auto self = Start(SuspendSelf);
  while (!self->SuspendCount()) std::this_thread::yield();
  EXPECT_EQ(self->Resume(&count), X_STATUS_SUCCESS);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(Join(self), 9u);
}

void ExitFromCall(PPCContext& ctx, uint8_t* base) {
  Call(ctx, base, __imp__ExTerminateThread, 33);
  // Reached only if the termination came back to guest code.
  spins = ~0ull;
}

TEST_F(ThreadTest, ExitingLeavesGuestCodeAtOnce) {
  const uint32_t function = Place(ExitFromCall);
  spins = 0;
  EXPECT_EQ(Join(Start(function)), 33u);
  // From a call that is delivered at the start, two levels above the thread's first frame.
  const auto thread = Start(Spin, 0, system::kCreateSuspended);
  // The thread must end inside this call, before Spin is entered. A value of 0 in spins at the end
  // rules out both Spin and the store after the termination.
  thread->EnqueueApc(function, 0, 0, 0);
  thread->Resume();
  EXPECT_EQ(Join(thread), 33u);
  EXPECT_EQ(spins, 0u);
}

TEST_F(ThreadTest, TenThousandThreadsLeaveNothingBehind) {
  constexpr uint32_t kAtOnce = 10;
  const uint32_t function = Place(ReturnContext);
  const auto run = [&](uint32_t first_context) {
    std::vector<object_ref<XThread>> threads;
    for (uint32_t i = 0; i < kAtOnce; ++i) threads.push_back(Start(function, first_context + i));
    for (uint32_t i = 0; i < kAtOnce; ++i) {
      ASSERT_EQ(Join(threads[i]), first_context + i);
      // The vector drops only the pointers. The handle would keep each thread object in the table.
      threads[i]->DropHandleReference();
    }
  };
  // The first round comes before the baseline, so whatever is set up once and kept does not count
  // as a loss.
  run(0);
  const size_t objects = kernel->object_table()->CollectAllObjects().size();
  const uint32_t free_pages = memory.HeapForAddress(0x70000000)->unreserved_page_count();
  const uint32_t free_kernel_pages = memory.HeapForAddress(0x1000)->unreserved_page_count();
  for (uint32_t first = 0; first < 10'000; first += kAtOnce) run(first);
  EXPECT_EQ(memory.HeapForAddress(0x70000000)->unreserved_page_count(), free_pages);
  EXPECT_EQ(memory.HeapForAddress(0x1000)->unreserved_page_count(), free_kernel_pages);
  EXPECT_EQ(kernel->object_table()->CollectAllObjects().size(), objects);
}

// What a title's threads may be doing when its window is closed.

void WaitForEver(PPCContext& ctx, uint8_t* base) {
  Call(ctx, base, __imp__KeWaitForSingleObject, ctx.r3.u32, 0, 0, 0, 0);
}

// The due time that the test passes is 60 s away, so these threads cannot wake by themselves in
// time.
void SleepForEver(PPCContext& ctx, uint8_t* base) {
  Call(ctx, base, __imp__KeDelayExecutionThread, 0, 0, ctx.r3.u32);
}

void SpinWithInterruptsDisabled(PPCContext& ctx, uint8_t*) {
  // The section is never left, so ending the title must not wait for that.
  guest::DisableGuestInterrupts(ctx);
  for (;;) ++spins;
}

void CallWithoutEnd(PPCContext& ctx, uint8_t* base) {
  // The thread goes in and out of host code without pause, so the end may catch it on either side.
  for (;;) Call(ctx, base, __imp__NtClose, 0xF8000004);
}

// Each of these calls is answered with an error in the log.
void WarnWithoutEnd(PPCContext& ctx, uint8_t* base) {
  for (;;) Call(ctx, base, __imp__NtQueueApcThread, 0, 0, 0, 0, 0);
}

uint32_t spawned_function;

void SpawnThreads(PPCContext& ctx, uint8_t* base) {
  // Two such threads ask for 200 more while the title is being ended. The new ones are in no list
  // that the test keeps.
  for (int i = 0; i < 100; ++i) {
    Call(ctx, base, __imp__ExCreateThread, 0, 0x4000, 0, 0, spawned_function, 0, 0);
  }
  for (;;) ++spins;
}

void EndTitle(PPCContext&, uint8_t*) {
  // This is guest code calling into the host directly, so it marks the switch itself. Six threads
  // do so at once, and the call ends its own thread as well.
  platform::HostScope host;
  system::KernelState::Shared()->TerminateTitle();
}

// After a second the kernel says so and leaves the process with 0, which would pass for success.
class FailOnCriticalMessage : public spdlog::sinks::base_sink<spdlog::details::null_mutex> {
  void sink_it_(const spdlog::details::log_msg& message) override {
    EXPECT_NE(message.level, spdlog::level::critical) << fmt::to_string(message.payload);
  }
  void flush_() override {}
};

TEST_F(ThreadTest, ATitleEndsWithinASecondWhateverItsThreadsDo) {
  InitLogging({.sinks = {std::make_shared<FailOnCriticalMessage>()}});
  const auto record = guest.New<CallRecord>();
  const uint32_t address = record.guest_address();
  record->due_time = -600'000'000;
  // The event covers the first 16 bytes of the record. The due time starts at byte 32, so setting
  // it leaves the event zero.
  const uint32_t event = address;  // all zero: an event that nobody sets
  const uint32_t due_time = address + offsetof(CallRecord, due_time);
  spawned_function = Place(Spin);

  const struct {
    const char* name;
    RecompiledFunction function;
    uint32_t context;
    int threads;
    bool started = true;
  } titles[] = {
      {"spinning", Spin, 0, 4},
      {"waiting", WaitForEver, event, 20},
      {"sleeping", SleepForEver, due_time, 4},
      {"in an interrupt-disable section", SpinWithInterruptsDisabled, 0, 3},
      {"calling the kernel", CallWithoutEnd, 0, 4},
      {"writing to the log", WarnWithoutEnd, 0, 4},
      {"never started", Spin, 0, 4, false},
      {"starting threads", SpawnThreads, 0, 2},
      {"ending it themselves", EndTitle, 0, 6},
  };
  for (const auto& title : titles) {
    SCOPED_TRACE(title.name);
    spins = 0;
    const uint32_t function = Place(title.function);
    std::vector<object_ref<XThread>> threads;
    for (int i = 0; i < title.threads; ++i) {
      // Suspended at first, so that a thread that ends the title cannot do so while others are
      // still being made.
      threads.push_back(Start(function, title.context, system::kCreateSuspended));
    }
    for (const auto& thread : threads) {
      if (title.started) thread->Resume();
    }
    std::this_thread::sleep_for(milliseconds(20));
    // The same kernel goes on to the next title, so ending one must leave it able to start
    // threads. In the last case the title may have ended already, and a repeated call must do no
    // harm.
    kernel->TerminateTitle();
    constexpr int64_t kPoll = 0;
    for (const auto& thread : threads) {
      // A poll is enough, since each thread must have ended by the time TerminateTitle returns.
      EXPECT_EQ(thread->WaitForSignal(0, 0, false, &kPoll), X_STATUS_SUCCESS);
    }
    // This also covers the threads that SpawnThreads started.
    EXPECT_EQ(kernel->kernel_block()->title_process.thread_count, 0u);
  }
}

void EndTitleAndGoOn(PPCContext& ctx, uint8_t* base) {
  EndTitle(ctx, base);
  spins = ~0ull;
}

TEST_F(ThreadTest, AThreadThatEndsTheTitleEndsLast) {
  const auto spinner = Start(Spin);
  const auto caller = Start(EndTitleAndGoOn);
  // Once the caller is gone the other thread must be too, so the poll below does not wait.
  Join(caller);
  constexpr int64_t kPoll = 0;
  EXPECT_EQ(spinner->WaitForSignal(0, 0, false, &kPoll), X_STATUS_SUCCESS);
  EXPECT_NE(spins, ~0ull);
}

void WriteToNowhere(PPCContext& ctx, uint8_t* base) {
  // Set by hand so that the log has a known return address to report.
  ctx.lr = 0x820C1234;
  At<volatile uint32_t>(base, 0x10) = 1;
}

TEST_F(ThreadTest, ACrashTellsTheLogWhereTheGuestWas) {
  // This style runs the test program anew for the child instead of only forking, since a fork
  // keeps just the calling thread.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The statement runs in the child, and the match is made against its standard error, hence the
  // extra sink. The context 0x33 is still in r3 at the fault.
  EXPECT_DEATH(
      {
        AddLogSink(std::make_shared<spdlog::sinks::stderr_sink_mt>());
        Join(Start(WriteToNowhere, 0x33));
      },
      "access violation in thid .* write fault .*guest 00000010.; guest lr=820C1234 .* "
      "r3=00000033");
}

// Threads of the host may start some of the guest's while the title ends.
TEST_F(ThreadTest, OneThatWasBeingMadeEndsWithTheNextCall) {
  // The object exists, but Create has not been called, so the first end of the title finds no
  // running thread in it.
  const auto late =
      system::NewObject<XThread>(kernel, XThread::StartOptions{.start_address = Place(Spin)});
  kernel->TerminateTitle();
  // Making a thread still succeeds after the title has ended, so the second call has to find this
  // one and end it.
  ASSERT_EQ(late->Create(), X_STATUS_SUCCESS);
  kernel->TerminateTitle();
  constexpr int64_t kPoll = 0;
  EXPECT_EQ(late->WaitForSignal(0, 0, false, &kPoll), X_STATUS_SUCCESS);
}

}  // namespace
}  // namespace zub::test
