#include "zub/core/threading.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>

#include "platform/error.h"
#include "platform/exceptions.h"
#include "platform/guest_code.h"
#include "platform/names.h"
#include "platform/synchronization.h"
#include "platform/threads.h"
#include "zub/core/log.h"
#include "zub/core/timer_queue.h"

namespace zub::thread {
namespace {

constexpr uint32_t kNoGuestThreadId = 0xFFFFFFFF;

thread_local uint32_t guest_thread_id = kNoGuestThreadId;
thread_local uint8_t guest_exception_flag = 0;
thread_local GuestException guest_exception = {};
thread_local HostFiber* current_fiber = nullptr;
std::atomic<bool> captures_guest_exceptions{false};

struct ExceptionKind {
  uint32_t code;
  int signal;
};

// What guest code can raise.
constexpr ExceptionKind kExceptionKinds[] = {
    {EXCEPTION_ACCESS_VIOLATION, SIGSEGV},
    {EXCEPTION_IN_PAGE_ERROR, SIGSEGV},
    {EXCEPTION_ILLEGAL_INSTRUCTION, SIGILL},
    {0xC000008E, SIGFPE},   // floating-point division by zero
    {0xC0000094, SIGFPE},   // integer division by zero
    {0xC00000FD, SIGSEGV},  // stack overflow
};

const ExceptionKind* FindExceptionKind(uint32_t code) {
  const auto* const kind =
      std::find_if(std::begin(kExceptionKinds), std::end(kExceptionKinds),
                   [&](const ExceptionKind& candidate) { return candidate.code == code; });
  return kind == std::end(kExceptionKinds) ? nullptr : kind;
}

// A Thread, Event, Semaphore, Mutant or Timer around the host's object of that kind.
template <class Base>
class HostObject : public Base {
 public:
  explicit HostObject(HANDLE handle) : handle_(handle) {}
  ~HostObject() override { CloseHandle(handle_); }
  HostObject(const HostObject&) = delete;
  HostObject& operator=(const HostObject&) = delete;

  HANDLE NativeHandle() const final { return handle_; }

 protected:
  const HANDLE handle_;
};

template <class Object>
std::unique_ptr<Object> Own(HANDLE handle, const char* factory) {
  if (handle) return std::make_unique<Object>(handle);
  ZUB_ERROR(Core, "Win32 Error 0x{:08X} in {}(...)", GetLastError(), factory);
  return nullptr;
}

class HostEvent final : public HostObject<Event> {
 public:
  using HostObject::HostObject;
  bool Set() override { return SetEvent(handle_); }
  bool Reset() override { return ResetEvent(handle_); }
  bool Pulse() override { return PulseEvent(handle_); }
  bool IsSet() const override { return platform::IsSignaled(handle_); }
};

class HostSemaphore final : public HostObject<Semaphore> {
 public:
  using HostObject::HostObject;
  bool Release(int32_t count, int32_t* previous_count) override {
    return ReleaseSemaphore(handle_, count, previous_count);
  }
};

class HostMutant final : public HostObject<Mutant> {
 public:
  using HostObject::HostObject;
  bool Release() override { return ReleaseMutex(handle_); }
};

// The callbacks of armed timers. A call may already be on its way to its thread when another one
// cancels or destroys the timer: it then finds nothing here.
class TimerCallbacks {
 public:
  static TimerCallbacks& Get() {
    static TimerCallbacks& callbacks = *new TimerCallbacks;
    return callbacks;
  }

  uintptr_t NewKey() { return ++last_key_; }

  template <class Action>
  bool Change(uintptr_t key, std::function<void()> callback, Action&& action) {
    std::lock_guard lock(mutex_);
    if (callback) {
      callbacks_[key] = std::move(callback);
    } else {
      callbacks_.erase(key);
    }
    return action();
  }

  void Call(uintptr_t key) {
    std::function<void()> callback;
    {
      std::lock_guard lock(mutex_);
      const auto found = callbacks_.find(key);
      if (found == callbacks_.end()) return;
      callback = found->second;
    }
    callback();
  }

