#include "zub/ui/app_context.h"

#include <memory>
#include <utility>

#include "zub/core/threading.h"

namespace zub::ui {
namespace {

// A call that another thread waits for. It outlives the caller's wait, which ends early when the
// calling thread is ended.
struct SynchronousCall {
  enum State : uint32_t { kQueued, kAbandoned, kRunning, kDone, kFailed };

  std::function<void()> function;
  std::atomic<uint32_t> state{kQueued};
  std::unique_ptr<thread::Event> finished = thread::Event::CreateManualResetEvent(false);

  bool Advance(uint32_t from, State to) { return state.compare_exchange_strong(from, to); }

  void Run() {
    if (!Advance(kQueued, kRunning)) return;
    // Releases the caller also when the function throws.
    struct Release {
      SynchronousCall& call;
      State result = kFailed;
      ~Release() {
        call.state = result;
        call.state.notify_all();
        call.finished->Set();
      }
    } release{*this};
    function();
    release.result = kDone;
  }

  bool WaitUntilDone() {
    if (thread::Wait(finished.get(), false) != thread::WaitOutcome::kSignaled) {
      if (Advance(kQueued, kAbandoned)) return false;
      // The function runs already, and may use what the caller has on its stack.
      state.wait(kRunning);
    }
    return state == kDone;
  }
};

}  // namespace

WindowedAppContext::WindowedAppContext() : ui_thread_id_(thread::CurrentHostThreadId()) {}

WindowedAppContext::~WindowedAppContext() {
  quitting_ = true;
  wake_suppressed_ = true;
  RunPendingUIFunctions(true);
}

bool WindowedAppContext::IsUIThread() const {
  return thread::CurrentHostThreadId() == ui_thread_id_;
}

bool WindowedAppContext::PostToUIThread(std::function<void()> function) {
  {
    std::lock_guard lock(pending_mutex_);
    if (!accepting_) return false;
    pending_functions_.push_back(std::move(function));
  }
  if (!wake_suppressed_) WakeUILoop();
  return true;
}

bool WindowedAppContext::RunOnUIThread(std::function<void()> function) {
  if (!IsUIThread()) return PostToUIThread(std::move(function));
  function();
  return true;
}

bool WindowedAppContext::CallInUIThreadSynchronous(std::function<void()> function) {
  if (IsUIThread()) {
    function();
    return true;
  }
  const auto call = std::make_shared<SynchronousCall>();
  call->function = std::move(function);
  return PostToUIThread([call] { call->Run(); }) && call->WaitUntilDone();
}

void WindowedAppContext::RunPendingUIFunctions(bool stop) {
  std::unique_lock lock(pending_mutex_);
  while (!pending_functions_.empty()) {
    std::function<void()> function = pending_functions_.TakeFront();
    lock.unlock();
    function();
    function = nullptr;  // what the function holds may post another when it is destroyed
    lock.lock();
  }
  if (stop) accepting_ = false;
}

void WindowedAppContext::QuitUILoop(int exit_code) {
  if (exit_code) exit_code_ = exit_code;
  const bool was_quitting = quitting_.exchange(true);
  RunPendingUIFunctions(true);
  if (!was_quitting) QuitPlatformLoop();
}

}  // namespace zub::ui
