// How a guest thread runs and how it ends.
//
// Whoever ends a thread, it returns to the first frame of its host thread and cleans up there:
// nothing of it is left but the object, which lives as long as somebody holds it.

#include <mutex>

#include "platform/guest_code.h"
#include "zub/core/log.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub::system {
namespace {

// Set for a host thread only between BindHostThread and UnbindHostThread; null elsewhere.
thread_local XThread* current_thread = nullptr;

constexpr int64_t kMicrosPerMilli = 1000;
constexpr int64_t kLowPriorityPauseMicros = 100;

}  // namespace

XThread* XThread::Current() { return current_thread; }

uint32_t XThread::CurrentHandle() { return current_thread ? current_thread->handle() : 0; }

// Unlike CurrentHandle this needs a bound guest thread, as it reads the id from that thread's
// guest record.
uint32_t XThread::CurrentThreadId() { return current_thread->Record()->thread_id; }

RecompiledFunction XThread::FindRoutine(uint32_t address) const {
  return OwnerKernelState()->function_dispatcher()->FindHostFunction(address);
}

// Has to run on the new host thread itself, before any guest code, because the bindings made here
// belong to the calling thread.
void XThread::BindHostThread() {
  *thread::GuestThreadExceptionFlag() = 0;
  GuestThreadState::BindToCurrentThread(thread_state_.get());
  thread::SetCurrentGuestThreadId(handle());
  current_thread = this;
  running_ = true;
}

// Execute also returns early, for instance when no function is registered at the start address,
// and the unbinding follows then as well.
void XThread::HostThreadEntry() {
  BindHostThread();
  Execute();
  UnbindHostThread();
}

// A thread that never got as far as becoming a fiber has none to destroy.
void XThread::UnbindHostThread() {
  if (fiber_) std::exchange(fiber_, nullptr)->Destroy();
  running_ = false;
  current_thread = nullptr;
  GuestThreadState::BindToCurrentThread(nullptr);
}

void XThread::Execute() {
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Sys, "Execute thid {} (handle={:08X}, '{}', native={:08X})", thread_id_, handle(),
              thread_name(), thread::CurrentHostThreadId());
  }
  OwnerKernelState()->NoteThreadExecute(this);
  thread_state_->InitializeFloatingPoint();  // the calls run guest code too
  DeliverAPCs();

  if (!OwnerKernelState()->function_dispatcher()) {
    ZUB_ERROR(Sys, "XThread::Execute - Runtime not initialized");
    return;
  }
  // A startup routine runs in place of the start address and receives that address as its first
  // argument, with the context second. Without one the start address is called directly and the
  // context comes first.
  const uint32_t address = start_.startup_routine ? start_.startup_routine : start_.start_address;
  const RecompiledFunction function = FindRoutine(address);
  if (!function) {
    ZUB_ERROR(Sys, "XThread::Execute - No function registered at {:08X}", address);
    return;
  }
  // The argument registers are filled only after the queued calls were delivered, since those run
  // on the same thread state.
  PPCContext& context = *thread_state_->context();
  if (start_.startup_routine) {
    context.r3.u64 = start_.start_address;
    context.r4.u64 = start_.start_context;
  } else {
    context.r3.u64 = start_.start_context;
  }
  fiber_ = thread::HostFiber::ConvertCurrentThread();
  ZUB_DEBUG(Sys,
            "XThread::Execute - Calling function at {:08X} (r1={:016X}, r3={:016X}, r4={:016X}, "
            "r5={:016X}, r13={:016X}, lr={:016X}, stack={:08X}-{:08X})",
            address, context.r1.u64, context.r3.u64, context.r4.u64, context.r5.u64,
            context.r13.u64, context.lr, stack_limit_, stack_base_);
  // The handler serves the whole process, so only the first thread to get here adds it.
  static std::once_flag fault_logger;
  std::call_once(fault_logger,
                 [] { AddHostExceptionHandler(LogUnhandledGuestException, nullptr); });

  uint8_t* const membase = GuestMemory()->virtual_membase();
  // On false the exit below is skipped, and control goes straight back to the entry function for
  // cleanup.
  if (!platform::RunGuestCode([&] { function(context, membase); })) return;
  ZUB_INFO(Sys, "XThread::Execute - Function {:08X} returned r3={:08X} lr={:08X}; exiting thid {}",
           address, context.r3.u32, static_cast<uint32_t>(context.lr), thread_id_);
  // Only a directly called function sets the exit code: if it leaves 5 in r3 the thread exits with
  // 5, while a startup routine always gives 0.
  ExitWithCode(start_.startup_routine ? 0 : context.r3.u32);
}

// The rundown comes before the thread is marked as signaled, so its routines are done when the
// record shows the end. A second entry from such a routine skips the rundown and carries out the
// remaining steps itself.
void XThread::ExitWithCode(uint32_t exit_code) {
  KTHREAD& record = *Record();
  // A rundown routine may exit once more.
  if (!std::exchange(record.terminated, uint8_t{1})) RundownAPCs();
  record.header.signal_state = 1;
  record.exit_status = exit_code;
  UnlinkFromProcess();
  OwnerKernelState()->NoteThreadExit(this);
  thread::Thread::ExitCurrent(static_cast<int32_t>(exit_code));
}

