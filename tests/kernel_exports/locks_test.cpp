/*
 * Calls the kernel's exports for spin locks, interrupt levels, queued APC and DPC records,
 * read-write locks and interlocked lists by name, and checks both the returned values and the
 * guest structures they change. Within guest.Run, later calls rely on the state that earlier ones
 * left. Where threads compete, guest.Start launches bodies that capture the test's locals by
 * reference, and GuestKernel::Join comes before the final state is read.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "eventually.h"
#include "guest_kernel.h"
#include "zub/guest/host_services.h"

namespace {

using namespace zub;
using test::GuestKernel;

struct LockExports : testing::Test {
  // Reads the level from the processor block of the calling guest thread, so it needs a current
  // XThread.
  uint8_t irql() { return guest.At<KPCR>(system::XThread::Current()->kpcr_address())->irql; }
  GuestKernel guest;
};

TEST_F(LockExports, SpinLocksRaiseTheLevel) {
  guest.Run([&] {
    const auto lock = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("KfAcquireSpinLock", lock), 0u);
    // The lock word holds the KPCR address of its owner rather than a flag; 0 means free.
    EXPECT_EQ(*lock, system::XThread::Current()->kpcr_address());
    EXPECT_EQ(irql(), 2);
    EXPECT_EQ(guest.Call("KeTryToAcquireSpinLockAtRaisedIrql", lock), 0u);
    guest.Call("KfReleaseSpinLock", lock, 0);
    EXPECT_EQ(*lock, 0u);
    EXPECT_EQ(irql(), 0);
    EXPECT_EQ(guest.Call("KeTryToAcquireSpinLockAtRaisedIrql", lock), 1u);
    guest.Call("KeReleaseSpinLockFromRaisedIrql", lock);
    EXPECT_EQ(*lock, 0u);
    guest.Call("KeAcquireSpinLockAtRaisedIrql", lock);
    EXPECT_EQ(*lock, system::XThread::Current()->kpcr_address());
    // The AtRaisedIrql variants leave the level alone, so it is still 0 although the lock is held.
    EXPECT_EQ(irql(), 0);

    EXPECT_EQ(guest.Call("KeRaiseIrqlToDpcLevel"), 0u);
    // The old level comes back, here 2, and the new one is set even though 1 is lower.
    EXPECT_EQ(guest.Call("KfRaiseIrql", 1), 2u);
    EXPECT_EQ(irql(), 1);
    guest.Call("KfLowerIrql", 0);
    EXPECT_EQ(irql(), 0);
  });
}

// The owner of a lock may have been ended while it ran guest code.
TEST_F(LockExports, ThreadsThatWaitForALockCanBeEnded) {
  // The word is set to 1 by hand, so no owner exists that could release it, and a waiter stays in
  // its wait until it is ended.
  const auto lock = guest.New<be_u32>();
  *lock = 1;
  for (const char* name : {"KfAcquireSpinLock", "KeAcquireSpinLockAtRaisedIrql"}) {
    std::atomic<bool> has_begun = false;
    const auto waiter = guest.Start([&] {
      has_begun = true;
      guest.Call(name, lock);
    });
    // The flag is set before the call, so the thread may be ended just before its wait or during
    // it. Join has to return either way.
    ASSERT_TRUE(test::Eventually([&] { return has_begun.load(); }));
    waiter->ForceTerminate(0);
    GuestKernel::Join(waiter);
    EXPECT_EQ(*lock, 1u) << name;
  }
}

// On the console it is on another processor, so also a thread that has disabled interrupts waits.
TEST_F(LockExports, AThreadThatWaitsForALockLetsItsOwnerGoOn) {
  const auto read_write_lock = guest.New<ERWLOCK>();
  // This spin lock is part of the read-write lock, so holding it holds up both kinds of wait
  // below: the plain acquire and the exclusive one.
  const auto lock = read_write_lock.member(&ERWLOCK::spin_lock);
  const std::function<void()> waits_of[] = {
      [&] {
        guest.Call("KfAcquireSpinLock", lock);
        guest.Call("KfReleaseSpinLock", lock, 0);
      },
      [&] { guest.Call("ExAcquireReadWriteLockExclusive", read_write_lock); },
  };
  // Runs the body with guest interrupts disabled. The check after the body shows that a wait which
  // let others go on has disabled them again before returning.
  const auto in_section = [](auto body) {
    PPCContext& context = *system::GuestThreadState::Current()->context();
    guest::DisableGuestInterrupts(context);
    body();
    EXPECT_EQ(guest::ReadGuestMsr(), 0u);
    guest::RestoreGuestInterrupts(context, 0x8000);
  };
  guest.Run([&] {
    guest.Call("ExInitializeReadWriteLock", read_write_lock);
    for (const auto& wait : waits_of) {
      guest.Call("KeAcquireSpinLockAtRaisedIrql", lock);
      std::atomic<bool> waits = false;
      const auto waiter = guest.Start([&] {
        in_section([&] {
          waits = true;
          wait();
        });
      });
      // The waiter sets this inside its section, so the owner enters its own section below while
      // the waiter is still in one. If the wait did not give way, neither thread would get
      // further.
      ASSERT_TRUE(test::Eventually([&] { return waits.load(); }));
      in_section([] {});  // as its atomic updates are, and its writes to pages that are watched
      guest.Call("KeReleaseSpinLockFromRaisedIrql", lock);
      GuestKernel::Join(waiter);
    }
  });
}

TEST_F(LockExports, CallRecordsAreQueuedOnce) {
  guest.Run([&] {
    const auto apc = guest.New<KAPC>();
    EXPECT_EQ(guest.Call("KeInsertQueueApc", apc, 0, 0, 0), 0u);
    // The body reports a failure because the record is taken off the queue again before it may
    // run.
    guest.Call("KeInitializeApc", apc, system::XThread::Current()->guest_object(), 0, 0,
               GuestKernel::kRunBody, 1, GuestKernel::AddBody([] { ADD_FAILURE(); }));
    EXPECT_EQ(guest.Call("KeInsertQueueApc", apc, 1, 2, 0), 1u);
    EXPECT_EQ(guest.Call("KeInsertQueueApc", apc, 1, 2, 0), 0u);
    EXPECT_EQ(guest.Call("KeRemoveQueueApc", apc), 1u);
    EXPECT_EQ(guest.Call("KeRemoveQueueApc", apc), 0u);

    const auto dpc = guest.New<KDPC>();
    std::memset(dpc.get(), 0x55, sizeof(KDPC));  // as on a stack
    guest.Call("KeInitializeDpc", dpc, 1, 2);
    EXPECT_EQ(dpc->type, 19);
    EXPECT_EQ(guest.Call("KeInsertQueueDpc", dpc, 3, 4), 1u);
    EXPECT_EQ(guest.Call("KeInsertQueueDpc", dpc, 5, 6), 0u);
    EXPECT_EQ(dpc->system_argument1, 3u);
    EXPECT_EQ(guest.Call("KeRemoveQueueDpc", dpc), 1u);
    EXPECT_EQ(guest.Call("KeRemoveQueueDpc", dpc), 0u);
  });
}

TEST_F(LockExports, ReadWriteLocksCountTheirHolders) {
  guest.Run([&] {
    const auto lock = guest.New<ERWLOCK>();
    guest.Call("ExInitializeReadWriteLock", lock);
    // With readers the count is one less than their number: -1 when free, 1 with two of them.
    EXPECT_EQ(lock->lock_count, -1);
    EXPECT_EQ(lock->reader_semaphore.limit, 0x7FFFFFFFu);

    guest.Call("ExAcquireReadWriteLockShared", lock);
    EXPECT_EQ(guest.Call("ExTryToAcquireReadWriteLockShared", lock), 1u);
    EXPECT_EQ(lock->lock_count, 1);
    EXPECT_EQ(lock->readers_in, 2u);
    EXPECT_EQ(guest.Call("ExTryToAcquireReadWriteLockExclusive", lock), 0u);
    guest.Call("ExReleaseReadWriteLock", lock);
    guest.Call("ExReleaseReadWriteLock", lock);
    EXPECT_EQ(lock->lock_count, -1);
    EXPECT_EQ(guest.Call("ExTryToAcquireReadWriteLockExclusive", lock), 1u);
    EXPECT_EQ(guest.Call("ExTryToAcquireReadWriteLockShared", lock), 0u);
    guest.Call("ExReleaseReadWriteLock", lock);
    EXPECT_EQ(lock->lock_count, -1);
  });
}

TEST_F(LockExports, ReadWriteLocksKeepWritersAlone) {
  const auto lock = guest.New<ERWLOCK>();
  std::vector<system::object_ref<system::XThread>> threads;
  // A plain int that the lock alone protects. It is odd between a writer's two increments, so a
  // reader let in beside a writer can see an odd value, and two writers at once can lose an
  // increment.
  int value = 0;
  guest.Run([&] { guest.Call("ExInitializeReadWriteLock", lock); });
  constexpr int kRounds = 2000;
  for (int writer = 0; writer < 2; ++writer) {
    threads.push_back(guest.Start([&] {
      for (int i = 0; i < kRounds; ++i) {
        guest.Call("ExAcquireReadWriteLockExclusive", lock);
        value += 1;
        value += 1;
        guest.Call("ExReleaseReadWriteLock", lock);
      }
    }));
  }
  for (int reader = 0; reader < 3; ++reader) {
    threads.push_back(guest.Start([&] {
      for (int i = 0; i < kRounds; ++i) {
        guest.Call("ExAcquireReadWriteLockShared", lock);
        EXPECT_EQ(value % 2, 0);
        guest.Call("ExReleaseReadWriteLock", lock);
      }
    }));
  }
  for (const auto& thread : threads) GuestKernel::Join(thread);
  EXPECT_EQ(value, 2 * 2 * kRounds);
  EXPECT_EQ(lock->lock_count, -1);
}

TEST_F(LockExports, InterlockedLists) {
  guest.Run([&] {
    const auto header = guest.New<SLIST_HEADER>();
    const auto first = guest.New<be_u32>();
    const auto second = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("InterlockedPopEntrySList", header), 0u);
    EXPECT_EQ(guest.Call("InterlockedPushEntrySList", header, first), 0u);
    EXPECT_EQ(guest.Call("InterlockedPushEntrySList", header, second), first.guest_address());
    EXPECT_EQ(header->depth, 2);
    // Pushes advance the sequence and pops do not: it is 2 after two pushes, still 2 after the pop
    // below, and 0 after the flush.
    EXPECT_EQ(header->sequence, 2);
    EXPECT_EQ(*second, first.guest_address());
    EXPECT_EQ(guest.Call("InterlockedPopEntrySList", header), second.guest_address());
    EXPECT_EQ(header->depth, 1);
    EXPECT_EQ(header->sequence, 2);
    EXPECT_EQ(guest.Call("InterlockedFlushSList", header), first.guest_address());
    EXPECT_EQ(header->sequence, 0);
  });

  // No entry is lost or handed out twice.
  const auto header = guest.New<SLIST_HEADER>();
  std::vector<system::object_ref<system::XThread>> threads;
  for (int i = 0; i < 4; ++i) {
    threads.push_back(guest.Start([&] {
      guest.Call("InterlockedPushEntrySList", header, guest.New<be_u32>(8));
      for (int round = 0; round < 5000; ++round) {
        const uint32_t entry = guest.Call("InterlockedPopEntrySList", header);
        if (!entry) continue;
        // The first word is the list's link, so the second serves as a mark. It is 1 while a
        // thread holds the entry, and a second holder could find it set.
        be_u32& owner = guest.At<be_u32>(entry).get()[1];
        EXPECT_EQ(owner, 0u);
        owner = 1;
        owner = 0;
        guest.Call("InterlockedPushEntrySList", header, entry);
      }
    }));
  }
  for (const auto& thread : threads) GuestKernel::Join(thread);
  EXPECT_EQ(header->depth, 4);
}

}  // namespace
