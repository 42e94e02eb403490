// The waitable objects that the guest creates, or declares in its own memory.
//
// Each is a thin layer over the host object of the same kind, which holds the signal state: the
// state word in the guest's header is read once, when the object is made from it, and not kept up
// to date. An object whose host part could not be made counts as signalled.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "zub/core/threading.h"
#include "zub/system/object.h"

namespace zub::system {

class XEvent : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kEvent;

  explicit XEvent(KernelState* kernel_state);

  void SetupNew(bool manual_reset, bool initially_signaled);
  void SetupFromGuest(const DISPATCHER_HEADER* header);

  // All answer 1, which stands for the previous state.
  int32_t Set(uint32_t priority_increment, bool wait);
  int32_t Pulse(uint32_t priority_increment, bool wait);
  int32_t Reset();

  // Type 0 is manual reset, 1 automatic; state 1 is signalled.
  void QueryState(uint32_t* out_type, uint32_t* out_state);

  bool Save(stream::ByteStream* stream) override;
  thread::WaitHandle* HostWaitHandle() override { return event_.get(); }

 protected:
  ~XEvent() override;

 private:
  friend class XObject;  // restores it
  XEvent();
  bool Restore(stream::ByteStream* stream);

  bool manual_reset_ = false;
  std::unique_ptr<thread::Event> event_;
};

class XSemaphore : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kSemaphore;

  explicit XSemaphore(KernelState* kernel_state);

  // False when the counts do not make a semaphore.
  bool SetupNew(int32_t initial_count, int32_t maximum_count);
  bool SetupFromGuest(const KSEMAPHORE* semaphore);

  // False, and nothing released, when the count would pass the maximum.
  bool Release(int32_t count, int32_t* out_previous_count);

  bool Save(stream::ByteStream* stream) override;
  thread::WaitHandle* HostWaitHandle() override { return semaphore_.get(); }

 protected:
  ~XSemaphore() override;

 private:
  friend class XObject;  // restores it
  XSemaphore();
  bool Restore(stream::ByteStream* stream);

  std::unique_ptr<thread::Semaphore> semaphore_;
  int32_t maximum_count_ = 0;
};

// A mutant that the guest initialised by itself has no host part: nothing ever releases it, so
// every wait on it has to succeed.
class XMutant : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kMutant;

  explicit XMutant(KernelState* kernel_state);

  void SetupNew(bool initially_owned);
  X_STATUS Release(uint32_t priority_increment, bool abandon, bool wait);

  bool Save(stream::ByteStream* stream) override;
  void OnWaitSatisfied() override;
  thread::WaitHandle* HostWaitHandle() override { return mutant_.get(); }

 protected:
  ~XMutant() override;

 private:
  friend class XObject;  // restores it
  XMutant();
  bool Restore(stream::ByteStream* stream);

  std::unique_ptr<thread::Mutant> mutant_;
  std::atomic<uint32_t> owner_{0};  // handle of the thread whose wait took it last
};

class XTimer : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kTimer;

  explicit XTimer(KernelState* kernel_state);

  void SetupNew(uint32_t timer_type);  // 0 manual reset, 1 automatic

  // Guest time in 100 ns, negative when relative; the period in milliseconds. The routine runs as
  // a call on the arming thread, at its next alertable wait after each expiry.
  X_STATUS SetTimer(int64_t due_time, uint32_t period, uint32_t routine, uint32_t routine_argument,
                    bool resume);
  X_STATUS Cancel();

  thread::WaitHandle* HostWaitHandle() override { return timer_.get(); }

 protected:
  ~XTimer() override;

 private:
  std::unique_ptr<thread::Timer> timer_;
};

}  // namespace zub::system