// Runs no rundown routines. The record is filled in first, because the calling thread may be the
// one that ends here.
X_STATUS XThread::ForceTerminate(uint32_t exit_code) {
  KTHREAD& record = *Record();
  record.header.signal_state = 1;
  record.exit_status = exit_code;
  if (IsCurrent(this)) {
    thread::Thread::ExitCurrent(static_cast<int32_t>(exit_code));
  } else {
    host_thread_->Terminate(static_cast<int32_t>(exit_code));
  }
  return X_STATUS_SUCCESS;
}

// Guest code and other threads read it at any time.
std::atomic_ref<uint8_t> XThread::SuspendCountField() const {
  return std::atomic_ref(Record()->suspend_count);
}

uint8_t XThread::SuspendCount() const { return SuspendCountField(); }

X_STATUS XThread::Suspend(uint32_t* out_previous_count) {
  std::unique_lock lock(suspend_mutex_);
  const std::atomic_ref<uint8_t> count = SuspendCountField();
  // The previous count is reported even if the suspension then fails.
  if (out_previous_count) *out_previous_count = count;
  // The count is one byte; another step from 0xFF would wrap to 0 and make the thread look as if
  // it were running.
  if (count == 0xFF) return X_STATUS_UNSUCCESSFUL;
  // Another thread is counted only once the host has stopped it, so a failure leaves nothing to
  // undo.
  if (!IsCurrent(this)) {
    if (!host_thread_->Suspend(nullptr)) return X_STATUS_UNSUCCESSFUL;
    ++count;
    return X_STATUS_SUCCESS;
  }
  // The thread stops inside the host's call, and whoever resumes it needs the lock.
  ++count;
  lock.unlock();
  if (host_thread_->Suspend(nullptr)) return X_STATUS_SUCCESS;
  // The host refused, so the count made in advance is taken back, under the lock again.
  lock.lock();
  --count;
  return X_STATUS_UNSUCCESSFUL;
}

X_STATUS XThread::Resume(uint32_t* out_previous_count) {
  const std::lock_guard lock(suspend_mutex_);
  const std::atomic_ref<uint8_t> count = SuspendCountField();
  if (out_previous_count) *out_previous_count = count;
  // Resuming a thread that is not suspended succeeds and changes nothing.
  if (!count) return X_STATUS_SUCCESS;
  uint32_t host_count = 0;
  // If the guest count is 1 but the host still reports 0 for a running thread, it has not stopped
  // yet: yield and try again. Once the host reports 1, the resume took effect and the guest count
  // drops to 0. A thread that is not running yet is accepted at once.
  while (host_thread_->Resume(&host_count)) {
    // A thread that suspends itself counts first and stops a moment later.
    if (host_count || !running_) {
      --count;
      return X_STATUS_SUCCESS;
    }
    thread::YieldThread();
  }
  return X_STATUS_UNSUCCESSFUL;
}

// The first argument is ignored. Calls are not delivered here: an alertable sleep only reports
// through X_STATUS_USER_APC that it was cut short.
X_STATUS XThread::DelayExecution(uint32_t, bool alertable, int64_t interval) {
  const int64_t microseconds = HostWaitMillis(&interval) * kMicrosPerMilli;
  if (alertable) {
    return thread::AlertableSleepMicros(microseconds) ? X_STATUS_USER_APC : X_STATUS_SUCCESS;
  }
  if (microseconds) {
    // A delay of zero just gives up the processor: below priority 0 through a real sleep of 100
    // microseconds, otherwise through a yield.
    thread::SleepMicros(microseconds);
  } else if (priority_ < 0) {
    thread::SleepMicros(kLowPriorityPauseMicros);
  } else {
    thread::YieldThread();
  }
  return X_STATUS_SUCCESS;
}

// Marked as no guest thread, which makes XThread::Save refuse it.
XHostThread::XHostThread(KernelState* kernel_state, uint32_t stack_size, uint32_t creation_flags,
                         std::function<uint32_t()> host_function)
    : XThread(
          kernel_state,
          {.stack_size = stack_size, .creation_flags = creation_flags, .is_guest_thread = false}),
      host_function_(std::move(host_function)) {}

XHostThread::~XHostThread() = default;

// Skips the delivery of queued calls and the guest start routine, but leaves through ExitWithCode
// like a guest thread, with the host function's result as exit code.
void XHostThread::Execute() {
  ZUB_INFO(Sys, "XThread::Execute thid {} (handle={:08X}, '{}', native={:08X}, <host>)",
           thread_id(), handle(), thread_name(), thread::CurrentHostThreadId());
  thread_state()->InitializeFloatingPoint();
  OwnerKernelState()->NoteThreadExecute(this);
  ExitWithCode(host_function_());
}

}  // namespace zub::system
