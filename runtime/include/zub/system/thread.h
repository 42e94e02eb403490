// Guest threads.
//
// Each runs recompiled code on a host thread of its own. The object owns that host thread, the
// thread's records in guest memory (KTHREAD, which is its guest object, KPCR, TLS block, stack) and
// its GuestThreadState. A wait on the object ends when the host thread has ended.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zub/core/host_exceptions.h"
#include "zub/core/threading.h"
#include "zub/guest/guest_thread_state.h"
#include "zub/system/object.h"

namespace zub::system {

class XMutant;

enum ThreadCreationFlags : uint32_t {
  kCreateSuspended = 0x01,
  kCreateSystemThread = 0x02,
  kCreateNormalPriority = 0x40,
  kCreateAboveNormalPriority = 0x20,
  kCreateReturnsThreadAddress = 0x80,
  // The top byte is a processor mask; its highest bit counts.
};

class XThread : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kThread;
  static constexpr uint32_t kMinimumStackSize = 0x4000;

  struct StartOptions {
    uint32_t stack_size = kMinimumStackSize;
    uint32_t startup_routine = 0;  // calls the start address; 0: the thread does so itself
    uint32_t start_address = 0;
    uint32_t start_context = 0;
    uint32_t creation_flags = 0;
    uint32_t process = 0;  // the address of a KPROCESS; 0: the title's
    bool is_guest_thread = true;
    bool is_main_thread = false;
  };

  XThread(KernelState* kernel_state, const StartOptions& options);

  // Makes the guest's records and the host thread, and starts it unless it is created suspended.
  // The handle is published then; after a failure the thread has none.
  X_STATUS Create();

  // The calling thread's own object; null on threads that the kernel does not know.
  static XThread* Current();
  static bool OnGuestThread() { return Current() != nullptr; }
  static bool IsCurrent(const XThread* thread) { return Current() == thread; }
  static uint32_t CurrentHandle();
  static uint32_t CurrentThreadId();

  uint32_t thread_id() const { return thread_id_; }
  bool is_guest_thread() const { return start_.is_guest_thread; }  // false for XHostThread
  bool is_main_thread() const { return start_.is_main_thread; }
  // Whether there is a host thread to end and to wait for.
  bool has_host_thread() const { return has_host_thread_.load(std::memory_order_acquire); }
  GuestThreadState* thread_state() const { return thread_state_.get(); }
  uint32_t kpcr_address() const { return kpcr_address_; }
  uint32_t stack_base() const { return stack_base_; }
  uint32_t stack_limit() const { return stack_limit_; }
  int32_t priority() const { return priority_; }
  // Null before Create.
  KTHREAD* Record() const { return GuestRecord<KTHREAD>(); }

  // "name (handle)".
  std::string thread_name();
  void AssignName(std::string_view name);

  uint32_t GuestLastError() const;
  void SetGuestLastError(uint32_t error);
  static uint32_t CurrentLastError();
  static void SetCurrentLastError(uint32_t error);

  // False for a slot that the thread does not have.
  bool ReadTlsSlot(uint32_t slot, uint32_t* out_value) const;
  bool WriteTlsSlot(uint32_t slot, uint32_t value);

  uint8_t ActiveCpu() const;
  void SetActiveCpu(uint8_t cpu);
  void ApplyAffinity(uint8_t mask);
  void ApplyPriorityIncrement(int32_t increment);
  int32_t HostPriority() const;

  // Asks the calling thread to end. It runs no further guest code: the caller returns.
  void ExitWithCode(uint32_t exit_code);
  // Ends the thread from outside. Wait on it to know that it has.
  X_STATUS ForceTerminate(uint32_t exit_code);

  X_STATUS Suspend(uint32_t* out_previous_count = nullptr);
  X_STATUS Resume(uint32_t* out_previous_count = nullptr);
  uint8_t SuspendCount() const;

