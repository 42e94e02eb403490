// Spin locks, interrupt request levels, critical regions, and asynchronous and deferred calls.
//
// All of them live in guest memory. The interrupt request level is a byte that the guest reads back
// and that blocks nothing; deferred calls are recorded and never run.

#include "guest_memory.h"
#include "guest_objects.h"
#include "zub/core/bits.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/guest_apc.h"
#include "zub/system/guest_spin_lock.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::XThread;

// An owner that is ended in guest code never lets go, so a waiter that has to end gives up.
void AcquireForGuest(PPCContext& context, be_u32* lock) {
  while (!TryAcquireGuestSpinLock(context, lock) && !platform::IsEnding()) GlobalMutex().Yield();
}

}  // namespace

// Spin locks. A held one contains its owner's KPCR address.

uint32_t KfAcquireSpinLock_entry(PPCContext& context, MappedPtr<be_u32> lock) {
  // The level goes up before the lock is tried. The old one is returned because the guest has to
  // hand it back to KfReleaseSpinLock.
  const uint8_t previous_irql = std::exchange(CallingKpcr(context).irql, kDispatchLevel);
  // Can come back without the lock, but only once the process is ending.
  AcquireForGuest(context, lock.get());
  return previous_irql;
}
ZUB_EXPORT(KfAcquireSpinLock);

void KfReleaseSpinLock_entry(PPCContext& context, MappedPtr<be_u32> lock, uint32_t previous_irql) {
  // The caller passes the level that KfAcquireSpinLock returned, so nested pairs each carry their
  // own.
  ReleaseGuestSpinLock(context, lock.get(), previous_irql, true);
}
ZUB_EXPORT(KfReleaseSpinLock);

// For callers that are at the raised level already: the level is neither read nor changed, so
// there is nothing to return.
void KeAcquireSpinLockAtRaisedIrql_entry(PPCContext& context, MappedPtr<be_u32> lock) {
  AcquireForGuest(context, lock.get());
}
ZUB_EXPORT(KeAcquireSpinLockAtRaisedIrql);

// Makes one attempt, without the retry loop of AcquireForGuest. The guest has to test the result
// before it touches what the lock guards.
bool KeTryToAcquireSpinLockAtRaisedIrql_entry(PPCContext& context, MappedPtr<be_u32> lock) {
  return TryAcquireGuestSpinLock(context, lock.get());
}
ZUB_EXPORT(KeTryToAcquireSpinLockAtRaisedIrql);

// Zero is the free state and reads the same in either byte order, so the raw word is stored
// without a swap. The owner is not compared and the level stays as it is.
void KeReleaseSpinLockFromRaisedIrql_entry(MappedPtr<be_u32> lock) { AtomicStore32(0, &lock->raw); }
ZUB_EXPORT(KeReleaseSpinLockFromRaisedIrql);

// Interrupt request levels.

uint32_t KfRaiseIrql_entry(PPCContext& context, uint8_t irql) {
  // The new level is taken as given, without a comparison with the old one. The result is what the
  // guest later passes to KfLowerIrql.
  return std::exchange(CallingKpcr(context).irql, irql);
}
ZUB_EXPORT(KfRaiseIrql);

// Writes the byte and nothing more. Since the level holds nothing back, no pending work has to be
// started here.
void KfLowerIrql_entry(PPCContext& context, uint8_t irql) { CallingKpcr(context).irql = irql; }
ZUB_EXPORT(KfLowerIrql);

uint32_t KeRaiseIrqlToDpcLevel_entry(PPCContext& context) {
  return std::exchange(CallingKpcr(context).irql, kDispatchLevel);
}
ZUB_EXPORT(KeRaiseIrqlToDpcLevel);

// Critical regions keep kernel-mode calls away.

void KeEnterCriticalRegion_entry() { XThread::Current()->DisableKernelApcs(); }
ZUB_EXPORT(KeEnterCriticalRegion);

// Undoes KeEnterCriticalRegion. Both act on the thread that calls, so one thread cannot leave a
// region for another.
void KeLeaveCriticalRegion_entry() { XThread::Current()->EnableKernelApcs(); }
ZUB_EXPORT(KeLeaveCriticalRegion);

// Asynchronous calls.

void KeInitializeApc_entry(MappedPtr<KAPC> apc, uint32_t thread, uint32_t kernel_routine,
                           uint32_t rundown_routine, uint32_t normal_routine,
                           uint32_t processor_mode, uint32_t normal_context) {
  if (!apc) return;
  // Only fills in the record; it reaches a queue through KeInsertQueueApc.
  InitializeGuestApc(apc.get(), thread, kernel_routine, rundown_routine, normal_routine,
                     processor_mode, normal_context);
}
ZUB_EXPORT(KeInitializeApc);

