// Threads that run guest code, and how they are stopped.
//
// A thread is either in guest code or in the host. Guest code holds no host resource and has no
// frame that must be unwound, so a thread can be parked or taken out of it at any instruction; in
// the host it can be neither, because it may hold the allocator's lock or an object half changed.
// So every way from guest code into the host carries a HostScope, and a stop request waits for it.
//
// - Suspending: the suspender sends a signal and waits for the thread's answer. From then on the
//   thread runs no guest code; where it parks depends on where it is. A wait keeps its place.
//
//     the thread is            it answers              it parks
//     ----------------------   ---------------------   --------------------------------------------
//     in guest code            in the signal handler   there
//     in the host              in the signal handler   when its HostScope ends
//     holding the GuestMutex   when it gives it back   when the HostScope around that ends
//     waiting for that mutex   in the signal handler   once it has it, after giving it back at once
//     not started yet          is not waited for       before its first instruction
//
// - Ending: waits answer 'cancelled' from then on, host code returns, and when its HostScope ends
//   the thread leaves the guest code below it for the RunGuestCode that entered it. That returns
//   false to its host caller, which returns too, and so on down to the thread's start.
//
// The signal interrupts blocking system calls. Of a thread that is to end it comes again and again:
// host code that gets EINTR asks IsEnding() and returns.
#pragma once

#include <atomic>
#include <csetjmp>
#include <cstdint>

namespace platform {

struct GuestFrame;
class GuestMutex;

inline constinit std::atomic<uint32_t> no_stop_requests{0};

// What the stop machinery knows of a thread. Used by the thread and its signal handler alone.
struct ThreadMark {
  bool in_guest = false;
  const std::atomic<uint32_t>* requests = &no_stop_requests;  // not 0: it has to park or to end
  GuestFrame* frame = nullptr;                                // the innermost RunGuestCode
  GuestMutex* mutex = nullptr;                                // the GuestMutex, while it holds it
};

extern thread_local constinit ThreadMark thread_mark;

inline void MarkInGuest(bool in_guest) {
  std::atomic_signal_fence(std::memory_order_seq_cst);
  thread_mark.in_guest = in_guest;
  std::atomic_signal_fence(std::memory_order_seq_cst);
}

// Parks the thread, or leaves guest code for good.
void ObeyStopRequests();

// Stands around host code that guest code calls. It has to be the first object of the outermost
// host frame: when the thread has been ended, its destructor does not return.
class HostScope {
 public:
  HostScope() : was_in_guest_(thread_mark.in_guest) { MarkInGuest(false); }

  ~HostScope() {
    if (!was_in_guest_) return;
    MarkInGuest(true);
    if (thread_mark.requests->load(std::memory_order_relaxed)) ObeyStopRequests();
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

void EnterGuestCode(GuestFrame& frame);
void LeaveGuestCode(GuestFrame& frame);

// Runs `body`, which calls guest code and has no object to destroy. False when the thread was ended
// in it: the caller then returns as soon as it can.
template <class Body>
[[gnu::noinline]] bool RunGuestCode(Body&& body) {
  GuestFrame frame;
  if (_setjmp(frame.exit) != 0) return false;
  EnterGuestCode(frame);
  body();
  LeaveGuestCode(frame);
  return true;
}

// A guest longjmp leaves host frames without ending their scopes. The guest setjmp keeps the frame
// that is the innermost then, and hands it back before the guest goes on.
inline GuestFrame* InnermostGuestFrame() { return thread_mark.frame; }
void ReturnToGuestCode(GuestFrame* innermost);

// True once the calling thread has been asked to end. Loops that wait again and again test it.
bool IsEnding();

// The process-wide lock's type: recursive; waiting for it counts as being in the host, and a thread
// that is ended in guest code gives back what it took there. A process has one.
class GuestMutex {
 public:
  void lock();
  bool try_lock();
  void unlock();

  // Between two tries of a guest that spins: all others have their turn, also those that need the
  // mutex to let go of what the guest is after. The caller holds it as often afterwards as before.
  void Yield();

  // How often the calling thread holds it.
  uint32_t depth() const { return thread_mark.mutex == this ? depth_ : 0; }

  // For the thread that holds it: gives back what it took since it held it `depth` times.
  void ReleaseTo(uint32_t depth);

 private:
  void Take(uint32_t depth, bool for_guest);

  std::atomic<uint32_t> state_{0};  // 0 free, 1 held, 2 held with waiters
  uint32_t depth_ = 0;              // its holder's
};

}  // namespace platform
