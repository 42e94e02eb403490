/*
 * Holds the state of the guest's kernel that is shared by the whole process. Construction fills a
 * block of guest memory with object types and process records, and makes this instance the shared
 * one. While it lives, it keeps the tables of fibers, named objects, notification listeners and
 * routines for the title's end. The global mutex guards the fiber records, listeners and routines,
 * while fiber names have a mutex of their own. Destruction takes it apart in a fixed order.
 */
#include "zub/system/kernel_state.h"

#include <algorithm>
#include <cstring>

#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/memory/stack_area.h"
#include "zub/system/content_packages.h"
#include "zub/system/guest_list.h"
#include "zub/system/guest_string.h"
#include "zub/system/message_apps.h"
#include "zub/system/user_profile.h"

namespace zub::system {
namespace {

constexpr uint16_t kDefaultTlsSlotBytes = 0x80;

// Ties each type record in the block to its tag. A literal is five bytes with its terminator, and
// the copy takes as many bytes as the record's tag field has, so that field must not be longer.
constexpr struct {
  ObjectTypeRecord GuestKernelBlock::*type;
  const char* tag;
} kObjectTypeTags[] = {
    {&GuestKernelBlock::thread_type, "Thrd"},    {&GuestKernelBlock::event_type, "Evnt"},
    {&GuestKernelBlock::mutant_type, "Muta"},    {&GuestKernelBlock::semaphore_type, "Sema"},
    {&GuestKernelBlock::timer_type, "Timr"},     {&GuestKernelBlock::io_completion_type, "IoCp"},
    {&GuestKernelBlock::io_device_type, "IoDv"}, {&GuestKernelBlock::io_file_type, "IoFl"},
    {&GuestKernelBlock::directory_type, "ObDr"}, {&GuestKernelBlock::symbolic_link_type, "ObSl"},
};

std::filesystem::path ContentRoot(const IRuntime* runtime) {
  // If the current folder cannot be found, the path is empty and the content root is used as it
  // stands. Without a runtime, the current folder itself is the root.
  std::error_code error;
  const std::filesystem::path current = std::filesystem::current_path(error);
  return runtime ? current / runtime->content_root() : current;
}

}  // namespace

// The members get this object before its body has run, so their constructors must not use the
// kernel block or the shared pointer. They also call runtime(), which needs services_ to be set
// first.
KernelState::KernelState(const KernelServices& services)
    : services_(services),
      message_apps_(std::make_unique<xam::MessageAppRegistry>()),
      content_packages_(std::make_unique<xam::ContentPackageStore>(this, ContentRoot(runtime()))),
      user_profile_(std::make_unique<xam::UserProfile>(this, ContentRoot(runtime()))),
      queued_dpcs_(services.memory) {
  if (shared_kernel_state_) {
    ZUB_ERROR(Sys, "KernelState constructed but shared_kernel_state_ already set");
    AbortWithFatalError("Double initialization of KernelState");
  }
  shared_kernel_state_ = this;
  InitializeKernelBlock();
}

// The order matters: workers stop before what they use goes, and objects go before the block that
// their guest records are linked to.
KernelState::~KernelState() {
  // The exchange both asks the dispatch thread to stop and tells whether it was running, so an
  // instance that never started one skips the wait.
  if (dispatch_thread_running_.exchange(false)) {
    {
      // Notifying under the lock keeps the wakeup from falling between a thread's test of the flag
      // under that lock and its wait.
      const GlobalLock lock = AcquireGlobalMutex();
      dispatch_condition_.notify_all();
    }
    dispatch_thread_->WaitForSignal(0, 0, false, nullptr);
    dispatch_queue_.clear();  // its items may hold objects
  }
  TerminateTitle();  // the dispatch thread runs guest code, which can start threads to the last
  message_apps_.reset();
  while (!user_modules_.empty()) UnloadUserModule(user_modules_.back(), false);
  executable_module_.reset();
  kernel_modules_.clear();
  // Libraries should have gone with their modules by now, so any left over are logged before they
  // are dropped.
  if (!loaded_libraries_.empty()) {
    ZUB_ERROR(Sys, "~KernelState: {} recompiled libraries still loaded after module sweep",
              loaded_libraries_.size());
    loaded_libraries_.clear();
  }
  notify_listeners_.clear();
  dispatch_thread_.reset();
  object_table_.DropAllEntries();

  for (auto& [address, record] : fiber_records_) {
    if (record.host_fiber) record.host_fiber->Destroy();
    // A borrowed stack has another owner and is left alone, while the record's kernel allocation
    // is freed in either case.
    if (!record.stack_is_borrowed && record.stack_address) {
      memory()->HeapForAddress(memory::kStackAreaBegin)->Release(record.stack_address);
    }
    memory()->FreeKernelMemory(record.kernel_allocation);
  }
  memory()->FreeKernelMemory(kernel_block_address_);

  // The shared pointer is cleared only if it is this instance, so another one's registration is
  // not wiped out.
  if (shared_kernel_state_ == this) {
    shared_kernel_state_ = nullptr;
  } else {
    ZUB_ERROR(Sys, "~KernelState: shared_kernel_state_ does not match this instance");
  }
}

void KernelState::InitializeKernelBlock() {
  kernel_block_address_ = memory()->AllocKernelMemory(sizeof(GuestKernelBlock));
  GuestKernelBlock& block = *kernel_block();
  for (const auto& [type, tag] : kObjectTypeTags) {
    std::memcpy((block.*type).tag, tag, sizeof(ObjectTypeRecord::tag));
  }

  block.event_118.type = kSynchronizationEvent;
  block.event_118.signal_state = 1;
  // A guest list head has to point to itself to be empty, and zeroed memory would not do.
  InitializeListHead(*memory(), memory()->GuestAddressOf(&block.event_118.wait_list));
  InitializeProcessRecord(&block.idle_process, kIdleProcess, {0, 0, 0});
  // InitializeProcessRecord clears the record and sets its defaults, so values that differ, like
  // this one and the free slots below, must come after it.
  block.idle_process.quantum = 127;
  InitializeProcessRecord(&block.title_process, kTitleProcess, {0, 0, 0});
  InitializeProcessRecord(&block.system_process, kSystemProcess, {2, 5, 9});
  block.system_process.tls_free_slots[0] = 0x7FFFFFFF;
  block.usb_enumeration_done.type = kSynchronizationEvent;
  block.usb_enumeration_done.signal_state = 1;
}

// The caller gives the first three of the four bytes and the last is always 6, so the system
// process gets 2, 5, 9, 6.
void KernelState::InitializeProcessRecord(KPROCESS* process, ProcessType type,
                                          const uint8_t (&bytes)[3]) {
  *process = {};
  // The list heads come after the record is cleared, which would otherwise wipe their links.
  InitializeListHead(*memory(), memory()->GuestAddressOf(&process->threads));
  process->quantum = 60;
  std::memcpy(process->bytes_18, bytes, sizeof(bytes));
  process->bytes_18[3] = 6;
  process->default_stack_size = XThread::kMinimumStackSize;
  process->tls_slot_bytes = kDefaultTlsSlotBytes;
  process->process_type = type;
  InitializeListHead(*memory(), memory()->GuestAddressOf(&process->list_54));
}

uint8_t KernelState::TitleProcessType() const { return kernel_block()->title_process.process_type; }

void KernelState::SetTitleProcessType(uint8_t type) {
  kernel_block()->title_process.process_type = type;
}

void KernelState::AddTitleTerminateNotification(uint32_t routine, uint32_t priority) {
  const GlobalLock lock = AcquireGlobalMutex();
  title_terminate_notifications_.push_back({routine, priority});
}

// Takes out the first entry with this routine. One that was added twice stays registered once, and
// an unknown one is ignored.
void KernelState::RemoveTitleTerminateNotification(uint32_t routine) {
  const GlobalLock lock = AcquireGlobalMutex();
  const auto entry = std::ranges::find(title_terminate_notifications_, routine,
                                       &TitleTerminateNotification::routine);
  if (entry != title_terminate_notifications_.end()) title_terminate_notifications_.erase(entry);
}

// The pointer leads into the table and is used after the lock is gone, so the caller must make
// sure that the record is not removed meanwhile.
FiberRecord* KernelState::FindFiberRecord(uint32_t address) {
  const GlobalLock lock = AcquireGlobalMutex();
  const auto entry = fiber_records_.find(address);
  return entry == fiber_records_.end() ? nullptr : &entry->second;
}

// Stores a copy and replaces any record already held for the address.
void KernelState::StoreFiberRecord(uint32_t address, const FiberRecord& record) {
  const GlobalLock lock = AcquireGlobalMutex();
  fiber_records_[address] = record;
}

void KernelState::RemoveFiberRecord(uint32_t address) {
  const GlobalLock lock = AcquireGlobalMutex();
  fiber_records_.erase(address);
}

// A name is made on the first call for an address and kept, so later calls return it whatever
// value they pass. Address 0x82001000 with value 5 gives "Fiber 82001000 (5)". Entries are not
// erased here, because callers hold the raw pointer.
const char* KernelState::FiberDisplayName(uint32_t address, uint64_t value) {
  const std::lock_guard lock(fiber_name_mutex_);
  std::string& name = fiber_names_[address];
  if (name.empty()) name = fmt::format("Fiber {:08X} ({})", address, value);
  return name.c_str();
}

// Raises the current thread's processor to dispatch level and hands back the old level.
// LeaveGuestDispatchLevel must follow on the same thread with that value, since both find the
// processor through the current thread.
void KernelState::EnterGuestDispatchLevel(uint8_t& saved_irql) {
  auto* processor = memory()->TranslateVirtual<KPCR>(XThread::Current()->kpcr_address());
  saved_irql = std::exchange(processor->irql, kDispatchLevel);
  processor->has_own_process_type = 1;
}

void KernelState::LeaveGuestDispatchLevel(const uint8_t& saved_irql) {
  auto* processor = memory()->TranslateVirtual<KPCR>(XThread::Current()->kpcr_address());
  // Undone in reverse order, so the level drops only after the process type mark is gone.
  processor->has_own_process_type = 0;
  processor->irql = saved_irql;
}

// Returns null for an empty or unknown name, and also for a name that belongs to an object of
// another kind.
object_ref<XObject> KernelState::LookupNamedObject(uint32_t attributes_address, XObjectKind kind) {
  const std::string name = ReadObjectName(*memory(), attributes_address);
  uint32_t handle;
  if (name.empty() || XFailed(object_table_.FindHandleByName(name, &handle))) return nullptr;
  // This reference is taken before the one from the search is dropped, so the object cannot go
  // away in between.
  object_ref<XObject> object = object_table_.ObjectRefForHandle(handle);
  if (object) object->DropHandleReference();  // the search for the name has added one
  return object && object->ObjectType() == kind ? object : nullptr;
}

void KernelState::AddNotifyListener(XNotifyListener* listener) {
  const GlobalLock lock = AcquireGlobalMutex();
  notify_listeners_.push_back(RetainObject(listener));
  const bool hears_system = listener->mask() & 1;
  // The test of the mask comes first, so a listener that does not hear system messages leaves the
  // startup set for a later one. The first that does gets it, and no other.
  if (!hears_system || std::exchange(startup_notifications_sent_, true)) return;

  struct StartupNotification {
    uint32_t id;
    uint32_t data;
  };
  constexpr StartupNotification kStartupNotifications[] = {{9, 1},  {9, 0},  {10, 1}, {10, 1},
                                                           {18, 0}, {18, 0}, {19, 0}, {19, 0}};
  // Posted with the global lock still held, so no broadcast can copy the list with this listener
  // in it before the startup set is in.
  for (const auto& [id, data] : kStartupNotifications) listener->PostNotification(id, data);
}

void KernelState::RemoveNotifyListener(XNotifyListener* listener) {
  // Must stand before the lock, since locals are destroyed in reverse order and the last reference
  // may destroy the listener.
  object_ref<XNotifyListener> removed;  // let go after the lock
  const GlobalLock lock = AcquireGlobalMutex();
  const auto entry =
      std::ranges::find(notify_listeners_, listener, &object_ref<XNotifyListener>::get);
  if (entry == notify_listeners_.end()) return;
  removed = std::move(*entry);
  notify_listeners_.erase(entry);
}

void KernelState::BroadcastNotification(uint32_t id, uint32_t data) {
  std::vector<object_ref<XNotifyListener>> listeners;
  {
    const GlobalLock lock = AcquireGlobalMutex();
    // The copied references keep the listeners alive while they are notified without the lock. One
    // that is removed in the meantime can still get this notification.
    listeners = notify_listeners_;
  }
  ZUB_DEBUG(Sys, "BroadcastNotification(id={:#x}, data={}) to {} listeners", id, data,
            listeners.size());
  for (const object_ref<XNotifyListener>& listener : listeners) {
    listener->PostNotification(id, data);
  }
}

}  // namespace zub::system
