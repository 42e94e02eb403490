/*
 * Repeats a turn on its own thread until the platform ends or Stop terminates it. The thread
 * reports through standing_ when it has started and whenever it pauses. Pause sets the flag and
 * wakes the turn, then waits for that report; Resume clears the flag and signals resumed_.
 */
#include "worker.h"

#include <cstdlib>
#include <utility>

#include "platform/guest_code.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"

namespace zub::audio {
namespace {

constexpr int64_t kLongestStopMs = 2000;

}  // namespace

X_STATUS Worker::Start(system::KernelState* kernel_state, std::string_view name,
                       std::function<void()> turn) {
  auto thread = system::NewObject<system::XHostThread>(
      kernel_state, system::XHostThread::kStackSize, 0, [this, turn = std::move(turn)] {
        standing_->Set();
        while (!platform::IsEnding()) {
          turn();
          // Checked only between turns, so a turn is never left half done by a pause.
          if (paused_) thread::SignalThenWait(standing_.get(), resumed_.get(), false);
        }
        return 0u;
      });
  thread->AssignName(name);
  if (const X_STATUS status = thread->Create(); XFailed(status)) return status;
  thread_ = std::move(thread);
  // A thread's start takes the global lock, which a guest may hold while it waits for this one.
  thread::Wait(standing_.get(), false);
  return X_STATUS_SUCCESS;
}

void Worker::Stop() {
  if (!thread_) return;
  thread_->ForceTerminate(0);
  if (thread::Wait(thread_->HostWaitHandle(), false, kLongestStopMs) ==
      thread::WaitOutcome::kTimedOut) {
    ZUB_CRITICAL(Apu, "Thread '{}' did not end; leaving the process", thread_->thread_name());
    LeaveProcess(EXIT_SUCCESS);
  }
  thread_ = nullptr;
  paused_ = false;
}

void Worker::Pause() {
  // A second Pause returns at once: nobody would signal standing_ for it.
  if (!thread_ || paused_.exchange(true)) return;
  thread::SignalThenWait(wake_.get(), standing_.get(), false);
}

void Worker::Resume() {
  // Signaled only after a pause, else the next one would end at once.
  if (paused_.exchange(false)) resumed_->Set();
}

}  // namespace zub::audio
