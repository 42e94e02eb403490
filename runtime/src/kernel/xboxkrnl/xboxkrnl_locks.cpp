// Read-write locks, which the guest keeps in its own memory.
//
// One is handed over when it is released: to all waiting readers when a writer
// leaves, else to one waiting writer. Who waits is counted already, so it holds the lock when its
// wait ends.

#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/guest_spin_lock.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::XEvent;
using system::XObject;
using system::XSemaphore;

// The count is the number of holders and waiters less one, so a free lock stands at -1. One writer
// inside with two readers and a writer waiting makes 3.
constexpr int32_t kFree = -1;
constexpr int32_t kNoReaderLimit = 0x7FFFFFFF;
constexpr uint32_t kWaitReasonLock = 7;

// Sleeps on a header inside the lock itself. Callers must have left the spin lock first, since the
// releasing thread needs it to reach the hand-over.
void WaitForHandOver(DISPATCHER_HEADER* header) {
  if (const auto object = XObject::FromGuestObject(KernelState::Shared(), header)) {
    object->WaitForSignal(kWaitReasonLock, kKernelMode, false, nullptr);
  }
}

// The signal stays set if the chosen writer has counted itself but has not yet begun to wait, so
// the wake is not lost in that gap.
void HandOverToWriter(ERWLOCK* lock) {
  if (const auto event =
          XObject::FromGuestObject<XEvent>(KernelState::Shared(), &lock->writer_event)) {
    event->Set(0, false);
  }
}

// One release carries the whole batch, a unit for each reader that was counted as waiting,
// including those that have yet to start their wait.
void HandOverToReaders(ERWLOCK* lock, int32_t count) {
  if (const auto semaphore = XObject::FromGuestObject<XSemaphore>(KernelState::Shared(),
                                                                  &lock->reader_semaphore.header)) {
    semaphore->Release(count, nullptr);
  }
}

// Whether a reader may join: the lock is free, or readers hold it and no writer waits.
bool IsOpenToReaders(const ERWLOCK& lock) {
  return lock.lock_count < 0 || (lock.readers_in && !lock.writers_waiting);
}

}  // namespace

void ExInitializeReadWriteLock_entry(MappedPtr<ERWLOCK> lock) {
  if (!lock) return;
  lock->lock_count = kFree;
  lock->writers_waiting = 0;
  lock->readers_waiting = 0;
  lock->readers_in = 0;
  // A synchronization event resets itself as it lets one thread through, so one hand-over admits
  // one writer.
  lock->writer_event = NewHeader(kSynchronizationEvent, 0);
  lock->reader_semaphore.header = NewHeader(kSemaphoreObject, 0);
  lock->reader_semaphore.limit = kNoReaderLimit;
  lock->spin_lock = 0;
}
ZUB_EXPORT(ExInitializeReadWriteLock);

void ExAcquireReadWriteLockExclusive_entry(PPCContext& context, MappedPtr<ERWLOCK> lock) {
  if (!lock) return;
  {
    const GuestSpinLockGuard counters(context, &lock->spin_lock);
    // This must be read before the count goes up. A caller that finds the lock taken stays
    // counted, and the thread that releases the lock passes it on without this one touching the
    // counters again.
    const bool was_free = lock->lock_count == kFree;
    lock->lock_count += 1;
    if (was_free) return;
    lock->writers_waiting += 1;
  }
  WaitForHandOver(&lock->writer_event);
}
ZUB_EXPORT(ExAcquireReadWriteLockExclusive);

bool ExTryToAcquireReadWriteLockExclusive_entry(PPCContext& context, MappedPtr<ERWLOCK> lock) {
  if (!lock) return false;
  const GuestSpinLockGuard counters(context, &lock->spin_lock);
  if (lock->lock_count >= 0) return false;
  // From -1 to 0, the same result as the increment in the waiting version. A failed try leaves the
  // counters untouched, so nobody hands the lock to a caller that went away.
  lock->lock_count = 0;
  return true;
}
ZUB_EXPORT(ExTryToAcquireReadWriteLockExclusive);

void ExAcquireReadWriteLockShared_entry(PPCContext& context, MappedPtr<ERWLOCK> lock) {
  if (!lock) return;
  {
    const GuestSpinLockGuard counters(context, &lock->spin_lock);
    // Decided before this reader is counted, because the increment would make a free lock look
    // taken. Once a writer waits, new readers queue behind it, so a stream of readers cannot keep
    // it out.
    const bool joins = IsOpenToReaders(*lock);
    lock->lock_count += 1;
    if (joins) {
      lock->readers_in += 1;
      return;
    }
    lock->readers_waiting += 1;
  }
  WaitForHandOver(&lock->reader_semaphore.header);
}
ZUB_EXPORT(ExAcquireReadWriteLockShared);

bool ExTryToAcquireReadWriteLockShared_entry(PPCContext& context, MappedPtr<ERWLOCK> lock) {
  if (!lock) return false;
  const GuestSpinLockGuard counters(context, &lock->spin_lock);
  if (!IsOpenToReaders(*lock)) return false;
  lock->lock_count += 1;
  lock->readers_in += 1;
  return true;
}
ZUB_EXPORT(ExTryToAcquireReadWriteLockShared);

// Serves readers and writers alike, and tells them apart by readers_in, which is zero while a
// writer holds the lock. Suppose a writer leaves with two readers and a writer waiting: the count
// goes from 3 to 2 and both readers enter. The first reader to leave makes it 1, the last makes it
// 0 and wakes the writer, whose own release brings back -1.
void ExReleaseReadWriteLock_entry(PPCContext& context, MappedPtr<ERWLOCK> lock) {
  if (!lock) return;
  uint32_t readers_to_admit = 0;
  {
    const GuestSpinLockGuard counters(context, &lock->spin_lock);
    const int32_t count = lock->lock_count;
    lock->lock_count = count - 1;
    if (count <= 0) {
      lock->readers_in = 0;
      return;
    }
    if (lock->readers_in) {
      lock->readers_in -= 1;
      // Other readers are still inside, and the last of them does the hand-over.
      if (lock->readers_in) return;
    } else {
      readers_to_admit = lock->readers_waiting;
    }
    if (readers_to_admit) {
      // The new holders are entered here, under the spin lock and before they wake, so that a
      // thread arriving in between finds the lock taken.
      lock->readers_in = readers_to_admit;
      lock->readers_waiting = 0;
    } else {
      lock->writers_waiting -= 1;
    }
  }
  if (readers_to_admit) {
    HandOverToReaders(lock.get(), readers_to_admit);
  } else {
    HandOverToWriter(lock.get());
  }
}
ZUB_EXPORT(ExReleaseReadWriteLock);

}  // namespace zub::kernel::xboxkrnl