bool KeInsertQueueApc_entry(PPCContext& context, MappedPtr<KAPC> apc, uint32_t argument1,
                            uint32_t argument2, uint32_t priority_increment) {
  // The null test comes first and short-circuits, so a null record gives false without reaching
  // the queue.
  return apc && InsertGuestApc(apc.get(), argument1, argument2, priority_increment, context);
}
ZUB_EXPORT(KeInsertQueueApc);

bool KeRemoveQueueApc_entry(PPCContext& context, MappedPtr<KAPC> apc) {
  // The thread named in the record owns both the queue and its lock, so without one there is
  // nothing to lock or to search.
  if (!apc || !apc->thread) return false;
  KTHREAD* thread = GuestMemory().TranslateVirtual<KTHREAD>(apc->thread);
  const GuestSpinLockGuard lock(context, &thread->apc_lock);
  // Tested under the lock, which is held until the return: of two callers that remove the same
  // record, one finds the flag cleared and does not unlink a second time.
  if (!apc->inserted) return false;
  apc->inserted = 0;
  // The list is linked by guest addresses, so it gets the address of the link field inside the
  // record and not a host pointer.
  system::UnlinkListEntry(GuestMemory(), apc.member(&KAPC::link).guest_address());
  return true;
}
ZUB_EXPORT(KeRemoveQueueApc);

// Queues a call without a record from the guest: one is allocated here. `context` is a value for
// the routine, while `caller` is the processor context that the other exports call `context`. The
// guest gets no result, so failures show at most in the log.
void NtQueueApcThread_entry(uint32_t handle, uint32_t routine, uint32_t context, uint32_t argument1,
                            uint32_t argument2, PPCContext& caller) {
  const auto thread = ObjectOfHandle<XThread>(handle);
  if (!thread) {
    ZUB_ERROR(Krnl, "NtQueueApcThread: Incorrect thread handle! Might cause crash");
    return;
  }
  if (!routine) {
    ZUB_ERROR(Krnl, "NtQueueApcThread: Incorrect apc routine! Might cause crash");
    return;
  }
  memory::Memory& memory = *thread->GuestMemory();
  const uint32_t address = memory.AllocKernelMemory(sizeof(KAPC));
  if (!address) return;
  auto* const apc = memory.TranslateVirtual<KAPC>(address);
  // kApcFreeAfterDelivery stands where a kernel routine would. The guest is not given the address
  // of this record and so cannot release it itself.
  InitializeGuestApc(apc, thread->guest_object(), kApcFreeAfterDelivery, 0, routine, kUserMode,
                     context);
  if (InsertGuestApc(apc, argument1, argument2, 0, caller)) {
    // Comes after the insertion, because a thread that woke earlier could find its queue still
    // empty.
    thread->WakeForApc();
  } else {
    // A record that was not queued still belongs to this function and would leak.
    memory.FreeKernelMemory(address);
  }
}
ZUB_EXPORT(NtQueueApcThread);

// Deferred calls stay queued until the guest removes them.

void KeInitializeDpc_entry(MappedPtr<KDPC> dpc, uint32_t routine, uint32_t context) {
  // Meant for a record that is not queued: clearing the links of a queued one would cut the queue
  // at that place.
  if (!dpc) return;
  dpc->type = KDPC::kType;
  dpc->unused_02 = 0;
  dpc->link = {};  // what lay there before would count as neighbours in the queue
  dpc->routine = routine;
  dpc->context = context;
}
ZUB_EXPORT(KeInitializeDpc);

bool KeInsertQueueDpc_entry(MappedPtr<KDPC> dpc, uint32_t argument1, uint32_t argument2) {
  if (!dpc) return false;
  // The queue runs through the link field, so its address identifies the record there: the guest
  // address of the record plus the offset of the field.
  const uint32_t link = dpc.guest_address() + offsetof(KDPC, link);
  // Held over both the test and the insertion. Otherwise two threads could each find the record
  // missing and insert it twice.
  const GlobalLock lock = AcquireGlobalMutex();
  system::GuestLinkedList* queue = KernelState::Shared()->queued_dpcs();
  // Refused before the arguments are written, so a record that is queued already keeps those of
  // its first insertion.
  if (queue->IsQueued(link)) return false;
  dpc->system_argument1 = argument1;
  dpc->system_argument2 = argument2;
  queue->Insert(link);
  return true;
}
ZUB_EXPORT(KeInsertQueueDpc);

bool KeRemoveQueueDpc_entry(MappedPtr<KDPC> dpc) {
  if (!dpc) return false;
  const uint32_t link = dpc.guest_address() + offsetof(KDPC, link);
  const GlobalLock lock = AcquireGlobalMutex();
  system::GuestLinkedList* queue = KernelState::Shared()->queued_dpcs();
  // Removing a record that is not queued would follow links that lead nowhere. True therefore
  // means that this very call took it out.
  if (!queue->IsQueued(link)) return false;
  queue->Remove(link);
  return true;
}
ZUB_EXPORT(KeRemoveQueueDpc);

}  // namespace zub::kernel::xboxkrnl
