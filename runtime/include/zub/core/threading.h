// Host threads, waits and synchronisation objects.
//
// Every object here answers a native handle, so that any of them can be waited on through the same
// functions. Timeouts are milliseconds, 0xFFFFFFFF waits for ever. Callbacks queued to a thread run
// only while it waits or sleeps alertably.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/types.h"

struct EXCEPTION_POINTERS;

namespace zub::thread {

enum class WaitOutcome : uint32_t {
  kSignaled,
  kAlerted,
  kTimedOut,
  kAbandoned,
  kFailed,  // also when the waiting thread has been asked to end
};

inline constexpr int64_t kInfinite = 0xFFFFFFFF;

class WaitHandle {
 public:
  virtual ~WaitHandle() = default;
  virtual HANDLE NativeHandle() const = 0;
};

class Event : public WaitHandle {
 public:
  static std::unique_ptr<Event> CreateManualResetEvent(bool initially_set);
  static std::unique_ptr<Event> CreateAutoResetEvent(bool initially_set);

  virtual bool Set() = 0;
  virtual bool Reset() = 0;
  virtual bool Pulse() = 0;

  // Whether it is set, without consuming an auto-reset event.
  virtual bool IsSet() const = 0;
};

class Semaphore : public WaitHandle {
 public:
  static std::unique_ptr<Semaphore> Create(int32_t initial_count, int32_t maximum_count);

  virtual bool Release(int32_t count, int32_t* previous_count) = 0;
};

class Mutant : public WaitHandle {
 public:
  static std::unique_ptr<Mutant> Create(bool initially_owned);

  virtual bool Release() = 0;
};

// A waitable timer. Its callback runs on the thread that armed it.
class Timer : public WaitHandle {
 public:
  static std::unique_ptr<Timer> CreateManualResetTimer();
  static std::unique_ptr<Timer> CreateSynchronizationTimer();

  // Durations in 100 ns, steady times in nanoseconds, file times in 100 ns since 1601, periods in
  // milliseconds.
  virtual bool ArmOnceIn(int64_t duration, std::function<void()> callback) = 0;
  virtual bool ArmOnceAt(int64_t steady_time, std::function<void()> callback) = 0;
  virtual bool ArmOnceAtFileTime(int64_t file_time, std::function<void()> callback) = 0;
  virtual bool ArmPeriodicIn(int64_t duration, int32_t period, std::function<void()> callback) = 0;
  virtual bool ArmPeriodicAt(int64_t steady_time, int32_t period,
                             std::function<void()> callback) = 0;
  virtual bool ArmPeriodicAtFileTime(int64_t file_time, int32_t period,
                                     std::function<void()> callback) = 0;
  virtual bool Cancel() = 0;
};

class Thread : public WaitHandle {
 public:
  struct StartOptions {
    uint64_t stack_size = 0;  // 0: the host's default
    bool create_suspended = false;
  };

  // What the function holds is destroyed on the thread, also when that is ended before it starts
  // and the function does not run.
  static std::unique_ptr<Thread> Create(const StartOptions& options,
                                        std::function<void()> function);

  // The calling thread's own object; usable on that thread alone.
  static Thread* Current();

  // Asks the calling thread to end with `exit_code`. It runs no further guest code: waits answer
  // at once and the caller returns.
  static void ExitCurrent(int32_t exit_code);

  virtual uint32_t SystemId() const = 0;
  virtual void SetName(std::string name) { name_ = std::move(name); }
  virtual int32_t Priority() const = 0;
  virtual bool SetPriority(int32_t priority) = 0;
  virtual uint64_t AffinityMask() const = 0;
  virtual uint64_t SetAffinityMask(uint64_t mask) = 0;
  virtual bool QueueCallback(std::function<void()> callback) = 0;
  virtual bool Resume(uint32_t* previous_suspend_count) = 0;
  virtual bool Suspend(uint32_t* previous_suspend_count) = 0;

  // Asks the thread to end; wait on it to know that it has.
  virtual bool Terminate(int32_t exit_code) = 0;

  const std::string& name() const { return name_; }

 private:
  std::string name_;
};

struct WaitResult {
  WaitOutcome outcome;
  size_t index;  // of the object that ended the wait
};

WaitOutcome Wait(WaitHandle* object, bool alertable, int64_t timeout = kInfinite);

// Signals the first object and begins to wait on the second in one step.
WaitOutcome SignalThenWait(WaitHandle* signal, WaitHandle* wait, bool alertable,
                           int64_t timeout = kInfinite);

WaitResult WaitForHandleSet(std::span<WaitHandle* const> objects, bool wait_all, bool alertable,
                            int64_t timeout = kInfinite);

uint32_t CurrentHostThreadId();
void NameHostThread(HANDLE thread, std::string_view name);
void NameCurrentHostThread(std::string_view name);

// The kernel's own number for the calling thread, the host's while it has none.
void SetCurrentGuestThreadId(uint32_t id);
uint32_t GetCurrentGuestThreadId();

class HostFiber {
 public:
  static HostFiber* ConvertCurrentThread();
  static HostFiber* Create(size_t stack_size, void (*start)(void*), void* parameter);
  void SwitchTo();
  void Destroy();

 private:
  HostFiber(void* fiber, bool converted) : fiber_(fiber), converted_from_thread_(converted) {}

  void* fiber_;
  bool converted_from_thread_;
};

uint32_t AllocateTlsIndex();
bool FreeTlsIndex(uint32_t index);
void* GetTlsValue(uint32_t index);
bool SetTlsValue(uint32_t index, void* value);

void SleepMicros(int64_t microseconds);
bool AlertableSleepMicros(int64_t microseconds);
void YieldThread();
void MemoryFence();

uint32_t HostProcessorCount();
void EnableAllProcessorAffinity();

// Records of hardware faults in guest code, one for each thread.
struct GuestException {
  uint32_t code;
  uint64_t parameters[2];
};

void SetGuestExceptionCaptureEnabled(bool enabled);
uint8_t* GuestThreadExceptionFlag();
GuestException* CapturedGuestException();

// Answers 1 when it has put the exception into the calling thread's record, 0 when it is none of
// those that guest code can raise.
int32_t CaptureGuestException(uint32_t code, const EXCEPTION_POINTERS* exception);
// Ends the process as the captured exception would have.
[[noreturn]] void RethrowCapturedGuestException();

}  // namespace zub::thread
