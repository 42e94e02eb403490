// The hub of the emulated kernel: one for the process.
//
// It owns the object table, the modules, the map of threads, the notification listeners, the queue
// of deferred completions and the block of guest memory that the guest's kernel variables point
// into. zub::GlobalMutex guards all of them but the threads and the table's names.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zub/core/byte_stream.h"
#include "zub/guest/guest_records.h"
#include "zub/guest/ppc_context.h"
#include "zub/image/guest_image.h"
#include "zub/system/guest_headers.h"
#include "zub/system/guest_list.h"
#include "zub/system/kernel_module.h"
#include "zub/system/notify_listener.h"
#include "zub/system/object.h"
#include "zub/system/object_table.h"
#include "zub/system/runtime_interface.h"
#include "zub/system/shared_library.h"
#include "zub/system/thread.h"
#include "zub/system/user_module.h"
#include "zub/system/xdbf_reader.h"

namespace zub {
namespace filesystem {
class VirtualFileSystem;
}
namespace runtime {
class ExportTableSet;
class FunctionDispatcher;
}  // namespace runtime
}  // namespace zub

namespace zub::system {

namespace xam {
class ContentPackageStore;
class MessageAppRegistry;
class UserProfile;
}  // namespace xam

// A guest library whose functions were recompiled into a host library.
struct RecompiledModuleRecord {
  std::string image_path;
  std::string guest_path;  // normalised
  std::string library_path;
};

struct FiberRecord {
  thread::HostFiber* host_fiber;
  uint32_t word_08;
  uint32_t kernel_allocation;
  uint32_t word_10;
  uint32_t stack_address;
  bool stack_is_borrowed;
};

// What the kernel stands on. It owns none of it; what is missing is simply not served.
struct KernelServices {
  IRuntime* runtime = nullptr;
  memory::Memory* memory = nullptr;
  runtime::FunctionDispatcher* function_dispatcher = nullptr;
  runtime::ExportTableSet* export_tables = nullptr;
  filesystem::VirtualFileSystem* file_system = nullptr;
  runtime::GuestImageLoader image_loader = nullptr;
};

class KernelState {
 public:
  explicit KernelState(const KernelServices& services);
  ~KernelState();
  KernelState(const KernelState&) = delete;
  KernelState& operator=(const KernelState&) = delete;

  // Null before construction and after destruction.
  static KernelState* Shared() { return shared_kernel_state_; }

  const KernelServices& services() const { return services_; }
  IRuntime* runtime() const { return services_.runtime; }
  memory::Memory* memory() const { return services_.memory; }
  runtime::FunctionDispatcher* function_dispatcher() const { return services_.function_dispatcher; }
  filesystem::VirtualFileSystem* file_system() const { return services_.file_system; }
  xam::MessageAppRegistry* message_apps() const { return message_apps_.get(); }
  xam::ContentPackageStore* content_packages() const { return content_packages_.get(); }
  xam::UserProfile* user_profile() const { return user_profile_.get(); }
  util::ObjectTable* object_table() { return &object_table_; }
  util::GuestHeaders* guest_headers() { return &guest_headers_; }
  GuestLinkedList* queued_dpcs() { return &queued_dpcs_; }

  uint32_t kernel_block_address() const { return kernel_block_address_; }
  GuestKernelBlock* kernel_block() const {
    return memory()->TranslateVirtual<GuestKernelBlock>(kernel_block_address_);
  }

  // Slots of thread-local storage. 0xFFFFFFFF when none is free.
  uint32_t AllocateTLS(PPCContext* context);
  void FreeTLS(PPCContext* context, uint32_t slot);
  void SetupProcessTlsSlots(uint32_t process_address, uint32_t slot_count,
                            uint32_t raw_data_address);
  void InitializeProcessRecord(KPROCESS* process, ProcessType type, const uint8_t (&bytes)[3]);
  uint8_t TitleProcessType() const;
  void SetTitleProcessType(uint8_t type);

  uint32_t GetTitleId();  // 0 without an executable module
  // The title data in a module, for as long as the module is loaded. Not valid when it has none.
  XdbfReader OpenTitleXdbf();
  XdbfReader OpenModuleXdbf(object_ref<UserModule> module);

  void AddThread(XThread* thread);
  void RemoveThread(XThread* thread);
  object_ref<XThread> FindThreadById(uint32_t thread_id);
  void NoteThreadExecute(XThread* thread);
  void NoteThreadExit(XThread* thread);

  void AddTitleTerminateNotification(uint32_t routine, uint32_t priority);
  void RemoveTitleTerminateNotification(uint32_t routine);

  FiberRecord* FindFiberRecord(uint32_t address);
  void StoreFiberRecord(uint32_t address, const FiberRecord& record);
  void RemoveFiberRecord(uint32_t address);
  const char* FiberDisplayName(uint32_t address, uint64_t value);

  void EnterGuestDispatchLevel(uint8_t& saved_irql);
  void LeaveGuestDispatchLevel(const uint8_t& saved_irql);

  // The object that an OBJECT_ATTRIBUTES names, when it is a T. Address 0 names none.
  template <class T>
  object_ref<T> LookupNamedObject(uint32_t attributes_address) {
    return ObjectCast<T>(LookupNamedObject(attributes_address, T::kKind));
  }