 private:
  std::atomic<uintptr_t> last_key_{0};
  std::mutex mutex_;
  std::unordered_map<uintptr_t, std::function<void()>> callbacks_;
};

class HostTimer final : public HostObject<Timer> {
 public:
  using HostObject::HostObject;
  ~HostTimer() override { Cancel(); }

  bool ArmOnceIn(int64_t duration, std::function<void()> callback) override {
    return ArmPeriodicIn(duration, 0, std::move(callback));
  }
  bool ArmOnceAt(int64_t steady_time, std::function<void()> callback) override {
    return ArmPeriodicAt(steady_time, 0, std::move(callback));
  }
  bool ArmOnceAtFileTime(int64_t file_time, std::function<void()> callback) override {
    return ArmPeriodicAtFileTime(file_time, 0, std::move(callback));
  }

  // Both stay with the steady clock: setting the system's time must not move them.
  bool ArmPeriodicIn(int64_t duration, int32_t period, std::function<void()> callback) override {
    return Arm(-std::max(duration, int64_t{0}), period, std::move(callback));
  }
  bool ArmPeriodicAt(int64_t steady_time, int32_t period, std::function<void()> callback) override {
    return ArmPeriodicIn((steady_time - SteadyNanoseconds()) / 100, period, std::move(callback));
  }
  bool ArmPeriodicAtFileTime(int64_t file_time, int32_t period,
                             std::function<void()> callback) override {
    return Arm(std::max(file_time, int64_t{0}), period, std::move(callback));
  }

  bool Cancel() override {
    return TimerCallbacks::Get().Change(key_, nullptr,
                                        [&] { return CancelWaitableTimer(handle_); });
  }

 private:
  bool Arm(int64_t due_time, int32_t period, std::function<void()> callback) {
    constexpr PTIMERAPCROUTINE kRoutine = [](LPVOID key, DWORD, DWORD) {
      TimerCallbacks::Get().Call(reinterpret_cast<uintptr_t>(key));
    };
    const PTIMERAPCROUTINE routine = callback ? kRoutine : nullptr;
    const LARGE_INTEGER due{.QuadPart = due_time};
    return TimerCallbacks::Get().Change(key_, std::move(callback), [&] {
      return SetWaitableTimer(handle_, &due, period, routine, reinterpret_cast<LPVOID>(key_),
                              FALSE);
    });
  }

  const uintptr_t key_ = TimerCallbacks::Get().NewKey();
};

// A function on its way to a thread.
using Function = std::function<void()>;
std::unique_ptr<Function> TakeFunction(void* function) {
  return std::unique_ptr<Function>(static_cast<Function*>(function));
}

class HostThread final : public HostObject<Thread> {
 public:
  using HostObject::HostObject;

  uint32_t SystemId() const override { return GetThreadId(handle_); }

  void SetName(std::string name) override {
    NameHostThread(handle_, name);
    Thread::SetName(std::move(name));
  }

  int32_t Priority() const override { return GetThreadPriority(handle_); }
  bool SetPriority(int32_t priority) override { return SetThreadPriority(handle_, priority); }

  uint64_t AffinityMask() const override {
    GROUP_AFFINITY affinity;
    return GetThreadGroupAffinity(handle_, &affinity) ? affinity.Mask : 0;
  }
  uint64_t SetAffinityMask(uint64_t mask) override { return SetThreadAffinityMask(handle_, mask); }

  bool QueueCallback(std::function<void()> callback) override {
    // A thread that ends takes the functions that are left, to destroy them, and calls none.
    const auto run = [](ULONG_PTR data) {
      const auto function = TakeFunction(reinterpret_cast<void*>(data));
      if (!platform::IsEnding()) (*function)();
    };
    auto function = std::make_unique<Function>(std::move(callback));
    if (!QueueUserAPC(run, handle_, reinterpret_cast<ULONG_PTR>(function.get()))) return false;
    static_cast<void>(function.release());
    return true;
  }

  bool Resume(uint32_t* previous_suspend_count) override {
    return Store(ResumeThread(handle_), previous_suspend_count);
  }
  bool Suspend(uint32_t* previous_suspend_count) override {
    return Store(SuspendThread(handle_), previous_suspend_count);
  }
  bool Terminate(int32_t exit_code) override { return TerminateThread(handle_, exit_code); }

