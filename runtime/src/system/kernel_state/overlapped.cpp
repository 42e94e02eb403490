// How asynchronous requests of the system library are completed: at once, or later on a worker that
// takes them one after the other, each after a pause. Titles have been seen to expect that pause.

#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::system {
namespace {

// Writes the outcome of asynchronous requests into guest XOVERLAPPED records and tells the title
// about it through an event, an APC or the result field it polls. The immediate forms do this on
// the calling thread. The deferred forms mark the record as pending and queue an item, which the
// dispatch thread takes out and runs. The variants all end in CompleteOverlappedEx, and the queue
// is shared under the global mutex. StartDispatchThread has to be called once for queued items to
// run.
constexpr uint32_t kCompletionDelayMillis = 100;

// Ends the process, because a request whose completion threw may stay pending for good while the
// title waits for it.
[[noreturn]] void FailDispatch(std::string_view message) {
  ZUB_CRITICAL(Core, "[FATAL] Dispatch thread: deferred completion threw {}", message);
  FlushLogAndAbort();
}

}  // namespace

void KernelState::CompleteOverlappedEx(uint32_t overlapped, X_RESULT result,
                                       uint32_t extended_error, uint32_t length) {
  auto* record = memory()->TranslateVirtual<XOVERLAPPED>(overlapped);
  // The event, routine and thread are all read before the result is stored, as the record may
  // belong to something else afterwards. The references keep both objects alive even if the title
  // closes their handles.
  const auto event = object_table_.ObjectRefForHandle<XEvent>(record->event);
  const uint32_t completion_routine = record->completion_routine;
  const auto thread = object_table_.ObjectRefForHandle<XThread>(record->thread);
  record->extended_error = extended_error;
  record->length = length;
  // The title polls the result. Then it reads the rest, and may use the record for something else.
  __atomic_store_n(&record->result.raw, ByteSwap(result), __ATOMIC_RELEASE);

  // Signalled after the result is stored, so a thread that wakes up finds the final values.
  if (event) event->Set(0, false);
  // The APC needs a thread to run on, so a routine without a known thread is not called.
  if (completion_routine && thread) {
    thread->EnqueueApc(completion_routine, result, length, overlapped);
  }
}

void KernelState::CompleteOverlapped(uint32_t overlapped, X_RESULT result) {
  CompleteOverlappedEx(overlapped, result, result, 0);
}

void KernelState::CompleteOverlappedNow(uint32_t overlapped, X_RESULT result) {
  // The result doubles as the extended error. The length is 0 for a result of zero and 0xFFFFFFFF
  // for any other.
  CompleteOverlappedNowEx(overlapped, result, result, result ? 0xFFFFFFFF : 0);
}

void KernelState::CompleteOverlappedNowEx(uint32_t overlapped, X_RESULT result,
                                          uint32_t extended_error, uint32_t length) {
  // The APC, if there is one, goes to the thread that made the request, which is the caller.
  memory()->TranslateVirtual<XOVERLAPPED>(overlapped)->thread = XThread::CurrentHandle();
  CompleteOverlappedEx(overlapped, result, extended_error, length);
}

void KernelState::CompleteOverlappedDeferredEx(
    std::function<X_RESULT(uint32_t& extended_error, uint32_t& length)> completion,
    uint32_t overlapped, Callback pre_callback, Callback post_callback) {
  ZUB_DEBUG(Sys, "CompleteOverlappedDeferredEx: queuing for overlapped {:08X}", overlapped);
  auto* record = memory()->TranslateVirtual<XOVERLAPPED>(overlapped);
  // Must be written before the item is queued. Otherwise the worker could finish first and its
  // result would be overwritten with the pending state.
  record->result = X_ERROR_IO_PENDING;
  // Noted here because inside the item the current thread is the dispatch thread.
  record->thread = XThread::CurrentHandle();

  // The item runs after this call has returned, so it owns its callbacks and captures by value.
  auto item = [this, completion = std::move(completion), overlapped,
               pre_callback = std::move(pre_callback), post_callback = std::move(post_callback)] {
    ZUB_DEBUG(Sys, "Deferred overlapped {:08X}: running pre_callback", overlapped);
    if (pre_callback) pre_callback();
    ZUB_DEBUG(Sys, "Deferred overlapped {:08X}: sleeping {}ms", overlapped, kCompletionDelayMillis);
    // 100 ms, given as 100,000 microseconds. The pause holds up the whole queue, so ten waiting
    // items take at least a second.
    thread::SleepMicros(kCompletionDelayMillis * 1000);
    ZUB_DEBUG(Sys, "Deferred overlapped {:08X}: running completion", overlapped);
    // Both are zero unless the completion sets them.
    uint32_t extended_error = 0;
    uint32_t length = 0;
    const X_RESULT result = completion(extended_error, length);
    ZUB_DEBUG(Sys, "Deferred overlapped {:08X}: completing with result {:08X}", overlapped, result);
    CompleteOverlappedEx(overlapped, result, extended_error, length);
    if (post_callback) {
      ZUB_DEBUG(Sys, "Deferred overlapped {:08X}: running post_callback", overlapped);
      post_callback();
    }
  };
  const GlobalLock lock = AcquireGlobalMutex();
  // Pushed under the mutex that the worker waits with, so the wake-up cannot be missed. Items
  // queued before the worker starts wait in the queue.
  dispatch_queue_.push_back(std::move(item));
  dispatch_condition_.notify_all();
}

