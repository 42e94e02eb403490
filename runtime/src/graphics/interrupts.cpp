// The guest's graphics interrupt, and the thread that raises it for every vertical blank.
//
// No host display has a part in the blanks: they follow the guest's clock and its video mode.

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>

#include "gpu_thread.h"
#include "zub/core/clock.h"
#include "zub/core/display_settings.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/graphics/graphics_system.h"
#include "zub/guest/function_dispatcher.h"

namespace zub::graphics {
namespace {

constexpr uint8_t kGraphicsCpu = 2;
constexpr int32_t kHighestPriority = 2;

// A callback may wait for one of the title's threads. Once those have ended nobody answers it, so
// it is not awaited for ever.
constexpr uint64_t kLongestCallbackMillis = 1000;
constexpr uint64_t kLongestLastCallbackMillis = 50;

}  // namespace

void GraphicsSystem::SetInterruptCallback(uint32_t callback, uint32_t user_data) {
  interrupt_callback_ = InterruptCallback{callback, user_data};
  ZUB_INFO(Gpu, "SetInterruptCallback({:08X}, {:08X})", callback, user_data);
  // The guest may next free what the callback before this one uses, so that has to have returned.
  AwaitInterruptCallback(kLongestCallbackMillis);
}

void GraphicsSystem::RaiseGuestInterrupt(InterruptSource source, uint32_t cpu) {
  if (!interrupt_callback_.load().address) return;
  system::XThread* const thread = system::XThread::Current();
  if (cpu == kDefaultCpu) cpu = kGraphicsCpu;
  if (thread->ActiveCpu() != cpu) thread->SetActiveCpu(cpu);

  // Callbacks run one after the other, as on one processor. The guest's threads are on others and
  // go on.
  const std::lock_guard lock(interrupt_mutex_);
  interrupted_thread_ = thread;
  if (const InterruptCallback callback = interrupt_callback_; callback.address) {
    const uint64_t arguments[] = {static_cast<uint32_t>(source), callback.user_data};
    function_dispatcher_->ExecuteInterrupt(thread->thread_state(), callback.address, arguments,
                                           std::size(arguments));
  }
  interrupted_thread_ = nullptr;
}

// Waits until no callback runs. False when one does not return: it may be waiting for a guest
// thread that has been ended, or for the one that calls this.
bool GraphicsSystem::AwaitInterruptCallback(uint64_t longest_millis) {
  const uint64_t deadline = thread::TickCountMillis() + longest_millis;
  for (;;) {
    const system::XThread* const thread = interrupted_thread_;
    if (!thread || system::XThread::IsCurrent(thread)) return true;
    if (thread::TickCountMillis() >= deadline || platform::IsEnding()) return false;
    GlobalMutex().Yield();
  }
}

void GraphicsSystem::EndGuestInterrupts() {
  interrupt_callback_ = InterruptCallback{};
  if (AwaitInterruptCallback(kLongestLastCallbackMillis)) return;
  if (system::XThread* const thread = interrupted_thread_) {
    ZUB_WARN(Gpu, "The guest's graphics interrupt callback does not return; ending it");
    thread->ForceTerminate(0);
  }
}

void GraphicsSystem::OnVblank() {
  command_processor_->IncrementProgressCounter();
  RaiseGuestInterrupt(InterruptSource::kVerticalBlank, kDefaultCpu);
}

bool GraphicsSystem::StartVblanks() {
  vblanks_running_ = true;
  vblank_thread_ =
      std::make_unique<GpuThread>(*kernel_state_, "GPU VSync", [this] { RunVblankLoop(); });
  return vblank_thread_->Start();
}

void GraphicsSystem::StopVblanks() {
  vblanks_running_ = false;
  vblank_thread_.reset();
}

void GraphicsSystem::RunVblankLoop() {
  thread::Thread::Current()->SetPriority(kHighestPriority);
  const uint64_t ticks_per_second = GuestClock::GuestTicksPerSecond();
  const auto period = static_cast<uint64_t>(static_cast<double>(ticks_per_second) /
                                            ui::CurrentVideoMode().refresh_rate);
  uint64_t last = GuestClock::ReadGuestTicks();
  while (vblanks_running_) {
    // Without vsync the guest is let run, with a blank every millisecond.
    const bool vsync = FLAGS(vsync);
    const uint64_t interval = std::max<uint64_t>(vsync ? period : ticks_per_second / 1000, 1);
    const uint64_t now = GuestClock::ReadGuestTicks();
    const uint64_t elapsed = now - last;
    if (elapsed >= interval) {
      // Blanks that were missed are dropped, not made up for in a burst.
      last = vsync && elapsed >= 2 * interval ? now : last + interval;
      OnVblank();
    } else {
      const uint64_t remaining_micros = (interval - elapsed) * 1'000'000 / ticks_per_second + 1;
      std::this_thread::sleep_for(std::chrono::microseconds(remaining_micros));
    }
  }
}

}  // namespace zub::graphics