 private:
  static bool Store(DWORD result, uint32_t* previous_suspend_count) {
    const bool done = result != MAXDWORD;
    if (previous_suspend_count) *previous_suspend_count = done ? result : 0;
    return done;
  }
};

WaitOutcome OutcomeOf(DWORD result) {
  switch (result) {
    case WAIT_OBJECT_0:
      return WaitOutcome::kSignaled;
    case WAIT_ABANDONED:
      return WaitOutcome::kAbandoned;
    case WAIT_IO_COMPLETION:
      return WaitOutcome::kAlerted;
    case WAIT_TIMEOUT:
      return WaitOutcome::kTimedOut;
    default:
      return WaitOutcome::kFailed;
  }
}

}  // namespace

std::unique_ptr<Event> Event::CreateManualResetEvent(bool initially_set) {
  return Own<HostEvent>(CreateEventW(nullptr, TRUE, initially_set, nullptr),
                        "static zub::thread::Event::CreateManualResetEvent");
}

std::unique_ptr<Event> Event::CreateAutoResetEvent(bool initially_set) {
  return Own<HostEvent>(CreateEventW(nullptr, FALSE, initially_set, nullptr),
                        "static zub::thread::Event::CreateAutoResetEvent");
}

std::unique_ptr<Semaphore> Semaphore::Create(int32_t initial_count, int32_t maximum_count) {
  return Own<HostSemaphore>(CreateSemaphoreW(nullptr, initial_count, maximum_count, nullptr),
                            "static zub::thread::Semaphore::Create");
}

std::unique_ptr<Mutant> Mutant::Create(bool initially_owned) {
  return Own<HostMutant>(CreateMutexW(nullptr, initially_owned, nullptr),
                         "static zub::thread::Mutant::Create");
}

std::unique_ptr<Timer> Timer::CreateManualResetTimer() {
  return Own<HostTimer>(CreateWaitableTimerW(nullptr, TRUE, nullptr),
                        "static zub::thread::Timer::CreateManualResetTimer");
}

std::unique_ptr<Timer> Timer::CreateSynchronizationTimer() {
  return Own<HostTimer>(CreateWaitableTimerW(nullptr, FALSE, nullptr),
                        "static zub::thread::Timer::CreateSynchronizationTimer");
}

std::unique_ptr<Thread> Thread::Create(const StartOptions& options,
                                       std::function<void()> function) {
  const auto run = [](LPVOID parameter) -> DWORD {
    const auto function = TakeFunction(parameter);
    if (!platform::IsEnding()) (*function)();
    return 0;
  };
  auto parameter = std::make_unique<Function>(std::move(function));
  auto thread =
      Own<HostThread>(CreateThread(nullptr, options.stack_size, run, parameter.get(),
                                   options.create_suspended ? CREATE_SUSPENDED : 0, nullptr),
                      "static zub::thread::Thread::Create");
  if (thread) static_cast<void>(parameter.release());
  return thread;
}

Thread* Thread::Current() {
  static thread_local HostThread current(GetCurrentThread());
  return &current;
}

void Thread::ExitCurrent(int32_t exit_code) { TerminateThread(GetCurrentThread(), exit_code); }

WaitOutcome Wait(WaitHandle* object, bool alertable, int64_t timeout) {
  return OutcomeOf(WaitForSingleObjectEx(object->NativeHandle(), timeout, alertable));
}

WaitOutcome SignalThenWait(WaitHandle* signal, WaitHandle* wait, bool alertable, int64_t timeout) {
  return OutcomeOf(
      SignalObjectAndWait(signal->NativeHandle(), wait->NativeHandle(), timeout, alertable));
}

WaitResult WaitForHandleSet(std::span<WaitHandle* const> objects, bool wait_all, bool alertable,
                            int64_t timeout) {
  std::array<HANDLE, MAXIMUM_WAIT_OBJECTS> handles;
  if (objects.size() > handles.size()) return {WaitOutcome::kFailed, 0};
  std::transform(objects.begin(), objects.end(), handles.begin(),
                 [](const WaitHandle* object) { return object->NativeHandle(); });

  const DWORD count = objects.size();
  const DWORD result =
      WaitForMultipleObjectsEx(count, handles.data(), wait_all, timeout, alertable);
  if (result < count) return {WaitOutcome::kSignaled, result};
  if (result >= WAIT_ABANDONED_0 && result < WAIT_ABANDONED_0 + count) {
    return {WaitOutcome::kAbandoned, result - WAIT_ABANDONED_0};
  }
  return {OutcomeOf(result), 0};
}

uint32_t CurrentHostThreadId() { return GetCurrentThreadId(); }

void NameHostThread(HANDLE thread, std::string_view name) {
  SetThreadDescription(thread, platform::WideName(name).c_str());
}

void NameCurrentHostThread(std::string_view name) { NameHostThread(GetCurrentThread(), name); }

void SetCurrentGuestThreadId(uint32_t id) { guest_thread_id = id; }

uint32_t GetCurrentGuestThreadId() {
  return guest_thread_id == kNoGuestThreadId ? CurrentHostThreadId() : guest_thread_id;
}

HostFiber* HostFiber::ConvertCurrentThread() {
  void* const fiber = ConvertThreadToFiber(nullptr);
  if (!fiber) return nullptr;
  current_fiber = new HostFiber(fiber, true);
  return current_fiber;
}

HostFiber* HostFiber::Create(size_t stack_size, void (*start)(void*), void* parameter) {
  void* const fiber = CreateFiber(stack_size, start, parameter);
  return fiber ? new HostFiber(fiber, false) : nullptr;
}

void HostFiber::SwitchTo() {
  current_fiber = this;
  SwitchToFiber(fiber_);
}

void HostFiber::Destroy() {
  // The fiber that a thread was converted to may outlive the thread.
  if (converted_from_thread_ && current_fiber == this) {
    ConvertFiberToThread();
    current_fiber = nullptr;
  } else {
    DeleteFiber(fiber_);
  }
  delete this;
}

uint32_t AllocateTlsIndex() { return TlsAlloc(); }
bool FreeTlsIndex(uint32_t index) { return TlsFree(index); }
void* GetTlsValue(uint32_t index) { return TlsGetValue(index); }
bool SetTlsValue(uint32_t index, void* value) { return TlsSetValue(index, value); }

void SleepMicros(int64_t microseconds) {
  if (microseconds > 99) {
    Sleep(microseconds / 1000);
  } else {
    YieldThread();
  }
}

bool AlertableSleepMicros(int64_t microseconds) {
  return SleepEx(std::max(microseconds, int64_t{0}) / 1000, TRUE) == WAIT_IO_COMPLETION;
}

void YieldThread() {
  SwitchToThread();
  MemoryFence();
}

void MemoryFence() { _mm_mfence(); }

uint32_t HostProcessorCount() {
  static std::atomic<uint32_t> count{0};
  if (count == 0) count = std::thread::hardware_concurrency();
  return count;
}

void EnableAllProcessorAffinity() {
  DWORD_PTR process;
  DWORD_PTR system;
  if (GetProcessAffinityMask(GetCurrentProcess(), &process, &system)) {
    SetProcessAffinityMask(GetCurrentProcess(), system);
  }
}

void SetGuestExceptionCaptureEnabled(bool enabled) { captures_guest_exceptions = enabled; }
uint8_t* GuestThreadExceptionFlag() { return &guest_exception_flag; }
GuestException* CapturedGuestException() { return &guest_exception; }

int32_t CaptureGuestException(uint32_t code, const EXCEPTION_POINTERS* exception) {
  if (!FindExceptionKind(code)) return 0;
  guest_exception.code = code;
  if (exception && exception->ExceptionRecord) {
    std::copy_n(exception->ExceptionRecord->ExceptionInformation, 2, guest_exception.parameters);
  }
  return 1;
}

void RethrowCapturedGuestException() {
  if (const ExceptionKind* kind = FindExceptionKind(guest_exception.code)) {
    std::signal(kind->signal, SIG_DFL);
    std::raise(kind->signal);
  }
  std::abort();
}

}  // namespace zub::thread
