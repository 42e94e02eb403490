// Asynchronous procedure calls: how they are queued, delivered and run down.
//
// Calls are delivered when the thread starts, before an alertable delay and after an alertable wait
// that one of them has ended, and nowhere else. A record is off its list, and given back when it is
// the runtime's own, before its routine runs: the routine may queue it again, wait, or exit.

#include <array>

#include "platform/guest_code.h"
#include "zub/core/log.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/system/guest_apc.h"
#include "zub/system/guest_list.h"
#include "zub/system/guest_spin_lock.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub::kernel::xboxkrnl {
namespace {

uint32_t ApcListHead(uint32_t thread_address, ProcessorMode mode) {
  return thread_address + static_cast<uint32_t>(offsetof(KTHREAD, apc_lists) + mode * 8);
}

// The lock is that of the record's thread.
bool LinkGuestApcLocked(KAPC* apc, uint32_t system_argument1, uint32_t system_argument2) {
  memory::Memory& memory = *memory::Memory::Active();
  const uint32_t thread_address = apc->thread;
  if (!memory.TranslateVirtual<KTHREAD>(thread_address)->apc_queueable || apc->inserted) {
    return false;
  }
  apc->system_argument1 = system_argument1;
  apc->system_argument2 = system_argument2;

  // Records without a normal routine go ahead of those with one.
  const ProcessorMode mode = apc->processor_mode ? kUserMode : kKernelMode;
  const uint32_t head = ApcListHead(thread_address, mode);
  uint32_t place = head;
  if (!apc->normal_routine) {
    do {
      place = memory.TranslateVirtual<GuestListEntry>(place)->next;
    } while (place != head &&
             !memory.TranslateVirtual<KAPC>(place - offsetof(KAPC, link))->normal_routine);
  }
  system::InsertListEntryBefore(memory, place, memory.GuestAddressOf(apc) + offsetof(KAPC, link));
  apc->inserted = 1;
  return true;
}

}  // namespace

void InitializeGuestApc(KAPC* apc, uint32_t thread_address, uint32_t kernel_routine,
                        uint32_t rundown_routine, uint32_t normal_routine, uint32_t processor_mode,
                        uint32_t normal_context) {
  apc->type = KAPC::kType;
  apc->unused_01 = 0;
  apc->processor_mode =
      normal_routine ? static_cast<uint8_t>(processor_mode) : uint8_t{kKernelMode};
  apc->inserted = 0;
  apc->thread = thread_address;
  apc->kernel_routine = kernel_routine;
  apc->rundown_routine = rundown_routine;
  apc->normal_routine = normal_routine;
  apc->normal_context = normal_routine ? normal_context : 0;
}

bool InsertGuestApc(KAPC* apc, uint32_t system_argument1, uint32_t system_argument2, uint32_t,
                    PPCContext& context) {
  if (!apc->thread) return false;
  auto* thread = memory::Memory::Active()->TranslateVirtual<KTHREAD>(apc->thread);
  const GuestSpinLockGuard lock(context, &thread->apc_lock);
  return LinkGuestApcLocked(apc, system_argument1, system_argument2);
}

}  // namespace zub::kernel::xboxkrnl

