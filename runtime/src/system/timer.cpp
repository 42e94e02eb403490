#include <algorithm>
#include <limits>

#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::system {
namespace {

constexpr X_STATUS kTimerResumeIgnored = 0x40000025;

// How long the host waits for a due time on the guest's clock, in 100 ns. The guest's clock is a
// steady one: setting the host's time does not move its timers.
int64_t HostInterval(int64_t due_time) {
  constexpr int64_t kLongest = std::numeric_limits<int64_t>::max() / 4;
  const int64_t interval = due_time < 0
                               ? -std::max(due_time, -kLongest)
                               : std::min(due_time, kLongest) - GuestClock::ReadGuestFileTime();
  return -GuestClock::ScaleTimeout100ns(-std::max<int64_t>(interval, 0));
}

}  // namespace

XTimer::XTimer(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XTimer::~XTimer() = default;

void XTimer::SetupNew(uint32_t timer_type) {
  if (timer_type == 0) timer_ = thread::Timer::CreateManualResetTimer();
  if (timer_type == 1) timer_ = thread::Timer::CreateSynchronizationTimer();
}

X_STATUS XTimer::SetTimer(int64_t due_time, uint32_t period, uint32_t routine,
                          uint32_t routine_argument, bool resume) {
  if (resume) return kTimerResumeIgnored;
  if (!timer_) return X_STATUS_UNSUCCESSFUL;

  std::function<void()> callback;
  if (routine) {
    callback = [routine, routine_argument] {
      const uint64_t now = GuestClock::ReadGuestFileTime();
      const auto low = static_cast<uint32_t>(now);
      const auto high = static_cast<uint32_t>(now >> 32);
      ZUB_INFO(Sys, "XTimer enqueuing timer callback to {:08X}({:08X}, {:08X}, {:08X})", routine,
               routine_argument, low, high);
      // The host runs this on the thread that armed the timer.
      if (XThread* thread = XThread::Current()) {
        thread->EnqueueApc(routine, routine_argument, low, high);
      }
    };
  }
  const int64_t interval = HostInterval(due_time);
  period = std::min<uint32_t>(GuestClock::ScaleTimeoutMillis(period), INT32_MAX);
  const bool armed = period ? timer_->ArmPeriodicIn(interval, period, std::move(callback))
                            : timer_->ArmOnceIn(interval, std::move(callback));
  return armed ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

X_STATUS XTimer::Cancel() {
  return timer_ && timer_->Cancel() ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

}  // namespace zub::system
