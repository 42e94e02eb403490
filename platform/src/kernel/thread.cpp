/*
 * Carries a thread's object from Begin to End and lets other threads suspend, resume or end it, or
 * queue calls for it. The suspend count and the end bit share one word, so Park can sleep on it
 * and notice both. Threads enter through Run or get their object in Current, and both kinds finish
 * in EndOfThread's destructor. Suspend signals a running thread and then waits for AnswerStop.
 */
#include "thread.h"

#include <pthread.h>
#include <signal.h>

#include <algorithm>

#include "platform/guest_code.h"
#include "signal_stack.h"
#include "stop_signal.h"

namespace platform {
namespace {

thread_local constinit Thread* current_thread = nullptr;

// Made before the thread's other thread-local objects, so that it goes after them: whoever waits
// for the thread finds them all gone.
struct EndOfThread {
  ~EndOfThread() {
    if (current_thread) current_thread->End();
  }
};

// How often a thread that has to end is taken out of blocking system calls.
constexpr timespec kEndSignalPeriod{0, 10'000'000};

}  // namespace

Thread& Thread::Current() {
  // The first reference of an object made here is the thread's own, which End drops.
  if (!current_thread) (new Thread({}, false))->Begin();
  return *current_thread;
}

Thread* Thread::CurrentOrNull() { return current_thread; }

void Thread::Begin() {
  static thread_local EndOfThread end;
  static_cast<void>(end);
  EnsureSignalStack();
  CatchStopSignals();
  current_thread = this;
  thread_mark.requests = &requests_;
  SetId(gettid());
  has_begun_ = true;
}

void* Thread::Run(void* argument) {
  Thread& thread = *static_cast<Thread*>(argument);
  thread.Begin();
  // A thread made suspended starts with a count of 1 and waits here for Resume.
  thread.Park();
  const DWORD exit_code = thread.start_.routine(thread.start_.parameter);
  {
    WaitLock lock;
    // A Terminate that came first has already set the exit code.
    if (!IsEnding()) thread.exit_code_ = exit_code;
    thread.requests_ |= kEndRequest;
  }
  thread.RunCalls();
  return nullptr;
}

void Thread::End() {
  if (thread_mark.mutex) thread_mark.mutex->ReleaseTo(0);
  requests_ |= kEndRequest;
  do {
    RunCalls();
  } while (!TryEnd());
  // A Suspend may still be waiting for this thread, which will not stop any more.
  AnswerStop();
  thread_mark.requests = &no_stop_requests;
  current_thread = nullptr;
  // Comes last, as it may delete this object.
  Release();
}

bool Thread::TryEnd() {
  WakeList wakes;
  WaitLock lock;
  // The test and has_ended_ share one hold of the lock, so no call can slip in between. If one
  // came after RunCalls, End runs it and tries again.
  if (HasCallsLocked()) return false;
  has_ended_ = true;
  if (has_end_signals_) timer_delete(end_signals_);
  while (owned_mutexes) owned_mutexes->Abandon(wakes);
  ReleaseWaiters(wakes);
  return true;
}

void Thread::SetId(pid_t id) {
  if (id != 0) id_ = id;
}

DWORD Thread::exit_code() const {
  WaitLock lock;
  return has_ended_ ? exit_code_ : STILL_ACTIVE;
}

bool Thread::QueueCallLocked(const QueuedCall& call, WakeList& wakes) {
  if (has_ended_) return false;
  calls_.push_back(call);
  // Ends only an alertable wait; otherwise the call stays queued.
  if (wait && wait->alertable()) wait->End(WAIT_IO_COMPLETION, wakes);
  return true;
}

bool Thread::HasCallLocked(const Waitable* timer) const {
  return std::any_of(calls_.begin(), calls_.end(),
                     [&](const QueuedCall& call) { return call.timer == timer; });
}

void Thread::DropCallsLocked(const Waitable* timer) {
  std::erase_if(calls_, [&](const QueuedCall& call) { return call.timer == timer; });
}

void Thread::RunCalls() {
  for (;;) {
    QueuedCall call;
    {
      WaitLock lock;
      if (calls_.empty()) return;
      call = calls_.front();
      // The call leaves the queue and the lock is let go before it runs, so it can queue others
      // without being run twice.
      calls_.pop_front();
    }
    // A user's call runs even on an ending thread, a timer's is dropped then.
    if (call.routine) {
      call.routine(call.data);
    } else if (!IsEnding()) {
      call.timer_routine(call.argument, call.time.dwLowDateTime, call.time.dwHighDateTime);
    }
  }
}

DWORD Thread::Suspend() {
  const bool is_current = this == current_thread;
  uint32_t count;
  {
    WaitLock lock;
    count = requests_.load() & ~kEndRequest;
    if (has_ended_ || count == kMaximumSuspendCount) {
      SetLastError(has_ended_ ? ERROR_ACCESS_DENIED : ERROR_SIGNAL_REFUSED);
      return MAXDWORD;
    }
    ++requests_;
    // A thread that has not begun yet parks when it does.
    if (!is_current && has_begun_) {
      // Set before the signal goes out, or the answer could come first and Suspend would wait
      // forever.
      awaits_answer_ = 1;
      tgkill(getpid(), id(), kStopSignal);
    }
  }
  // Resume needs the lock, so the thread parks only after letting it go.
  if (is_current) {
    if (!thread_mark.mutex) Park();
    return count;
  }
  while (awaits_answer_.load()) FutexWait(awaits_answer_, 1);
  return count;
}

DWORD Thread::Resume() {
  WaitLock lock;
  const uint32_t count = requests_.load() & ~kEndRequest;
  // Going from 2 to 1 wakes nobody, from 1 to 0 does. With the end bit set the word never gets to
  // 0, but then Park doesn't wait anyway.
  if (count != 0 && --requests_ == 0) {
    FutexWake(&requests_);
    AnswerStop();  // the thread itself sees no request any more
  }
  return count;
}

void Thread::Terminate(DWORD exit_code) {
  WakeList wakes;
  WaitLock lock;
  if (has_ended_ || requests_.load() & kEndRequest) return;
  exit_code_ = exit_code;
  requests_ |= kEndRequest;
  if (this == current_thread) return;
  FutexWake(&requests_);
  if (wait) wait->End(WAIT_FAILED, wakes);

  // It will see the end request when it parks.
  if (!has_begun_) return;
  sigevent event{};
  event.sigev_notify = SIGEV_THREAD_ID;
  event.sigev_signo = kStopSignal;
  event._sigev_un._tid = id();
  has_end_signals_ = timer_create(CLOCK_MONOTONIC, &event, &end_signals_) == 0;
  // One signal could arrive just before a blocking call and be lost, so it repeats until TryEnd
  // deletes the timer. The first comes after 1 ns, because 0 would disarm the timer.
  const itimerspec times{kEndSignalPeriod, {0, 1}};
  if (has_end_signals_) {
    timer_settime(end_signals_, 0, &times, nullptr);
  } else {
    tgkill(getpid(), id(), kStopSignal);
  }
}

void Thread::AnswerStop() {
  if (awaits_answer_.exchange(0)) FutexWake(&awaits_answer_);
}

void Thread::Park() const {
  for (;;) {
    const uint32_t requests = requests_.load();
    if (requests == 0 || requests & kEndRequest) return;
    // Returns at once if the word has changed since it was read, so no wake is missed.
    FutexWait(requests_, requests);
  }
}

Thread* ThreadFromHandle(HANDLE handle) {
  if (handle == GetCurrentThread()) return &Thread::Current();
  return ObjectFromHandle<Thread>(handle);
}

}  // namespace platform