// Takes an outcome that is known when the request is queued. The completion runs only for its
// effects, and the fixed values are reported after it.
void KernelState::CompleteOverlappedDeferredEx(Callback completion, uint32_t overlapped,
                                               X_RESULT result, uint32_t extended_error,
                                               uint32_t length, Callback pre_callback,
                                               Callback post_callback) {
  CompleteOverlappedDeferredEx(
      [=, completion = std::move(completion)](uint32_t& out_extended_error, uint32_t& out_length) {
        completion();
        out_extended_error = extended_error;
        out_length = length;
        return result;
      },
      overlapped, std::move(pre_callback), std::move(post_callback));
}

void KernelState::CompleteOverlappedDeferred(std::function<X_RESULT()> completion,
                                             uint32_t overlapped, Callback pre_callback,
                                             Callback post_callback) {
  CompleteOverlappedDeferredEx(
      [completion = std::move(completion)](uint32_t& extended_error, uint32_t&) {
        // The completion's result is also the extended error, and the length stays 0.
        extended_error = completion();
        return extended_error;
      },
      overlapped, std::move(pre_callback), std::move(post_callback));
}

void KernelState::CompleteOverlappedDeferred(Callback completion, uint32_t overlapped,
                                             X_RESULT result, Callback pre_callback,
                                             Callback post_callback) {
  CompleteOverlappedDeferredEx(std::move(completion), overlapped, result, result, 0,
                               std::move(pre_callback), std::move(post_callback));
}

void KernelState::StartDispatchThread() {
  // exchange returns the old value, so only one caller goes on to make the thread. The flag has to
  // be true before the thread starts, or DispatchThreadMain would return at once.
  if (dispatch_thread_running_.exchange(true)) return;
  dispatch_thread_ = NewObject<XHostThread>(this, XHostThread::kStackSize, 0,
                                            [this] { return DispatchThreadMain(); });
  dispatch_thread_->AssignName("Kernel Dispatch");
  const X_STATUS status = dispatch_thread_->Create();
  if (XSucceeded(status)) return;
  ZUB_CRITICAL(Core, "[FATAL] Failed to create kernel dispatch thread (status {:#x})", status);
  // Without the worker, deferred requests would stay pending forever.
  FlushLogAndAbort();
}

uint32_t KernelState::DispatchThreadMain() {
  ZUB_DEBUG(Sys, "Kernel dispatch thread started");
  for (;;) {
    std::function<void()> item;
    size_t remaining;
    {
      GlobalLock lock = AcquireGlobalMutex();
      dispatch_condition_.wait(
          lock, [&] { return !dispatch_thread_running_ || !dispatch_queue_.empty(); });
      // Checked before the queue, so items still waiting are not run once the flag is cleared.
      if (!dispatch_thread_running_) return 0;
      // The item is moved out under the lock but run without it, because it sleeps and may itself
      // queue more work.
      item = std::move(dispatch_queue_.front());
      dispatch_queue_.pop_front();
      remaining = dispatch_queue_.size();
    }
    ZUB_DEBUG(Sys, "Dispatch thread processing queued item ({} remaining)", remaining);
    try {
      item();
    } catch (const std::exception& exception) {
      FailDispatch(fmt::format("'{}'", exception.what()));
    } catch (...) {
      FailDispatch("non-std exception");
    }
    ZUB_DEBUG(Sys, "Dispatch thread completed item");
  }
}

}  // namespace zub::system
