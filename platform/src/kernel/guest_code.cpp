#include "platform/guest_code.h"

#include <sched.h>

#include <cerrno>

#include "futex.h"
#include "stop_signal.h"
#include "thread.h"

namespace platform {

thread_local constinit ThreadMark thread_mark;

namespace {

uint32_t StopRequests() { return thread_mark.requests->load(); }

// The signal is blocked in its handler, which may be what calls this. Whoever suspends a parked
// thread once more wants an answer all the same, and a thread that ends never returns from there.
class StopSignalsAllowed {
 public:
  StopSignalsAllowed() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, kStopSignal);
    pthread_sigmask(SIG_UNBLOCK, &signals, &before_);
  }
  ~StopSignalsAllowed() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  StopSignalsAllowed(const StopSignalsAllowed&) = delete;

 private:
  sigset_t before_;
};

[[noreturn]] void EndGuestCode() {
  GuestFrame& frame = *thread_mark.frame;
  if (thread_mark.mutex) thread_mark.mutex->ReleaseTo(frame.mutex_depth);
  LeaveGuestCode(frame);
  _longjmp(frame.exit, 1);
}

void OnStopSignal(int) {
  Thread* const thread = Thread::CurrentOrNull();
  if (!thread) return;
  const int saved_errno = errno;
  const bool in_guest = thread_mark.in_guest;
  // In the host it parks before it goes back to guest code. A holder of the mutex answers when it
  // gives it back: others need it to go on.
  if (!thread_mark.mutex) thread->AnswerStop();
  if (in_guest) ObeyStopRequests();
  errno = saved_errno;
}

}  // namespace

void CatchStopSignals() {
  static const int caught = [] {
    struct sigaction action = {};
    action.sa_handler = OnStopSignal;
    action.sa_flags = SA_ONSTACK;
    return sigaction(kStopSignal, &action, nullptr);
  }();
  static_cast<void>(caught);
}

void ObeyStopRequests() {
  for (;;) {
    // Requests are looked at with the mark set: from then on the signal takes care of new ones.
    MarkInGuest(true);
    const uint32_t requests = StopRequests();
    if (requests == 0) return;
    if (!(requests & kEndRequest) && thread_mark.mutex) return;
    MarkInGuest(false);
    const StopSignalsAllowed allowed;
    if (requests & kEndRequest) EndGuestCode();
    Thread::CurrentOrNull()->Park();
  }
}

void EnterGuestCode(GuestFrame& frame) {
  Thread::Current();
  frame.outer = thread_mark.frame;
  frame.was_in_guest = thread_mark.in_guest;
  frame.mutex_depth = thread_mark.mutex ? thread_mark.mutex->depth() : 0;
  MarkInGuest(false);
  thread_mark.frame = &frame;
  ObeyStopRequests();
}

void LeaveGuestCode(GuestFrame& frame) {
  MarkInGuest(false);
  thread_mark.frame = frame.outer;
  MarkInGuest(frame.was_in_guest);
}

void ReturnToGuestCode(GuestFrame* innermost) {
  MarkInGuest(false);
  thread_mark.frame = innermost;
  ObeyStopRequests();
}

bool IsEnding() { return StopRequests() & kEndRequest; }

void GuestMutex::lock() {
  const bool from_guest = thread_mark.in_guest;
  HostScope host;
  if (thread_mark.mutex == this) {
    ++depth_;
    return;
  }
  Take(1, from_guest);
}

void GuestMutex::Take(uint32_t depth, bool for_guest) {
  for (;;) {
    // A guest that has to end does not wait for a holder that may wait for its end.
    if (!LockWord(state_, [&] { return for_guest && IsEnding(); })) return;
    depth_ = depth;
    thread_mark.mutex = this;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // A suspender that has its answer already relies on it that the guest does not go on.
    if (!for_guest || StopRequests() == 0 || IsEnding()) return;
    ReleaseTo(0);
    Thread::CurrentOrNull()->Park();
  }
}

void GuestMutex::Yield() {
  const uint32_t held = depth();
  if (held) ReleaseTo(0);
  sched_yield();
  // Also a thread that has to end takes it back: host frames below may hold it.
  while (depth() != held) Take(held, !IsEnding());
}

bool GuestMutex::try_lock() {
  HostScope host;
  if (thread_mark.mutex == this) {
    ++depth_;
    return true;
  }
  if (!TryLockWord(state_)) return false;
  depth_ = 1;
  thread_mark.mutex = this;
  return true;
}

void GuestMutex::unlock() {
  HostScope host;
  ReleaseTo(depth_ - 1);
}

void GuestMutex::ReleaseTo(uint32_t depth) {
  depth_ = depth;
  if (depth != 0) return;
  thread_mark.mutex = nullptr;
  UnlockWord(state_);
  if (StopRequests() == 0) return;
  if (Thread* const thread = Thread::CurrentOrNull()) thread->AnswerStop();
}

}  // namespace platform
