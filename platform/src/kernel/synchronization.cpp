// Events, semaphores and mutexes. Their methods are called under the wait engine's lock.

#include "platform/synchronization.h"

#include <utility>

#include "thread.h"
#include "waitable.h"

namespace platform {
namespace {

class Event final : public Waitable {
 public:
  Event(bool manual_reset, bool signaled) : manual_reset_(manual_reset), signaled_(signaled) {}

  bool IsSignaled(const Thread&) const override { return signaled_; }

  bool Take(Thread&) override {
    // A manual-reset event stays signaled; any other is used up by the wait that takes it.
    signaled_ = manual_reset_;
    return false;
  }

  DWORD Signal(WakeList& wakes) override {
    signaled_ = true;
    ReleaseWaiters(wakes);
    return ERROR_SUCCESS;
  }

  DWORD Reset() {
    signaled_ = false;
    return ERROR_SUCCESS;
  }

 private:
  const bool manual_reset_;
  bool signaled_;
};

class Semaphore final : public Waitable {
 public:
  Semaphore(LONG count, LONG maximum) : count_(count), maximum_(maximum) {}

  bool IsSignaled(const Thread&) const override { return count_ > 0; }

  bool Take(Thread&) override {
    --count_;
    return false;
  }

  DWORD Signal(WakeList& wakes) override { return Add(1, nullptr, wakes); }

  DWORD Add(LONG count, LONG* previous, WakeList& wakes) {
    // Subtracting avoids an overflow of count_ + count. With 3 of at most 5, adding 3 exceeds the
    // 2 that are left, so nothing changes and `previous` is not written.
    if (count > maximum_ - count_) return ERROR_TOO_MANY_POSTS;
    if (previous) *previous = count_;
    count_ += count;
    ReleaseWaiters(wakes);
    return ERROR_SUCCESS;
  }

 private:
  LONG count_;
  const LONG maximum_;
};

}  // namespace

// A mutex that is still owned is linked into its owner's list and would leave a dangling pointer
// there.
Mutex::~Mutex() {
  WaitLock lock;
  if (owner_) Disown();
}

bool Mutex::Take(Thread& thread) {
  // Only the first take links the mutex to the thread; the owner's further takes just raise the
  // depth.
  if (depth_++ != 0) return false;
  owner_ = &thread;
  next_owned_ = thread.owned_mutexes;
  thread.owned_mutexes = this;
  // Tells the first taker, and only that one, that the previous owner ended without releasing.
  return std::exchange(abandoned_, false);
}

DWORD Mutex::Signal(WakeList& wakes) {
  if (owner_ != &Thread::Current()) return ERROR_NOT_OWNER;
  // Taken twice, it needs two calls: the first lowers the depth to 1 and leaves the owner in
  // place.
  if (--depth_ != 0) return ERROR_SUCCESS;
  Disown();
  ReleaseWaiters(wakes);
  return ERROR_SUCCESS;
}

// Drops the ownership at any depth. The mutex must be free and marked before the waiters are
// released, as IsSignaled looks at the owner and Take reports the mark.
void Mutex::Abandon(WakeList& wakes) {
  Disown();
  abandoned_ = true;
  ReleaseWaiters(wakes);
}

void Mutex::Disown() {
  // Needs an owner, whose list holds this mutex. Walking the links rather than the mutexes treats
  // the head like the rest: taking B out of A, B, C makes A's link point to C.
  Mutex** link = &owner_->owned_mutexes;
  while (*link != this) link = &(*link)->next_owned_;
  *link = next_owned_;
  owner_ = nullptr;
  depth_ = 0;
}

}  // namespace platform

using namespace platform;

HANDLE CreateEventW(LPVOID, BOOL manual_reset, BOOL initial_state, LPCWSTR) {
  return HandleOf(new Event(manual_reset, initial_state));
}

BOOL SetEvent(HANDLE event) {
  return ChangeObject<Event>(event, [](Event& e, WakeList& wakes) { return e.Signal(wakes); });
}

BOOL ResetEvent(HANDLE event) {
  return ChangeObject<Event>(event, [](Event& e, WakeList&) { return e.Reset(); });
}

BOOL PulseEvent(HANDLE event) {
  return ChangeObject<Event>(event, [](Event& e, WakeList& wakes) {
    // Both steps belong to one action: threads that wait now can go, and a later one finds the
    // event reset.
    e.Signal(wakes);
    return e.Reset();
  });
}

HANDLE CreateSemaphoreW(LPVOID, LONG initial_count, LONG maximum_count, LPCWSTR) {
  // Keeps 0 <= count <= maximum from the start, which the subtraction in Semaphore::Add relies on.
  if (maximum_count <= 0 || initial_count < 0 || initial_count > maximum_count) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  return HandleOf(new Semaphore(initial_count, maximum_count));
}

BOOL ReleaseSemaphore(HANDLE semaphore, LONG count, LONG* previous_count) {
  if (count <= 0) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  return ChangeObject<Semaphore>(semaphore, [&](Semaphore& s, WakeList& wakes) {
    return s.Add(count, previous_count, wakes);
  });
}

HANDLE CreateMutexW(LPVOID, BOOL initial_owner, LPCWSTR) {
  auto* const mutex = new Mutex;
  if (initial_owner) {
    // This may first have to make the thread's object, so it comes before the lock.
    Thread& thread = Thread::Current();
    WaitLock lock;
    // The new mutex is free, so no wait is needed, but the thread's list of owned mutexes is
    // guarded by the lock.
    mutex->Take(thread);
  }
  return HandleOf(mutex);
}

BOOL ReleaseMutex(HANDLE mutex) {
  return ChangeObject<Mutex>(mutex, [](Mutex& m, WakeList& wakes) { return m.Signal(wakes); });
}
