// A thread of the sound's, with a guest thread's records. It can be woken, paused and stopped.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>

#include "zub/core/threading.h"
#include "zub/system/thread.h"

namespace zub::audio {

class Worker {
 public:
  // Calls `turn` again and again. That waits for the wake event when it has nothing to do.
  X_STATUS Start(system::KernelState* kernel_state, std::string_view name,
                 std::function<void()> turn);
  // Also in the middle of guest code. A worker that does not end takes the process along, since
  // what it uses goes next.
  void Stop();

  thread::Event* wake_event() const { return wake_.get(); }

  // Returns when it stands between two turns.
  void Pause();
  void Resume();

 private:
  system::object_ref<system::XThread> thread_;
  std::atomic<bool> paused_ = false;
  const std::unique_ptr<thread::Event> wake_ = thread::Event::CreateAutoResetEvent(false);
  const std::unique_ptr<thread::Event> standing_ = thread::Event::CreateAutoResetEvent(false);
  const std::unique_ptr<thread::Event> resumed_ = thread::Event::CreateAutoResetEvent(false);
};

}  // namespace zub::audio