  // In 100 ns; negative when relative. USER_APC when an alertable delay was ended by a call.
  X_STATUS DelayExecution(uint32_t processor_mode, bool alertable, int64_t interval);

  // Queues a user-mode call of a guest routine and wakes the thread from an alertable wait.
  void EnqueueApc(uint32_t normal_routine, uint32_t normal_context, uint32_t argument1,
                  uint32_t argument2);
  // Ends the thread's alertable wait, or its next one.
  void WakeForApc();
  // On the thread itself, once an alertable wait has answered USER_APC.
  void DeliverAPCs();
  // They nest. While they are disabled no call is delivered.
  void DisableKernelApcs();
  void EnableKernelApcs();

  bool Save(stream::ByteStream* stream) override;
  // A restored thread takes these again when it runs.
  void AddRestoredMutant(object_ref<XMutant> mutant);
  thread::WaitHandle* HostWaitHandle() override { return host_thread_.get(); }

 protected:
  ~XThread() override;

  // The thread's work, on its host thread.
  virtual void Execute();

 private:
  class HostThreadHold;
  struct TakenApc {
    uint32_t address;
    KAPC record;
  };

  friend class XObject;  // restores it
  XThread();
  bool Restore(stream::ByteStream* stream);

  void KeepThreadId(uint32_t id);
  X_STATUS GiveUpCreation();
  bool AllocateGuestRecords();
  bool ReserveGuestStack(uint32_t size);
  void ReleaseGuestStack();
  void ReserveTlsBlock();
  void FillGuestThreadObject();
  void FillProcessorRecord();
  void LinkToProcess();
  void UnlinkFromProcess();
  bool StartHostThread(void (XThread::*entry)());
  void BindHostThread();
  void UnbindHostThread();
  void HostThreadEntry();
  void RestoredThreadEntry();
  std::optional<TakenApc> TakeApc(ProcessorMode mode);
  void FreeOwnApc(const TakenApc& apc);
  void RundownAPCs();
  void FreeQueuedApcs();
  std::atomic_ref<uint8_t> SuspendCountField() const;
  RecompiledFunction FindRoutine(uint32_t address) const;

  StartOptions start_;
  std::vector<object_ref<XMutant>> restored_mutants_;
  uint32_t thread_id_ = 0;
  uint32_t apc_scratch_address_ = 0;
  uint32_t tls_block_address_ = 0;
  uint32_t tls_slots_address_ = 0;
  uint32_t tls_block_size_ = 0;
  uint32_t kpcr_address_ = 0;
  uint32_t stack_range_start_ = 0;
  uint32_t stack_range_size_ = 0;
  uint32_t stack_base_ = 0;
  uint32_t stack_limit_ = 0;
  std::atomic<bool> running_{false};
  std::mutex name_mutex_;
  std::string thread_name_;
  std::unique_ptr<GuestThreadState> thread_state_;
  int32_t priority_ = 0;
  bool linked_to_process_ = false;  // guarded by the process's lock
  std::mutex suspend_mutex_;        // keeps the guest's suspend count and the host's together
  std::unique_ptr<thread::Thread> host_thread_;
  std::atomic<bool> has_host_thread_{false};
  thread::HostFiber* fiber_ = nullptr;
};

// A worker of the host that calls guest code: it has a guest thread's records and runs a host
// function, whose result is its exit status.
class XHostThread : public XThread {
 public:
  static constexpr uint32_t kStackSize = 0x20000;

  XHostThread(KernelState* kernel_state, uint32_t stack_size, uint32_t creation_flags,
              std::function<uint32_t()> host_function);

 protected:
  ~XHostThread() override;
  void Execute() override;

 private:
  std::function<uint32_t()> host_function_;
};

// Logs host faults with the guest thread's registers. Always false: others may handle the fault.
bool LogUnhandledGuestException(HostException* exception, void* user_data);

}  // namespace zub::system
