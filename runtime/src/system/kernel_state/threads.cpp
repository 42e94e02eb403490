// The threads that the kernel knows, and how a title's are ended.

#include "platform/guest_code.h"
#include "platform/synchronization.h"
#include "zub/core/clock.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/system/content_packages.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

using When = filesystem::SavedFolder::When;

constexpr uint64_t kLongestTitleEndMillis = 1000;

// Also for a caller that has been asked to end, whose waits fail.
bool HasEnded(XThread& thread) {
  return platform::IsSignaled(thread.HostWaitHandle()->NativeHandle());
}

}  // namespace

void KernelState::AddThread(XThread* thread) {
  const std::lock_guard lock(threads_mutex_);
  threads_by_id_[thread->thread_id()] = thread;
}

void KernelState::RemoveThread(XThread* thread) {
  const std::lock_guard lock(threads_mutex_);
  const auto entry = threads_by_id_.find(thread->thread_id());
  if (entry != threads_by_id_.end() && entry->second == thread) threads_by_id_.erase(entry);
}

object_ref<XThread> KernelState::FindThreadById(uint32_t thread_id) {
  const std::lock_guard lock(threads_mutex_);
  const auto entry = threads_by_id_.find(thread_id);
  // An object whose last reference has gone stays in the map until its destructor gets the lock.
  if (entry == threads_by_id_.end() || !entry->second->TryAddReference()) return nullptr;
  return object_ref<XThread>(entry->second);
}

// A thread that starts or ends waits for whoever holds the lock.
void KernelState::NoteThreadExecute(XThread*) { AcquireGlobalMutex(); }
void KernelState::NoteThreadExit(XThread*) { AcquireGlobalMutex(); }

// All but the caller's that have not ended.
std::vector<object_ref<XThread>> KernelState::CollectGuestThreads() {
  std::vector<object_ref<XThread>> threads;
  const std::lock_guard lock(threads_mutex_);
  for (const auto& [id, thread] : threads_by_id_) {
    if (thread->is_guest_thread() && thread->has_host_thread() && !XThread::IsCurrent(thread) &&
        !HasEnded(*thread) && thread->TryAddReference()) {
      threads.emplace_back(thread);
    }
  }
  return threads;
}

// Every thread is asked before any is waited for, and without the global lock, which one of them
// may hold. A thread may have been making another one: so until none is left.
void KernelState::TerminateTitle() {
  ZUB_DEBUG(Sys, "KernelState::TerminateTitle");
  XThread* const caller = XThread::Current();
  const bool ends_by_itself = caller && caller->is_guest_thread();
  if (ends_by_itself || content_packages_->IsFinishingSaves()) content_packages_->FinishSaves();
  content_packages_->NoteCutOff();

  const uint64_t deadline = thread::TickCountMillis() + kLongestTitleEndMillis;
  for (;;) {
    const std::vector<object_ref<XThread>> threads = CollectGuestThreads();
    if (threads.empty() || platform::IsEnding()) break;
    for (const object_ref<XThread>& thread : threads) thread->ForceTerminate(0);
    for (const object_ref<XThread>& thread : threads) {
      const uint64_t now = thread::TickCountMillis();
      const int64_t timeout = deadline > now ? deadline - now : 0;
      if (thread::Wait(thread->HostWaitHandle(), false, timeout) ==
          thread::WaitOutcome::kTimedOut) {
        // The thread would use what the caller takes down next.
        ZUB_CRITICAL(Core, "Thread '{}' did not end; leaving the process", thread->thread_name());
        content_packages_->FlushOpenPackages(When::kAfterPause);
        LeaveProcess(EXIT_SUCCESS);
      }
    }
  }
  // Another thread is ending the title too, and has ended this one: it waits for the others.
  if (platform::IsEnding()) return;
  content_packages_->SettleOpenPackages();

  {
    // Threads that a host thread is making even now stay: the next call has to find them.
    const std::lock_guard lock(threads_mutex_);
    std::erase_if(threads_by_id_, [](const auto& entry) {
      XThread* const thread = entry.second;
      return thread->is_guest_thread() && thread->has_host_thread() &&
             (XThread::IsCurrent(thread) || HasEnded(*thread));
    });
  }
  if (ends_by_itself) caller->ForceTerminate(0);
}

void KernelState::LeaveProcessFromTitle(int exit_code) {
  // A save that is not whole by now is taken back at the next start.
  if (exit_code == EXIT_SUCCESS) {
    content_packages_->FinishSaves();
  } else {
    content_packages_->FlushOpenPackages(When::kAfterPause);
  }
  LeaveProcess(exit_code);
}

}  // namespace zub::system
