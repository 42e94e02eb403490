// Guest threads: their life, processor and priority, their delays and their local storage.
//
// The Nt exports take a thread by its handle, the Ke exports by the address of its KTHREAD.

#include <algorithm>

#include "guest_memory.h"
#include "guest_objects.h"
#include "zub/core/bits.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/core/status.h"
#include "zub/core/threading.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::NewObject;
using system::object_ref;
using system::XObject;
using system::XThread;

// The highest whole number of 4 KiB pages in 32 bits. A size of 0xFFFFF001 rounds up to
// 0x100000000, and the clamp brings it back to this value instead of letting the cast turn it into
// 0.
constexpr uint32_t kMaximumStackSize = 0xFFFFF000;  // more than there is memory for
// Stands for no slot: KeTlsAlloc passes it to the guest when none was allocated, and KeTlsFree
// refuses it.
constexpr uint32_t kNoTlsSlot = 0xFFFFFFFF;

// Null also for a thread that is still being made: its record may lie where an ended one's was.
object_ref<XThread> ThreadOfRecord(MappedPtr<KTHREAD> record) {
  if (!record) return nullptr;
  // The look-up goes by the dispatcher header inside the record, the part that kernel objects
  // share. The result is a counted reference, so the thread object outlives the export's work on
  // it.
  return XObject::FromGuestObject<XThread>(KernelState::Shared(), &record->header);
}

}  // namespace

X_STATUS ExCreateThread_entry(MappedPtr<be_u32> out_handle, uint32_t stack_size,
                              MappedPtr<be_u32> out_thread_id, uint32_t startup_routine,
                              uint32_t start_address, uint32_t start_context,
                              uint32_t creation_flags) {
  ZUB_NOISY(Krnl,
            "[ExCreateThread] stack={:#x} xapi_startup={:#x} start={:#x} context={:#x} flags={:#x}",
            stack_size, startup_routine, start_address, start_context, creation_flags);
  KernelState* kernel_state = KernelState::Shared();
  // Kept as an offset into the kernel's block until the thread is made, where the block's address
  // is added.
  size_t process = offsetof(GuestKernelBlock, title_process);
  if (creation_flags & system::kCreateSystemThread) {
    ZUB_WARN(Krnl, "[ExCreateThread] Guest is creating a system thread!");
    process = offsetof(GuestKernelBlock, system_process);
  }
  // Zero asks for the executable's default. If no executable is loaded the size stays 0, and the
  // clamp below raises it to the minimum.
  if (!stack_size) {
    if (const auto executable = kernel_state->ExecutableModule()) {
      stack_size = executable->stack_size();
    }
  }
  // Sizes near 4 GiB must not wrap to small ones: their creation has to fail.
  stack_size = static_cast<uint32_t>(std::clamp<uint64_t>(
      RoundUp(stack_size, 0x1000), XThread::kMinimumStackSize, kMaximumStackSize));

  const auto thread = NewObject<XThread>(
      kernel_state, XThread::StartOptions{.stack_size = stack_size,
                                          .startup_routine = startup_routine,
                                          .start_address = start_address,
                                          .start_context = start_context,
                                          .creation_flags = creation_flags,
                                          .process = kernel_state->kernel_block_address() +
                                                     static_cast<uint32_t>(process)});
  // Comes before any output is written. On failure the guest's variables are untouched and only
  // the status tells it what happened.
  const X_STATUS status = thread->Create();
  if (XFailed(status)) {
    ZUB_ERROR(Krnl, "Thread creation failed: {:08X}", status);
    return status;
  }
  // With this flag the guest gets the address of the thread's KTHREAD in place of a handle. Such a
  // value suits the Ke exports, not the Nt ones.
  const uint32_t handle = creation_flags & system::kCreateReturnsThreadAddress
                              ? thread->guest_object()
                              : thread->handle();
  if (out_handle) *out_handle = handle;
  if (out_thread_id) *out_thread_id = thread->thread_id();
  // Logs 0 for an output that the guest did not ask for, not the thread's real value.
  ZUB_NOISY(Krnl, "[ExCreateThread] -> {:#x} handle={:#x} tid={}", status, out_handle ? handle : 0,
            out_thread_id ? thread->thread_id() : 0);
  return status;
}
ZUB_EXPORT(ExCreateThread);

