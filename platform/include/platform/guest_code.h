// Threads that run guest code, and how they are stopped.
//
// A thread is either in guest code or in the host. Guest code holds no host resource and has no
// frame that must be unwound, so a thread can be parked or taken out of it at any instruction; in
// the host it can be neither, because it may hold the allocator's lock or an object half changed.
// So every way from guest code into the host carries a HostScope, and a stop request waits for it:
//
// - Suspending: a thread in guest code is parked by a signal; one in the host parks when its
//   HostScope ends, before the next guest instruction. A wait keeps its place meanwhile.
// - Ending: waits answer 'cancelled' from then on, host code returns, and when its HostScope ends
//   the thread leaves the guest code below it for the RunGuestCode that entered it. That returns
//   false to its host caller, which returns too, and so on down to the thread's start.
#pragma once

#include <atomic>
#include <csetjmp>
#include <cstdint>

namespace platform {

struct GuestFrame;

// What the stop machinery knows of a thread. Written by its own thread and by its signal handler,
// except `requests`.
struct ThreadMark {
  bool in_guest;
  std::atomic<uint32_t> requests;  // not 0: the thread has to park or to end
  GuestFrame* frame;               // the innermost RunGuestCode
};

extern thread_local constinit ThreadMark thread_mark;

// Parks the thread, or leaves guest code for good.
void ObeyStopRequests();

// Stands around host code that guest code calls. It has to be the first object of the outermost
// host frame: when the thread has been ended, its destructor does not return.
class HostScope {
 public:
  HostScope() : was_in_guest_(thread_mark.in_guest) {
    std::atomic_signal_fence(std::memory_order_seq_cst);
    thread_mark.in_guest = false;
    std::atomic_signal_fence(std::memory_order_seq_cst);
  }

  ~HostScope() noexcept(false) {
    if (!was_in_guest_) return;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    thread_mark.in_guest = true;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (thread_mark.requests.load(std::memory_order_relaxed)) ObeyStopRequests();
  }

  HostScope(const HostScope&) = delete;
  HostScope& operator=(const HostScope&) = delete;

 private:
  const bool was_in_guest_;
};

// One entry from the host into guest code.
struct GuestFrame {
  jmp_buf exit;
  GuestFrame* outer;
  bool was_in_guest;
  uint32_t mutex_depth;  // how often the thread held the GuestMutex on entry
};

void PushGuestFrame(GuestFrame& frame);
void PopGuestFrame(GuestFrame& frame);

// Runs `body`, which calls guest code and has no object to destroy. False when the thread was ended
// in it: the caller then returns as soon as it can.
template <class Body>
[[gnu::noinline]] bool RunGuestCode(Body&& body) {
  GuestFrame frame;
  PushGuestFrame(frame);
  const bool finished = _setjmp(frame.exit) == 0;
  if (finished) body();
  PopGuestFrame(frame);
  return finished;
}

// True once the calling thread has been asked to end. Loops that wait again and again test it.
bool IsEnding();

// The process-wide lock's type: recursive; waiting for it counts as being in the host, and a thread
// that is ended in guest code gives back what it took there.
class GuestMutex {
 public:
  void lock();
  bool try_lock();
  void unlock();

  // How often the calling thread holds it.
  uint32_t depth() const;

 private:
  std::atomic<uint32_t> state_{0};  // 0 free, 1 held, 2 held with waiters
  std::atomic<uint32_t> owner_{0};  // host thread id
  uint32_t depth_ = 0;
};

}  // namespace platform
