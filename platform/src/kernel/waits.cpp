// The wait engine, and the calls that wait.

#include <algorithm>

#include "platform/guest_code.h"
#include "platform/threads.h"
#include "thread.h"
#include "waitable.h"

namespace platform {

constinit std::atomic<uint32_t> WaitLock::word_{0};

void Waitable::ReleaseWaiters(WakeList& wakes) {
  for (WaitBlock* block = first_; block;) {
    Wait& wait = *block->wait;
    if (!IsSignaled(wait.thread())) return;
    // A wait that names the object twice has its blocks side by side.
    do {
      block = block->next;
    } while (block && block->wait == &wait);
    if (wait.TryTake()) wait.End(wakes);
  }
}

bool Wait::TryTake() {
  const auto is_signaled = [&](const WaitBlock& block) {
    return block.object->IsSignaled(thread_);
  };
  WaitBlock* const end = blocks_ + count_;
  if (!all_) {
    const WaitBlock* const block = std::find_if(blocks_, end, is_signaled);
    if (block == end) return false;
    const bool abandoned = block->object->Take(thread_);
    result_ = (abandoned ? WAIT_ABANDONED_0 : WAIT_OBJECT_0) + (block - blocks_);
    return true;
  }
  if (!std::all_of(blocks_, end, is_signaled)) return false;
  result_ = WAIT_OBJECT_0;
  for (DWORD i = count_; i-- != 0;) {
    if (blocks_[i].object->Take(thread_)) result_ = WAIT_ABANDONED_0 + i;
  }
  return true;
}

void Wait::Queue() {
  for (DWORD i = 0; i < count_; ++i) {
    WaitBlock& block = blocks_[i];
    Waitable& object = *block.object;
    object.Retain();
    block.wait = this;
    block.previous = object.last_;
    block.next = nullptr;
    (object.last_ ? object.last_->next : object.first_) = &block;
    object.last_ = &block;
  }
  thread_.wait = this;
  is_queued_.store(1, std::memory_order_relaxed);
}

void Wait::Unqueue() {
  for (DWORD i = 0; i < count_; ++i) {
    const WaitBlock& block = blocks_[i];
    (block.previous ? block.previous->next : block.object->first_) = block.next;
    (block.next ? block.next->previous : block.object->last_) = block.previous;
  }
  thread_.wait = nullptr;
}

void Wait::End(WakeList& wakes) {
  Unqueue();
  wakes.Add(&is_queued_);
  // From here on the thread may return, and take this wait with it.
  is_queued_.store(0, std::memory_order_release);
}

DWORD Wait::Sleep(DWORD milliseconds) {
  const int64_t deadline =
      milliseconds == INFINITE ? kForever : MonotonicNow() + int64_t{milliseconds} * 1'000'000;
  while (is_queued_.load(std::memory_order_acquire)) {
    if (deadline != kForever && MonotonicNow() >= deadline) {
      WaitLock lock;
      if (!is_queued_.load(std::memory_order_relaxed)) break;
      Unqueue();
      result_ = WAIT_TIMEOUT;
      break;
    }
    FutexWait(is_queued_, 1, deadline);
  }
  for (DWORD i = 0; i < count_; ++i) blocks_[i].object->Release();
  return result_;
}

Waitable* WaitableFromHandle(HANDLE handle) {
  if (handle == GetCurrentThread()) return &Thread::Current();
  return ObjectFromHandle<Waitable>(handle);
}

bool IsSignaled(HANDLE handle) {
  const Waitable* const object = WaitableFromHandle(handle);
  if (!object) return false;
  const Thread& thread = Thread::Current();
  WaitLock lock;
  return object->IsSignaled(thread);
}

namespace {

// Signals `signal`, when there is one, before it waits.
DWORD WaitFor(Waitable* signal, Waitable* const* objects, DWORD count, bool all, DWORD milliseconds,
              bool alertable) {
  Thread& thread = Thread::Current();
  Wait wait(thread, objects, count, all, alertable);
  bool has_calls;
  {
    WakeList wakes;
    WaitLock lock;
    DWORD error = IsEnding() ? ERROR_CANCELLED : ERROR_SUCCESS;
    if (signal && error == ERROR_SUCCESS) error = signal->Signal(wakes);
    if (error != ERROR_SUCCESS) {
      SetLastError(error);
      return WAIT_FAILED;
    }
    if (wait.TryTake()) return wait.result();
    has_calls = alertable && thread.HasCallsLocked();
    if (!has_calls) {
      if (milliseconds == 0) return WAIT_TIMEOUT;
      wait.Queue();
    }
  }
  const DWORD result = has_calls ? WAIT_IO_COMPLETION : wait.Sleep(milliseconds);
  if (result == WAIT_IO_COMPLETION) thread.RunCalls();
  if (result == WAIT_FAILED) SetLastError(ERROR_CANCELLED);
  return result;
}

}  // namespace
}  // namespace platform

using namespace platform;

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds) {
  return WaitForSingleObjectEx(object, milliseconds, FALSE);
}

DWORD WaitForSingleObjectEx(HANDLE handle, DWORD milliseconds, BOOL alertable) {
  Waitable* const object = WaitableFromHandle(handle);
  if (!object) return WAIT_FAILED;
  return WaitFor(nullptr, &object, 1, false, milliseconds, alertable);
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL wait_all,
                             DWORD milliseconds) {
  return WaitForMultipleObjectsEx(count, objects, wait_all, milliseconds, FALSE);
}

DWORD WaitForMultipleObjectsEx(DWORD count, const HANDLE* handles, BOOL wait_all,
                               DWORD milliseconds, BOOL alertable) {
  if (count == 0 || count > MAXIMUM_WAIT_OBJECTS) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return WAIT_FAILED;
  }
  Waitable* objects[MAXIMUM_WAIT_OBJECTS];
  for (DWORD i = 0; i < count; ++i) {
    objects[i] = WaitableFromHandle(handles[i]);
    if (!objects[i]) return WAIT_FAILED;
    // An object that is named twice could be signalled for one of its places and not for the other.
    if (wait_all && std::find(objects, objects + i, objects[i]) != objects + i) {
      SetLastError(ERROR_INVALID_PARAMETER);
      return WAIT_FAILED;
    }
  }
  return WaitFor(nullptr, objects, count, wait_all, milliseconds, alertable);
}

DWORD SignalObjectAndWait(HANDLE signal_handle, HANDLE wait_handle, DWORD milliseconds,
                          BOOL alertable) {
  Waitable* const signal = WaitableFromHandle(signal_handle);
  Waitable* const object = WaitableFromHandle(wait_handle);
  if (!signal || !object) return WAIT_FAILED;
  return WaitFor(signal, &object, 1, false, milliseconds, alertable);
}

void Sleep(DWORD milliseconds) { SleepEx(milliseconds, FALSE); }

DWORD SleepEx(DWORD milliseconds, BOOL alertable) {
  const DWORD result = WaitFor(nullptr, nullptr, 0, false, milliseconds, alertable);
  if (result == WAIT_IO_COMPLETION) return WAIT_IO_COMPLETION;
  if (milliseconds == 0) SwitchToThread();
  return 0;
}