// The guest code that called it never goes on.
void ExTerminateThread_entry(uint32_t exit_code) { XThread::Current()->ExitWithCode(exit_code); }
ZUB_EXPORT(ExTerminateThread);

// Resumes a thread by its handle and reports the suspend count from before the call. An unknown
// handle writes 0 there, so the guest never reads a stale count.
X_STATUS NtResumeThread_entry(uint32_t handle, MappedPtr<be_u32> out_suspend_count) {
  const object_ref<XThread> thread = ObjectOfHandle<XThread>(handle);
  if (!thread) {
    ZUB_WARN(Krnl, "[NtResumeThread] handle={:08X} NOT FOUND", handle);
    if (out_suspend_count) *out_suspend_count = 0;
    return X_STATUS_INVALID_HANDLE;
  }
  ZUB_TRACE(Krnl, "[NtResumeThread] handle={:08X} thread={}", handle, thread->thread_name());
  // Starts at 0, so the output has a defined value even if the call fails without setting it.
  uint32_t previous_count = 0;
  const X_STATUS status = thread->Resume(&previous_count);
  if (out_suspend_count) *out_suspend_count = previous_count;
  ZUB_TRACE(Krnl, "[NtResumeThread] -> {:#x} suspend_count={}", status, previous_count);
  return status;
}
ZUB_EXPORT(NtResumeThread);

X_STATUS NtSuspendThread_entry(uint32_t handle, MappedPtr<be_u32> out_suspend_count) {
  const object_ref<XThread> thread = ObjectOfHandle<XThread>(handle);
  if (!thread) {
    ZUB_WARN(Krnl, "[NtSuspendThread] handle={:08X} NOT FOUND", handle);
    if (out_suspend_count) *out_suspend_count = 0;
    return X_STATUS_INVALID_HANDLE;
  }
  // A thread that has ended can still be reached through an open handle. It is turned away before
  // anything is suspended, and the count is not written in this case.
  if (thread->Record()->terminated) return X_STATUS_THREAD_IS_TERMINATING;
  ZUB_TRACE(Krnl, "[NtSuspendThread] handle={:08X} thread={}", handle, thread->thread_name());
  uint32_t previous_count = 0;
  const X_STATUS status = thread->Suspend(&previous_count);
  if (out_suspend_count) *out_suspend_count = previous_count;
  ZUB_TRACE(Krnl, "[NtSuspendThread] -> {:#x} suspend_count={}", status, previous_count);
  return status;
}
ZUB_EXPORT(NtSuspendThread);

// Works like NtResumeThread but takes the KTHREAD's address and answers only the status, without
// the earlier count.
X_STATUS KeResumeThread_entry(MappedPtr<KTHREAD> record) {
  const object_ref<XThread> thread = ThreadOfRecord(record);
  if (!thread) {
    ZUB_WARN(Krnl, "[KeResumeThread] ptr={:08X} NOT FOUND", record.guest_address());
    return X_STATUS_INVALID_HANDLE;
  }
  ZUB_TRACE(Krnl, "[KeResumeThread] ptr={:08X} thread={}", record.guest_address(),
            thread->thread_name());
  const X_STATUS status = thread->Resume();
  ZUB_TRACE(Krnl, "[KeResumeThread] -> {:#x}", status);
  return status;
}
ZUB_EXPORT(KeResumeThread);

// Answers the suspend count before.
uint32_t KeSuspendThread_entry(MappedPtr<KTHREAD> record) {
  const object_ref<XThread> thread = ThreadOfRecord(record);
  // An unknown thread answers 0, the same as one that was not suspended before, so the guest
  // cannot tell the two apart.
  if (!thread) return 0;
  uint32_t previous_count = 0;
  thread->Suspend(&previous_count);
  return previous_count;
}
ZUB_EXPORT(KeSuspendThread);

