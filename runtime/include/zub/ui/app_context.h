// The UI thread's queue of functions, and how the loop around it ends.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>

#include "platform/ring_queue.h"

namespace zub::ui {

class WindowedAppContext {
 public:
  virtual ~WindowedAppContext();

  WindowedAppContext(const WindowedAppContext&) = delete;
  WindowedAppContext& operator=(const WindowedAppContext&) = delete;

  bool IsUIThread() const;

  // Any thread. False: the loop is ending and the function will not run.
  bool PostToUIThread(std::function<void()> function);
  bool RunOnUIThread(std::function<void()> function);

  // Any thread; waits until the function has run. False when it did not run, also when the calling
  // thread was ended while it waited.
  bool CallInUIThreadSynchronous(std::function<void()> function);

  // The UI thread only.
  void RunPendingUIFunctions(bool stop);
  // The program ends with the exit code of the call that names one.
  void QuitUILoop(int exit_code = 0);
  bool quitting() const { return quitting_; }
  int exit_code() const { return exit_code_; }

 protected:
  // Records the calling thread as the UI thread.
  WindowedAppContext();

  // Any thread: has the UI thread run its pending functions soon.
  virtual void WakeUILoop() = 0;
  virtual void QuitPlatformLoop() = 0;

 private:
  const uint32_t ui_thread_id_;
  std::atomic<bool> quitting_{false};
  std::atomic<bool> wake_suppressed_{false};
  int exit_code_ = 0;
  std::mutex pending_mutex_;
  platform::RingQueue<std::function<void()>> pending_functions_;
  bool accepting_ = true;
};

}  // namespace zub::ui
