// The wait engine: what all objects that threads wait for have in common.
//
// They stand under one lock. So a wait for several objects takes all of them or none, a signal and
// the wait after it are one step, and who changes an object hands it to its waiters at once: they
// don't compete for it when they wake. Each waiting thread sleeps on a word of its own.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "futex.h"
#include "object.h"
#include "platform/synchronization.h"

namespace platform {

class Thread;
class Wait;
class Waitable;

// The one lock. Nothing is called under it that waits, allocates much or runs foreign code.
class WaitLock {
 public:
  WaitLock() {
    LockWord(word_, [] { return false; });
  }
  ~WaitLock() { UnlockWord(word_); }
  WaitLock(const WaitLock&) = delete;
  WaitLock& operator=(const WaitLock&) = delete;

 private:
  alignas(64) static std::atomic<uint32_t> word_;
};

// The threads whose waits have ended. Declared before the lock, it wakes them when that is free.
class WakeList {
 public:
  WakeList() = default;
  ~WakeList() { Wake(); }
  WakeList(const WakeList&) = delete;
  WakeList& operator=(const WakeList&) = delete;

  void Add(const std::atomic<uint32_t>* word) {
    if (count_ == words_.size()) Wake();
    words_[count_++] = word;
  }

 private:
  void Wake() {
    for (size_t i = 0; i < count_; ++i) FutexWake(words_[i]);
    count_ = 0;
  }

  std::array<const std::atomic<uint32_t>*, 16> words_;
  size_t count_ = 0;
};

// A thread's place in an object's queue.
struct WaitBlock {
  Wait* wait;
  Waitable* object;
  WaitBlock* previous;
  WaitBlock* next;
};

// Everything here is called under the lock.
class Waitable : public KernelObject {
 public:
  virtual bool IsSignaled(const Thread& thread) const = 0;

  // Takes from a signalled object what a wait for it takes. True when it had been abandoned.
  virtual bool Take(Thread& thread) = 0;

  // What signalling it before a wait does. Answers the error.
  virtual DWORD Signal(WakeList&) { return ERROR_INVALID_HANDLE; }

 protected:
  // To be called when the object has become signalled: first come, first served.
  void ReleaseWaiters(WakeList& wakes);

 private:
  friend class Wait;

  WaitBlock* first_ = nullptr;
  WaitBlock* last_ = nullptr;
};

// One wait of one thread, on its stack. Everything but Sleep is called under the lock.
class Wait {
 public:
  // Without objects it is a sleep.
  Wait(Thread& thread, Waitable* const* objects, DWORD count, bool all, bool alertable)
      : thread_(thread), count_(count), all_(all), alertable_(alertable) {
    for (DWORD i = 0; i < count; ++i) blocks_[i].object = objects[i];
  }

  const Thread& thread() const { return thread_; }
  bool alertable() const { return alertable_; }
  DWORD result() const { return result_; }

  // Takes the objects when it can.
  bool TryTake();

  void Queue();
  // Sleeps until somebody has ended the queued wait, or the time has.
  DWORD Sleep(DWORD milliseconds);
  // Ends the queued wait, with the result of TryTake or another.
  void End(WakeList& wakes);
  void End(DWORD result, WakeList& wakes) {
    result_ = result;
    End(wakes);
  }

 private:
  void Unqueue();

  Thread& thread_;
  const DWORD count_;
  const bool all_;
  const bool alertable_;
  DWORD result_ = WAIT_FAILED;
  std::atomic<uint32_t> is_queued_{0};
  WaitBlock blocks_[MAXIMUM_WAIT_OBJECTS];
};

// As ObjectFromHandle, and the calling thread may be named by its pseudo handle.
Waitable* WaitableFromHandle(HANDLE handle);

// Changes the handle's object under the lock. `change` answers the error.
template <class T, class Change>
BOOL ChangeObject(HANDLE handle, Change&& change) {
  T* object = ObjectFromHandle<T>(handle);
  if (!object) return FALSE;
  DWORD error;
  {
    WakeList wakes;
    WaitLock lock;
    error = change(*object, wakes);
  }
  if (error == ERROR_SUCCESS) return TRUE;
  SetLastError(error);
  return FALSE;
}

}  // namespace platform