  // Modules.
  void SetExecutableModule(object_ref<UserModule> module);
  object_ref<UserModule> ExecutableModule();
  object_ref<XThread> PrepareModuleLaunch(object_ref<UserModule> module);  // suspended
  object_ref<XThread> StartModule(object_ref<UserModule> module);
  void AddKernelModule(object_ref<KernelModule> module);
  object_ref<KernelModule> FindKernelModule(std::string_view name);
  bool IsKernelModuleLoaded(std::string_view name);
  object_ref<XModule> FindModule(std::string_view name, bool user_only = false);
  object_ref<UserModule> LoadUserModule(std::string_view path, bool invoke_entry);
  void UnloadUserModule(object_ref<UserModule> module, bool invoke_entry);
  // False when a module with its path is there already, or none is.
  bool AddUserModule(object_ref<UserModule> module);
  bool RemoveUserModule(UserModule* module);
  void RegisterRecompiledModule(const char* image_path, const char* guest_path,
                                const char* library_path);
  std::optional<RecompiledModuleRecord> FindRecompiledModule(std::string_view path);
  void NoteModuleLoaded(XModule* module);
  void NoteModuleUnloaded(XModule* module);

  // Ends every guest thread, the caller last. A thread that does not end within a second would go
  // on with what is taken down next: the process is left then.
  void TerminateTitle();
  // Ends the process at once. What the title has saved and not closed is kept, unless it was in the
  // middle of that.
  [[noreturn]] void LeaveProcessFromTitle(int exit_code);

  void AddNotifyListener(XNotifyListener* listener);
  void RemoveNotifyListener(XNotifyListener* listener);
  void BroadcastNotification(uint32_t id, uint32_t data);

  // Completes an XOVERLAPPED: its result, its event and its completion routine. The forms with Now
  // make the calling thread the one that the routine runs on.
  void CompleteOverlapped(uint32_t overlapped, X_RESULT result);
  void CompleteOverlappedEx(uint32_t overlapped, X_RESULT result, uint32_t extended_error,
                            uint32_t length);
  void CompleteOverlappedNow(uint32_t overlapped, X_RESULT result);
  void CompleteOverlappedNowEx(uint32_t overlapped, X_RESULT result, uint32_t extended_error,
                               uint32_t length);

  // Mark it pending and complete it later, on "Kernel Dispatch"; the caller answers the guest
  // X_ERROR_IO_PENDING. A completion with parameters sets the extended error and the length.
  using Callback = std::function<void()>;
  void CompleteOverlappedDeferredEx(
      std::function<X_RESULT(uint32_t& extended_error, uint32_t& length)> completion,
      uint32_t overlapped, Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferredEx(Callback completion, uint32_t overlapped, X_RESULT result,
                                    uint32_t extended_error, uint32_t length,
                                    Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferred(std::function<X_RESULT()> completion, uint32_t overlapped,
                                  Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferred(Callback completion, uint32_t overlapped, X_RESULT result,
                                  Callback pre_callback = {}, Callback post_callback = {});

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 private:
  struct TitleTerminateNotification {
    uint32_t routine;
    uint32_t priority;
  };

  object_ref<XObject> LookupNamedObject(uint32_t attributes_address, XObjectKind kind);
  void InitializeKernelBlock();
  KPROCESS* CurrentProcess(const char* caller);
  void SetKernelVariables(UserModule& module);
  void StartDispatchThread();
  bool LoadRecompiledLibrary(UserModule& module, std::string_view path);
  std::vector<object_ref<XThread>> CollectGuestThreads();
  uint32_t DispatchThreadMain();
  bool RestoreObjects(stream::ByteStream* stream);

  static inline KernelState* shared_kernel_state_ = nullptr;

  const KernelServices services_;
  std::unique_ptr<xam::MessageAppRegistry> message_apps_;
  const std::unique_ptr<xam::ContentPackageStore> content_packages_;
  const std::unique_ptr<xam::UserProfile> user_profile_;
  util::GuestHeaders guest_headers_;  // outlives the objects in the table
  util::ObjectTable object_table_;
  // Not the global lock: who ends the title must reach a thread that holds that one.
  std::mutex threads_mutex_;
  std::unordered_map<uint32_t, XThread*> threads_by_id_;  // without references
  std::vector<object_ref<XNotifyListener>> notify_listeners_;
  bool startup_notifications_sent_ = false;
  std::unordered_map<uint32_t, FiberRecord> fiber_records_;
  std::mutex fiber_name_mutex_;
  std::unordered_map<uint32_t, std::string> fiber_names_;
  object_ref<UserModule> executable_module_;
  std::vector<object_ref<KernelModule>> kernel_modules_;
  std::vector<object_ref<UserModule>> user_modules_;
  std::unordered_set<std::string> loading_paths_;
  std::vector<TitleTerminateNotification> title_terminate_notifications_;
  std::vector<RecompiledModuleRecord> recompiled_modules_;
  std::unordered_map<std::string, SharedLibrary> loaded_libraries_;  // by guest path
  std::vector<SharedLibrary> retired_libraries_;  // of unloaded modules, closed last
  uint32_t kernel_block_address_ = 0;
  std::atomic<bool> dispatch_thread_running_{false};
  object_ref<XHostThread> dispatch_thread_;
  GuestLinkedList queued_dpcs_;
  std::condition_variable_any dispatch_condition_;
  std::list<std::function<void()>> dispatch_queue_;
};

}  // namespace zub::system