namespace zub::system {

using kernel::xboxkrnl::ApcListHead;
using kernel::xboxkrnl::GuestSpinLockGuard;

void XThread::EnqueueApc(uint32_t normal_routine, uint32_t normal_context, uint32_t argument1,
                         uint32_t argument2) {
  const uint32_t address = GuestMemory()->AllocKernelMemory(sizeof(KAPC));
  if (!address) {
    ZUB_WARN(Sys, "EnqueueApc: allocation failed (thid={}, normal={:08X})", thread_id_,
             normal_routine);
    return;
  }
  auto* apc = GuestMemory()->TranslateVirtual<KAPC>(address);
  kernel::xboxkrnl::InitializeGuestApc(apc, guest_object(), kApcFreeAfterDelivery, kApcNoRundown,
                                       normal_routine, kUserMode, normal_context);
  bool queued;
  {
    // Without an interrupt level of its own the caller leaves this thread's alone: that changes
    // while the thread runs.
    GuestThreadState* const caller = GuestThreadState::Current();
    const GuestSpinLockGuard lock(*(caller ? caller : thread_state_.get())->context(),
                                  &Record()->apc_lock, caller != nullptr);
    queued = kernel::xboxkrnl::LinkGuestApcLocked(apc, argument1, argument2);
  }
  if (!queued) {
    GuestMemory()->FreeKernelMemory(address);
    ZUB_ERROR(Sys,
              "EnqueueApc: queue rejected (thid={}, normal={:08X}, ctx={:08X}, arg1={:08X}, "
              "arg2={:08X})",
              thread_id_, normal_routine, normal_context, argument1, argument2);
    return;
  }
  WakeForApc();
}

void XThread::WakeForApc() {
  if (host_thread_) host_thread_->QueueCallback([] {});
}

// The record is copied before anybody can queue it again.
std::optional<XThread::TakenApc> XThread::TakeApc(ProcessorMode mode) {
  KTHREAD& record = *Record();
  const GuestSpinLockGuard lock(*thread_state_->context(), &record.apc_lock);
  const uint32_t link = record.apc_lists[mode].next;
  if (link == ApcListHead(guest_object(), mode)) return std::nullopt;
  UnlinkListEntry(*GuestMemory(), link);
  const uint32_t address = link - static_cast<uint32_t>(offsetof(KAPC, link));
  auto* apc = GuestMemory()->TranslateVirtual<KAPC>(address);
  apc->inserted = 0;
  return TakenApc{address, *apc};
}

void XThread::DeliverAPCs() {
  runtime::FunctionDispatcher* const dispatcher = OwnerKernelState()->function_dispatcher();
  // A kernel routine may replace the call through these four words. One that waits has other calls
  // delivered meanwhile, and finds the words as it left them.
  auto& scratch = *GuestMemory()->TranslateVirtual<std::array<be_u32, 4>>(apc_scratch_address_);
  const std::array<be_u32, 4> outer_call = scratch;
  while (!Record()->kernel_apc_disable && !platform::IsEnding()) {
    const std::optional<TakenApc> apc = TakeApc(kUserMode);
    if (!apc) break;
    const uint32_t kernel_routine = apc->record.kernel_routine;
    scratch[0] = apc->record.normal_routine;
    scratch[1] = apc->record.normal_context;
    scratch[2] = apc->record.system_argument1;
    scratch[3] = apc->record.system_argument2;
    if (kernel_routine == kApcFreeAfterDelivery) {
      GuestMemory()->FreeKernelMemory(apc->address);
    } else if (FindRoutine(kernel_routine)) {
      const uint64_t arguments[] = {apc->address, apc_scratch_address_, apc_scratch_address_ + 4,
                                    apc_scratch_address_ + 8, apc_scratch_address_ + 12};
      dispatcher->ExecuteWithArgs(thread_state_.get(), kernel_routine, arguments, 5);
      if (platform::IsEnding()) break;
    } else {
      ZUB_ERROR(Sys, "DeliverAPCs: kernel_routine {:08X} not found", kernel_routine);
    }

    const uint32_t normal_routine = scratch[0];
    const uint64_t arguments[] = {scratch[1], scratch[2], scratch[3]};
    if (normal_routine && FindRoutine(normal_routine)) {
      dispatcher->ExecuteWithArgs(thread_state_.get(), normal_routine, arguments, 3);
    } else if (normal_routine) {
      ZUB_ERROR(Sys, "DeliverAPCs: normal_routine {:08X} not found", normal_routine);
    }
    ZUB_DEBUG(Sys, "Completed delivery of APC to {:08X} ({:08X}, {:08X}, {:08X})", normal_routine,
              arguments[0], arguments[1], arguments[2]);
  }
  scratch = outer_call;
}

void XThread::RundownAPCs() {
  PPCContext& context = *thread_state_->context();
  uint8_t* const membase = GuestMemory()->virtual_membase();
  for (ProcessorMode mode : {kUserMode, kKernelMode}) {
    while (const std::optional<TakenApc> apc = TakeApc(mode)) {
      const uint32_t rundown_routine = apc->record.rundown_routine;
      if (rundown_routine && rundown_routine != kApcNoRundown) {
        if (const RecompiledFunction function = FindRoutine(rundown_routine)) {
          context.r3.u64 = apc->address;
          platform::RunGuestCode([&] { function(context, membase); });
        } else {
          ZUB_WARN(Sys, "RundownAPCs: rundown_routine {:08X} not found", rundown_routine);
        }
      }
      FreeOwnApc(*apc);
    }
  }
}

// Calls that nobody will deliver any more. Those of the guest stay the guest's, who may have given
// their memory back or filled it anew: then what is queued behind them cannot be found.
void XThread::FreeQueuedApcs() {
  if (!guest_object()) return;
  for (ProcessorMode mode : {kUserMode, kKernelMode}) {
    const uint32_t head = ApcListHead(guest_object(), mode);
    uint32_t previous = head;
    uint32_t link = Record()->apc_lists[mode].next;
    while (link != head) {
      const uint32_t address = link - static_cast<uint32_t>(offsetof(KAPC, link));
      if (GuestMemory()->AccessOfRange(address, sizeof(KAPC)) != memory::PageAccess::kReadWrite) {
        break;
      }
      auto* apc = GuestMemory()->TranslateVirtual<KAPC>(address);
      if (apc->link.previous != previous) break;
      apc->inserted = 0;
      previous = link;
      link = apc->link.next;
      FreeOwnApc({address, *apc});
    }
  }
}

void XThread::FreeOwnApc(const TakenApc& apc) {
  if (apc.record.kernel_routine == kApcFreeAfterDelivery) {
    GuestMemory()->FreeKernelMemory(apc.address);
  }
}

void XThread::DisableKernelApcs() { Record()->kernel_apc_disable -= 1; }
void XThread::EnableKernelApcs() { Record()->kernel_apc_disable += 1; }

}  // namespace zub::system
