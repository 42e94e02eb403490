// Waitable timers. One thread of their own serves all of them: it sleeps until the first is due.

#include <pthread.h>
#include <sys/prctl.h>

#include <algorithm>
#include <set>
#include <thread>
#include <utility>

#include "file_time.h"
#include "platform/time.h"
#include "thread.h"
#include "waitable.h"

namespace platform {
namespace {

// Its methods are called under the wait engine's lock, but for OnHandleClosed.
class Timer final : public Waitable {
 public:
  explicit Timer(bool manual_reset) : manual_reset_(manual_reset) {}

  bool IsSignaled(const Thread&) const override { return signaled_; }

  bool Take(Thread&) override {
    signaled_ = manual_reset_;
    return false;
  }

  void OnHandleClosed() override {
    WaitLock lock;
    Cancel();
  }

  // `call` has no routine when there is nothing to call. Times are nanoseconds of the monotonic
  // clock.
  void Arm(int64_t due_time, int64_t period, Thread& thread, const QueuedCall& call);
  void Cancel();
  void Expire(int64_t now, WakeList& wakes);

 private:
  const bool manual_reset_;
  bool signaled_ = false;
  int64_t due_time_ = 0;
  int64_t period_ = 0;
  ObjectRef<Thread> thread_;  // that armed it
  QueuedCall call_ = {};
};

// The armed timers, and the thread that serves them. Never destroyed, since the thread is not
// stopped.
class TimerService {
 public:
  static TimerService& Get() {
    static TimerService& service = *new TimerService;
    return service;
  }

  void AddLocked(int64_t due_time, Timer* timer) {
    armed_.emplace(due_time, timer);
    if (armed_.begin()->second != timer) return;
    ++changes_;
    FutexWake(&changes_);
  }
  void RemoveLocked(int64_t due_time, Timer* timer) { armed_.erase({due_time, timer}); }

 private:
  TimerService() {
    std::thread([this] { Run(); }).detach();
  }

  [[noreturn]] void Run() {
    pthread_setname_np(pthread_self(), "Timers");
    prctl(PR_SET_TIMERSLACK, 1);  // by default the host may wake it 50 us late
    for (;;) {
      uint32_t changes;
      int64_t next = kForever;
      {
        WakeList wakes;
        WaitLock lock;
        const int64_t now = MonotonicNow();
        while (!armed_.empty() && armed_.begin()->first <= now) {
          armed_.begin()->second->Expire(now, wakes);
        }
        if (!armed_.empty()) next = armed_.begin()->first;
        changes = changes_.load();
      }
      FutexWait(changes_, changes, next);
    }
  }

  std::set<std::pair<int64_t, Timer*>> armed_;
  std::atomic<uint32_t> changes_{0};
};

void Timer::Arm(int64_t due_time, int64_t period, Thread& thread, const QueuedCall& call) {
  Cancel();
  signaled_ = false;
  due_time_ = due_time;
  period_ = period;
  thread_ = ObjectRef(&thread);
  call_ = call;
  call_.timer = this;
  TimerService::Get().AddLocked(due_time, this);
}

void Timer::Cancel() {
  if (!thread_) return;
  TimerService::Get().RemoveLocked(due_time_, this);
  thread_->DropCallsLocked(this);
  thread_ = {};
}

void Timer::Expire(int64_t now, WakeList& wakes) {
  TimerService& service = TimerService::Get();
  service.RemoveLocked(due_time_, this);
  if (period_ != 0) {
    // Expiries that nobody could have seen are left out.
    due_time_ += ((now - due_time_) / period_ + 1) * period_;
    service.AddLocked(due_time_, this);
  }
  signaled_ = true;
  ReleaseWaiters(wakes);
  if (!call_.timer_routine || thread_->HasCallLocked(this)) return;
  GetSystemTimeAsFileTime(&call_.time);
  thread_->QueueCallLocked(call_, wakes);
}

// The monotonic time of a due time that callers give.
int64_t MonotonicDueTime(int64_t due_time) {
  constexpr int64_t kFarthest = kForever / 400;
  if (due_time >= 0) {
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    due_time = (int64_t{now.dwHighDateTime} << 32 | now.dwLowDateTime) - due_time;
  }
  const int64_t intervals = std::clamp(-due_time, int64_t{0}, kFarthest);
  return MonotonicNow() + intervals * 100;
}

}  // namespace
}  // namespace platform

using namespace platform;

HANDLE CreateWaitableTimerW(LPVOID, BOOL manual_reset, LPCWSTR) {
  return HandleOf(new Timer(manual_reset));
}

BOOL SetWaitableTimer(HANDLE handle, const LARGE_INTEGER* due_time, LONG period,
                      PTIMERAPCROUTINE routine, LPVOID argument, BOOL) {
  if (period < 0) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  Thread& thread = Thread::Current();
  const int64_t first = MonotonicDueTime(due_time->QuadPart);
  return ChangeObject<Timer>(handle, [&](Timer& timer, WakeList&) {
    timer.Arm(first, int64_t{period} * 1'000'000, thread,
              {.timer_routine = routine, .argument = argument});
    return ERROR_SUCCESS;
  });
}

BOOL CancelWaitableTimer(HANDLE handle) {
  return ChangeObject<Timer>(handle, [](Timer& timer, WakeList&) {
    timer.Cancel();
    return ERROR_SUCCESS;
  });
}
