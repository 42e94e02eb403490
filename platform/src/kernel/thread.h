// A host thread's object, which its handles and the thread itself share.
//
// Threads that CreateThread did not make get one when they first wait, run guest code or ask for
// it. The lock of what ends in "Locked" is the wait engine's.
#pragma once

#include <time.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <deque>

#include "platform/threads.h"
#include "waitable.h"

namespace platform {

// Belongs to one thread at a time.
class Mutex final : public Waitable {
 public:
  ~Mutex() override;

  bool IsSignaled(const Thread& thread) const override { return !owner_ || owner_ == &thread; }
  bool Take(Thread& thread) override;
  DWORD Signal(WakeList& wakes) override;

  // Its owner has ended.
  void Abandon(WakeList& wakes);

 private:
  void Disown();

  Thread* owner_ = nullptr;
  uint32_t depth_ = 0;
  bool abandoned_ = false;
  Mutex* next_owned_ = nullptr;
};

// A call that runs on a thread while it waits alertably: a user's, or that of a timer.
struct QueuedCall {
  PAPCFUNC routine;
  ULONG_PTR data;

  const Waitable* timer = nullptr;
  PTIMERAPCROUTINE timer_routine = nullptr;
  LPVOID argument = nullptr;
  FILETIME time = {};
};

// The bits of Thread::requests: how often the thread is suspended, and whether it has to end.
inline constexpr uint32_t kEndRequest = 0x80000000;
inline constexpr uint32_t kMaximumSuspendCount = 127;

class Thread final : public Waitable {
 public:
  struct Start {
    LPTHREAD_START_ROUTINE routine;
    LPVOID parameter;
  };

  Thread(Start start, bool suspended) : requests_(suspended ? 1 : 0), start_(start) {}

  // The calling thread's.
  static Thread& Current();
  // Null for a thread that has none. Safe in signal handlers.
  static Thread* CurrentOrNull();

  bool IsSignaled(const Thread&) const override { return has_ended_; }
  bool Take(Thread&) override { return false; }

  DWORD id() const { return id_.load(); }
  // Whoever makes the thread need not wait until it begins. 0 changes nothing.
  void SetId(pid_t id);

  // Calls `action` with the id, which may be another thread's once this one has ended: then it
  // answers false.
  template <class Action>
  bool IfRunning(Action&& action) const {
    const pid_t thread = id();
    WaitLock lock;
    if (has_ended_) errno = ESRCH;
    return !has_ended_ && action(thread);
  }

  bool HasCallsLocked() const { return !calls_.empty(); }
  bool QueueCallLocked(const QueuedCall& call, WakeList& wakes);
  // Takes back what the timer has queued here.
  void DropCallsLocked(const Waitable* timer);
  bool HasCallLocked(const Waitable* timer) const;

  // Runs the queued calls, also those that they queue.
  void RunCalls();

  DWORD Suspend();
  DWORD Resume();
  void Terminate(DWORD exit_code);
  DWORD exit_code() const;

  // Stands still while it is suspended and need not end.
  void Park() const;
  // Tells whoever suspends this thread that it will run no more guest code.
  void AnswerStop();

  // The thread's own life.
  static void* Run(void* thread);
  void Begin();
  void End();

  // Guarded by the wait engine's lock.
  Wait* wait = nullptr;
  Mutex* owned_mutexes = nullptr;

  std::atomic<int> priority{THREAD_PRIORITY_NORMAL};

 private:
  bool TryEnd();

  std::atomic<uint32_t> requests_;
  std::atomic<uint32_t> awaits_answer_{0};
  std::atomic<uint32_t> id_{0};
  std::atomic<bool> has_begun_{false};
  const Start start_;
  std::deque<QueuedCall> calls_;
  DWORD exit_code_ = 0;
  bool has_ended_ = false;
  bool has_end_signals_ = false;
  timer_t end_signals_;
};

// As ObjectFromHandle, for pseudo handles too.
Thread* ThreadFromHandle(HANDLE handle);

}  // namespace platform