// The caller goes on on another stack.
void KeSetCurrentStackPointers_entry(PPCContext& context, uint32_t stack_pointer,
                                     MappedPtr<KTHREAD> thread, uint32_t allocation_base,
                                     uint32_t stack_base, uint32_t stack_limit) {
  // The record has to be the calling thread's own: the processor block and r1 changed below are
  // the caller's, whichever record is passed.
  if (!thread) return;
  KPCR& kpcr = CallingKpcr(context);
  thread->stack_allocation_base = allocation_base;
  thread->stack_base = stack_base;
  thread->stack_limit = stack_limit;
  // The stack's bounds are held twice, in the thread's record and in the processor block, and have
  // to agree after the switch. The allocation base is stored in the record alone.
  kpcr.stack_base = stack_base;
  kpcr.stack_limit = stack_limit;
  // By the PowerPC convention r1 is the stack pointer. The guest code runs on the new stack as
  // soon as this call returns to it.
  context.r1.u64 = stack_pointer;
}
ZUB_EXPORT(KeSetCurrentStackPointers);

X_STATUS KeSetAffinityThread_entry(MappedPtr<KTHREAD> record, uint32_t affinity,
                                   MappedPtr<be_u32> out_previous_affinity) {
  ZUB_NOISY(Krnl, "[KeSetAffinityThread] thread={:#x} affinity={:#x}", record.guest_address(),
            affinity);
  // A thread has to be allowed on at least one processor. This is tested before the thread is
  // looked up, so an empty mask gets this status even with a bad pointer.
  if (!affinity) return X_STATUS_INVALID_PARAMETER;
  const object_ref<XThread> thread = ThreadOfRecord(record);
  if (!thread) {
    if (FLAGS(log_noisy)) {
      ZUB_DEBUG(Krnl, "[KeSetAffinityThread] invalid thread handle ptr={:#x}",
                record.guest_address());
    }
    return X_STATUS_INVALID_HANDLE;
  }
  // Answers a mask with just the processor that the thread is on, not the mask set earlier:
  // processor 4 gives 0x10. It has to be read before the new affinity is applied, which may move
  // the thread.
  if (out_previous_affinity) *out_previous_affinity = 1u << thread->ActiveCpu();
  thread->ApplyAffinity(static_cast<uint8_t>(affinity));
  ZUB_NOISY(Krnl, "[KeSetAffinityThread] -> 0x0");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(KeSetAffinityThread);

uint32_t KeQueryBasePriorityThread_entry(MappedPtr<KTHREAD> record) {
  ZUB_NOISY(Krnl, "[KeQueryBasePriorityThread] thread={:#x}", record.guest_address());
  const object_ref<XThread> thread = ThreadOfRecord(record);
  // An unknown thread answers 0, which is also a possible priority. Negative values reach the
  // guest in two's complement: -2 leaves as 0xFFFFFFFE.
  const int32_t priority = thread ? thread->HostPriority() : 0;
  ZUB_NOISY(Krnl, "[KeQueryBasePriorityThread] -> {}", priority);
  return priority;
}
ZUB_EXPORT(KeQueryBasePriorityThread);

// Answers the priority before.
uint32_t KeSetBasePriorityThread_entry(MappedPtr<KTHREAD> record, int32_t increment) {
  ZUB_NOISY(Krnl, "[KeSetBasePriorityThread] thread={:#x} increment={}", record.guest_address(),
            increment);
  const object_ref<XThread> thread = ThreadOfRecord(record);
  int32_t previous_priority = 0;
  if (thread) {
    // Read before the change, as the guest may keep the answer to restore it later. For an unknown
    // thread nothing changes and the answer is 0.
    previous_priority = thread->HostPriority();
    thread->ApplyPriorityIncrement(increment);
  }
  ZUB_NOISY(Krnl, "[KeSetBasePriorityThread] -> prev_priority={}", previous_priority);
  return previous_priority;
}
ZUB_EXPORT(KeSetBasePriorityThread);

uint32_t KeSetDisableBoostThread_entry(MappedPtr<KTHREAD> thread, uint8_t disable) {
  if (!thread) return 0;
  // Reads the old flag and stores the new one in a single atomic step, so no other thread's write
  // can fall between the two. It works directly on the guest's record and needs no look-up of the
  // thread object.
  return __atomic_exchange_n(&thread->boost_disabled, disable, __ATOMIC_SEQ_CST);
}
ZUB_EXPORT(KeSetDisableBoostThread);

uint32_t KeGetCurrentProcessType_entry(PPCContext& context) {
  const KPCR& kpcr = CallingKpcr(context);
  // A type set on the processor block takes precedence over the one of the thread that runs there.
  // KeSetCurrentProcessType follows the same flag.
  if (kpcr.has_own_process_type) return kpcr.process_type;
  return GuestMemory().TranslateVirtual<KTHREAD>(kpcr.current_thread)->process_type;
}
ZUB_EXPORT(KeGetCurrentProcessType);

void KeSetCurrentProcessType_entry(PPCContext& context, uint8_t type) {
  KernelState::Shared()->SetTitleProcessType(type);
  KPCR& kpcr = CallingKpcr(context);
  // Without this the processor's own type would go on hiding the new one from
  // KeGetCurrentProcessType. Where the block has no type of its own, only the title's process type
  // changes.
  if (kpcr.has_own_process_type) kpcr.process_type = type;
}
ZUB_EXPORT(KeSetCurrentProcessType);

uint64_t KeQueryPerformanceFrequency_entry() { return GuestClock::GuestTicksPerSecond(); }
ZUB_EXPORT(KeQueryPerformanceFrequency);

X_STATUS KeDelayExecutionThread_entry(uint32_t processor_mode, uint32_t alertable,
                                      MappedPtr<be_s64> interval) {
  if (!interval) return X_STATUS_INVALID_PARAMETER;
  XThread* thread = XThread::Current();
  // Calls that are already queued run before the wait starts, so an alertable thread does not
  // sleep on pending work.
  if (alertable) thread->DeliverAPCs();
  const X_STATUS status = thread->DelayExecution(processor_mode, alertable, *interval);
  // A wait ended by a queued call returns before that call has run, so it is delivered here. The
  // guest still gets X_STATUS_USER_APC and can tell that the delay was cut short.
  if (alertable && status == X_STATUS_USER_APC) thread->DeliverAPCs();
  return status;
}
ZUB_EXPORT(KeDelayExecutionThread);

X_STATUS NtYieldExecution_entry() {
  // The guest is told success whether or not another thread ran in between.
  thread::YieldThread();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtYieldExecution);

void KeQuerySystemTime_entry(MappedPtr<be_u64> out_time) {
  if (out_time) *out_time = GuestClock::ReadGuestFileTime();
}
ZUB_EXPORT(KeQuerySystemTime);

uint32_t KeTlsAlloc_entry(PPCContext& context) {
  const uint32_t slot = KernelState::Shared()->AllocateTLS(&context);
  // A slot may have been used and freed before, so the caller's value is reset to 0. Only the
  // calling thread's value is written here, and the write is skipped when no slot was found.
  if (slot != kNoTlsSlot) XThread::Current()->WriteTlsSlot(slot, 0);
  ZUB_NOISY(Krnl, "[KeTlsAlloc] -> slot={}", slot);
  return slot;
}
ZUB_EXPORT(KeTlsAlloc);

bool KeTlsFree_entry(PPCContext& context, uint32_t slot) {
  ZUB_NOISY(Krnl, "[KeTlsFree] slot={}", slot);
  // Only this one number is refused. Any other goes on to FreeTLS and answers true, whatever the
  // slot's state.
  if (slot == kNoTlsSlot) {
    ZUB_NOISY(Krnl, "[KeTlsFree] -> 0 (invalid)");
    return false;
  }
  KernelState::Shared()->FreeTLS(&context, slot);
  ZUB_NOISY(Krnl, "[KeTlsFree] -> 1");
  return true;
}
ZUB_EXPORT(KeTlsFree);

uint32_t KeTlsGetValue_entry(uint32_t slot) {
  uint32_t value = 0;
  // A slot that cannot be read answers 0, just like a slot that holds 0.
  return XThread::Current()->ReadTlsSlot(slot, &value) ? value : 0;
}
ZUB_EXPORT(KeTlsGetValue);

bool KeTlsSetValue_entry(uint32_t slot, uint32_t value) {
  ZUB_NOISY(Krnl, "[KeTlsSetValue] slot={} value={:#x}", slot, value);
  // Changes the slot for the calling thread alone. The guest learns from the result whether the
  // slot could be written.
  const bool written = XThread::Current()->WriteTlsSlot(slot, value);
  ZUB_NOISY(Krnl, "[KeTlsSetValue] -> {:d}", written);
  return written;
}
ZUB_EXPORT(KeTlsSetValue);

}  // namespace zub::kernel::xboxkrnl
