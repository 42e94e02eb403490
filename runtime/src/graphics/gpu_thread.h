// A thread of the GPU. It has a guest context, since it runs the guest's interrupt callback.
#pragma once

#include <functional>
#include <string_view>

#include "zub/system/thread.h"

namespace zub::graphics {

class GpuThread {
 public:
  GpuThread(system::KernelState& kernel_state, std::string_view name, std::function<void()> body)
      : thread_(system::NewObject<system::XHostThread>(
            &kernel_state, system::XHostThread::kStackSize, 0, [body = std::move(body)] {
              body();
              return 0u;
            })) {
    thread_->AssignName(name);
  }

  // Waits for the body to return.
  ~GpuThread() {
    if (thread_->has_host_thread()) thread::Wait(end(), false);
  }

  bool Start() { return XSucceeded(thread_->Create()); }
  bool IsCurrent() const { return system::XThread::IsCurrent(thread_.get()); }
  thread::WaitHandle* end() const { return thread_->HostWaitHandle(); }

 private:
  system::object_ref<system::XHostThread> thread_;
};

}  // namespace zub::graphics
