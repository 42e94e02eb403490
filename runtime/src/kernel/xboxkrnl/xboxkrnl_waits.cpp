// Events, semaphores, mutants and timers, and waiting on them.
//
// The Ke exports work on records in the guest's own memory, whose headers lead to the objects; the
// Nt exports take handles.

#include <array>
#include <optional>
#include <span>

#include "guest_memory.h"
#include "guest_objects.h"
#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::object_ref;
using system::XEvent;
using system::XMutant;
using system::XObject;
using system::XSemaphore;
using system::XThread;
using system::XTimer;

// Reasons that waits record, by the export that waits.
constexpr uint32_t kWaitReasonSingle = 3;
// Used by the Nt waits alone; the Ke waits pass on the reason that the guest gives.
constexpr uint32_t kWaitReasonMultiple = 6;

// The result holds a reference, so the object stays alive while the caller's local does. It can be
// empty, and each caller has to check that before using it.
template <class T>
object_ref<T> ObjectOfHeader(DISPATCHER_HEADER* header) {
  return XObject::FromGuestObject<T>(KernelState::Shared(), header);
}

// Takes the guest's big-endian timeout into host order, once, before the wait begins. What the
// guest writes to its own copy later has no effect on the wait.
class Timeout {
 public:
  // A value of -10000 is a wait of 1 ms from now, 10000 times 100 ns.
  explicit Timeout(MappedPtr<be_s64> guest) {
    if (guest) value_ = *guest;
  }
  // Points into this object, so it must not be used after the Timeout is gone. A guest value of 0
  // still gives a pointer, to a 0; only a null guest pointer gives null, which is a wait without
  // end.
  const int64_t* get() const { return value_ ? &*value_ : nullptr; }

 private:
  std::optional<int64_t> value_;
};

// An alertable wait that a call has ended runs the calls before the guest goes on.
X_STATUS DeliverAfterWait(X_STATUS status, uint32_t alertable) {
  // The status goes back unchanged, so the guest still learns that a call ended its wait.
  if (status == X_STATUS_USER_APC && alertable) {
    if (XThread* thread = XThread::Current()) thread->DeliverAPCs();
  }
  return status;
}

// The objects of one wait, each held by a reference.
class WaitSet {
 public:
  // Add does not compare the count with this, so whoever fills a set must do so first.
  static constexpr size_t kCapacity = 64;

  WaitSet() = default;
  // A copy would drop the same references a second time.
  WaitSet(const WaitSet&) = delete;
  // Goes over the first count_ entries only, so a set that was abandoned half filled gives back
  // just what it took.
  ~WaitSet() {
    for (XObject* object : objects()) object->DropReference();
  }

  // Takes over the reference that the argument holds. An empty one is refused and leaves the set
  // as it was. An object added twice is held by two references, and both are dropped.
  bool Add(object_ref<XObject> object) {
    if (!object) return false;
    objects_[count_++] = object.release();
    return true;
  }
  // A view into the set, valid only while the set lives.
  std::span<XObject* const> objects() const { return std::span(objects_).first(count_); }

 private:
  size_t count_ = 0;
  // Not initialised; entries from count_ onwards must not be read.
  std::array<XObject*, kCapacity> objects_;
};

// Serves both families of exports: find_object turns an item into an object, from a guest address
// for Ke and from a handle for Nt. All objects are found before the wait starts, so one bad item
// fails the call without any waiting.
template <class FindObject>
X_STATUS WaitForMultiple(uint32_t count, const be_u32* items, FindObject find_object,
                         uint32_t wait_type, uint32_t wait_reason, uint32_t alertable,
                         const int64_t* timeout) {
  if (!items) return X_STATUS_INVALID_PARAMETER;
  // Has to come before the loop, which would otherwise write past the end of the set. 64 items
  // pass and 65 do not.
  if (count > WaitSet::kCapacity) return X_STATUS_UNSUCCESSFUL;
  WaitSet set;
  for (const be_u32& item : std::span(items, count)) {
    // Returning here destroys the set, which drops the references taken for the earlier items.
    if (!set.Add(find_object(item))) return X_STATUS_INVALID_PARAMETER;
  }
  // The mode is kKernelMode for every caller; neither export passes on the one it was given. The
  // set lives until the function returns, so the objects are still held while DeliverAfterWait
  // runs the calls.
  const X_STATUS status =
      XObject::WaitForMany(set.objects(), wait_type, wait_reason, kKernelMode, alertable, timeout);
  return DeliverAfterWait(status, alertable);
}

}  // namespace

// Events. What they answer as the state before is always 1.

void KeInitializeEvent_entry(MappedPtr<KEVENT> event, uint8_t type, uint32_t initial_state) {
  // Writes the guest's record and nothing else; no object is looked up here.
  if (event) *event = NewHeader(type, initial_state);
}
ZUB_EXPORT(KeInitializeEvent);

uint32_t KeSetEventImpl(DISPATCHER_HEADER* event, uint32_t priority_increment, uint32_t wait) {
  // The object is found anew from the header on each call, and no pointer to it is kept in
  // between.
  const auto object = ObjectOfHeader<XEvent>(event);
  return object ? object->Set(priority_increment, wait) : 0;
}

uint32_t KeSetEvent_entry(MappedPtr<KEVENT> event, uint32_t priority_increment, uint32_t wait) {
  return KeSetEventImpl(event.get(), priority_increment, wait);
}
ZUB_EXPORT(KeSetEvent);

uint32_t KePulseEvent_entry(MappedPtr<KEVENT> event, uint32_t priority_increment, uint32_t wait) {
  const auto object = ObjectOfHeader<XEvent>(event.get());
  return object ? object->Pulse(priority_increment, wait) : 0;
}
ZUB_EXPORT(KePulseEvent);

uint32_t KeResetEvent_entry(MappedPtr<KEVENT> event) {
  const auto object = ObjectOfHeader<XEvent>(event.get());
  return object ? object->Reset() : 0;
}
ZUB_EXPORT(KeResetEvent);

X_STATUS NtCreateEvent_entry(MappedPtr<be_u32> out_handle, MappedPtr<OBJECT_ATTRIBUTES> attributes,
                             uint32_t type, uint32_t initial_state) {
  return CreateObject<XEvent>(out_handle, attributes, [=](XEvent& event) {
    // Any type other than kNotificationEvent, even an unknown one, gives false here and is not
    // refused.
    event.SetupNew(type == kNotificationEvent, initial_state != 0);
    return X_STATUS_SUCCESS;
  });
}
ZUB_EXPORT(NtCreateEvent);

// Unlike the Ke call, this one tells a bad handle by its status. In that case the previous state
// is not written.
X_STATUS NtSetEventImpl(uint32_t handle, be_u32* out_previous_state) {
  const auto event = ObjectOfHandle<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  // The Nt call has no arguments for a priority increment or a following wait, so both are fixed.
  const int32_t previous_state = event->Set(0, false);
  if (out_previous_state) *out_previous_state = previous_state;
  return X_STATUS_SUCCESS;
}

X_STATUS NtSetEvent_entry(uint32_t handle, MappedPtr<be_u32> out_previous_state) {
  return NtSetEventImpl(handle, out_previous_state.get());
}
ZUB_EXPORT(NtSetEvent);

X_STATUS NtPulseEvent_entry(uint32_t handle, MappedPtr<be_u32> out_previous_state) {
  const auto event = ObjectOfHandle<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  const int32_t previous_state = event->Pulse(0, false);
  if (out_previous_state) *out_previous_state = previous_state;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtPulseEvent);

X_STATUS NtClearEventImpl(uint32_t handle) {
  const auto event = ObjectOfHandle<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  // The state before is dropped, as this call has nowhere to put it.
  event->Reset();
  return X_STATUS_SUCCESS;
}

X_STATUS NtClearEvent_entry(uint32_t handle) { return NtClearEventImpl(handle); }
ZUB_EXPORT(NtClearEvent);

// Semaphores.

void KeInitializeSemaphore_entry(MappedPtr<KSEMAPHORE> semaphore, int32_t count, int32_t limit) {
  if (!semaphore) return;
  // The count goes where an event has its initial state. Neither it nor the limit is checked here.
  semaphore->header = NewHeader(kSemaphoreObject, count);
  semaphore->limit = limit;
}
ZUB_EXPORT(KeInitializeSemaphore);

// Answers the count before.
uint32_t KeReleaseSemaphore_entry(MappedPtr<KSEMAPHORE> semaphore, uint32_t, int32_t adjustment,
                                  uint32_t) {
  // A null record is passed on as null, instead of taking the address of a member through it.
  const auto object = ObjectOfHeader<XSemaphore>(semaphore ? &semaphore->header : nullptr);
  // Stays 0 and is the answer when there is no object.
  int32_t previous_count = 0;
  if (object) object->Release(adjustment, &previous_count);
  return previous_count;
}
ZUB_EXPORT(KeReleaseSemaphore);

X_STATUS NtCreateSemaphore_entry(MappedPtr<be_u32> out_handle,
                                 MappedPtr<OBJECT_ATTRIBUTES> attributes, int32_t initial_count,
                                 int32_t maximum_count) {
  return CreateObject<XSemaphore>(out_handle, attributes, [=](XSemaphore& semaphore) {
    // The one setup here that can refuse its arguments: false from SetupNew becomes
    // X_STATUS_INVALID_PARAMETER.
    return semaphore.SetupNew(initial_count, maximum_count) ? X_STATUS_SUCCESS
                                                            : X_STATUS_INVALID_PARAMETER;
  });
}
ZUB_EXPORT(NtCreateSemaphore);

X_STATUS NtReleaseSemaphore_entry(uint32_t handle, int32_t count,
                                  MappedPtr<be_u32> out_previous_count) {
  const auto semaphore = ObjectOfHandle<XSemaphore>(handle);
  int32_t previous_count = 0;
  // Without a semaphore, Release is not called and released is false as well. The handle must
  // therefore be tested first below, or a bad one would be reported as a limit exceeded.
  const bool released = semaphore && semaphore->Release(count, &previous_count);
  // Written before the handle is judged, so a bad handle leaves 0 here, whereas NtSetEventImpl
  // leaves its output alone.
  if (out_previous_count) *out_previous_count = previous_count;
  if (!semaphore) return X_STATUS_INVALID_HANDLE;
  return released ? X_STATUS_SUCCESS : X_STATUS_SEMAPHORE_LIMIT_EXCEEDED;
}
ZUB_EXPORT(NtReleaseSemaphore);

// Mutants.

X_STATUS NtCreateMutant_entry(MappedPtr<be_u32> out_handle, MappedPtr<OBJECT_ATTRIBUTES> attributes,
                              uint32_t initial_owner) {
  return CreateObject<XMutant>(out_handle, attributes, [=](XMutant& mutant) {
    mutant.SetupNew(initial_owner != 0);
    return X_STATUS_SUCCESS;
  });
}
ZUB_EXPORT(NtCreateMutant);

X_STATUS NtReleaseMutant_entry(uint32_t handle) {
  const auto mutant = ObjectOfHandle<XMutant>(handle);
  // Release answers with a status of its own, which goes to the guest as it is.
  return mutant ? mutant->Release(0, false, false) : X_STATUS_INVALID_HANDLE;
}
ZUB_EXPORT(NtReleaseMutant);

// Timers.

X_STATUS NtCreateTimer_entry(MappedPtr<be_u32> out_handle, MappedPtr<OBJECT_ATTRIBUTES> attributes,
                             uint32_t type) {
  return CreateObject<XTimer>(out_handle, attributes, [=](XTimer& timer) {
    // The type is handed on as the guest gave it, without a check here.
    timer.SetupNew(type);
    return X_STATUS_SUCCESS;
  });
}
ZUB_EXPORT(NtCreateTimer);

X_STATUS NtSetTimerEx_entry(uint32_t handle, MappedPtr<be_s64> due_time, uint32_t routine, uint32_t,
                            uint32_t routine_argument, uint32_t resume, uint32_t period) {
  // Tested before the handle, so a call with both wrong answers X_STATUS_INVALID_PARAMETER.
  if (!due_time) return X_STATUS_INVALID_PARAMETER;
  const auto timer = ObjectOfHandle<XTimer>(handle);
  if (!timer) return X_STATUS_INVALID_HANDLE;
  // SetTimer takes the period second, while the export has it last. Both are plain integers, so
  // the compiler would not notice a swap.
  return timer->SetTimer(*due_time, period, routine, routine_argument, resume != 0);
}
ZUB_EXPORT(NtSetTimerEx);

X_STATUS NtCancelTimer_entry(uint32_t handle, MappedPtr<be_u32> out_state) {
  // The state is reported as 0 in every case, even for a bad handle.
  if (out_state) *out_state = 0;
  const auto timer = ObjectOfHandle<XTimer>(handle);
  return timer ? timer->Cancel() : X_STATUS_INVALID_HANDLE;
}
ZUB_EXPORT(NtCancelTimer);

// Only the record: the exports that would arm such a timer are stubs, so no object is made for it.
void KeInitializeTimerEx_entry(MappedPtr<KTIMER> timer, uint8_t type, uint8_t third) {
  if (!timer) return;
  // A guest address, because the guest follows these links itself. The sum is right only while the
  // header is the first member of KTIMER.
  const uint32_t wait_list = timer.guest_address() + offsetof(DISPATCHER_HEADER, wait_list);
  // A type of 0 gives kNotificationTimer and 1 the value after it. This replaces the whole header,
  // so the size and the links must be set afterwards.
  timer->header = NewHeader(kNotificationTimer + type, 0);
  timer->header.size = third;
  // A list whose head points to itself both ways is empty. Zeros would send the guest to address 0
  // when it walks the list.
  timer->header.wait_list.next = wait_list;
  timer->header.wait_list.previous = wait_list;
  timer->due_time = 0;
  timer->period = 0;
}
ZUB_EXPORT(KeInitializeTimerEx);

// Waits.

X_STATUS KeWaitForSingleObjectImpl(DISPATCHER_HEADER* object, uint32_t wait_reason,
                                   uint32_t processor_mode, uint32_t alertable,
                                   const int64_t* timeout) {
  const auto waited = XObject::FromGuestObject(KernelState::Shared(), object);
  // An object that cannot be found answers like an abandoned wait, at once and without waiting.
  if (!waited) return X_STATUS_ABANDONED_WAIT_0;
  return DeliverAfterWait(
      waited->WaitForSignal(wait_reason, processor_mode, alertable != 0, timeout), alertable);
}

X_STATUS KeWaitForSingleObject_entry(MappedPtr<DISPATCHER_HEADER> object, uint32_t wait_reason,
                                     uint32_t processor_mode, uint32_t alertable,
                                     MappedPtr<be_s64> timeout) {
  // The Timeout is a temporary that lives until the end of this return expression, so its pointer
  // holds for the whole wait.
  return KeWaitForSingleObjectImpl(object.get(), wait_reason, processor_mode, alertable,
                                   Timeout(timeout).get());
}
ZUB_EXPORT(KeWaitForSingleObject);

X_STATUS NtWaitForSingleObjectEx_entry(uint32_t handle, uint32_t wait_mode, uint32_t alertable,
                                       MappedPtr<be_s64> timeout) {
  const auto object = ObjectOfHandle(handle);
  if (!object) return X_STATUS_INVALID_HANDLE;
  return DeliverAfterWait(
      object->WaitForSignal(kWaitReasonSingle, wait_mode, alertable != 0, Timeout(timeout).get()),
      alertable);
}
ZUB_EXPORT(NtWaitForSingleObjectEx);

X_STATUS KeWaitForMultipleObjects_entry(uint32_t count, MappedPtr<be_u32> objects,
                                        uint32_t wait_type, uint32_t wait_reason, uint32_t,
                                        uint32_t alertable, MappedPtr<be_s64> timeout) {
  const auto find_object = [](uint32_t address) -> object_ref<XObject> {
    // Tested before the translation, since address 0 need not become a null host pointer. The
    // empty result makes WaitForMultiple refuse the whole call.
    if (!address) return nullptr;
    return XObject::FromGuestObject(KernelState::Shared(),
                                    GuestMemory().TranslateVirtual<DISPATCHER_HEADER>(address));
  };
  return WaitForMultiple(count, objects.get(), find_object, wait_type, wait_reason, alertable,
                         Timeout(timeout).get());
}
ZUB_EXPORT(KeWaitForMultipleObjects);

X_STATUS NtWaitForMultipleObjectsExImpl(uint32_t count, const be_u32* handles, uint32_t wait_type,
                                        uint32_t, uint32_t alertable, const int64_t* timeout) {
  // Handles to any kind of object are looked up here. The wait mode is accepted and not used.
  return WaitForMultiple(count, handles, ObjectOfHandle<XObject>, wait_type, kWaitReasonMultiple,
                         alertable, timeout);
}

X_STATUS NtWaitForMultipleObjectsEx_entry(uint32_t count, MappedPtr<be_u32> handles,
                                          uint32_t wait_type, uint32_t wait_mode,
                                          uint32_t alertable, MappedPtr<be_s64> timeout) {
  return NtWaitForMultipleObjectsExImpl(count, handles.get(), wait_type, wait_mode, alertable,
                                        Timeout(timeout).get());
}
ZUB_EXPORT(NtWaitForMultipleObjectsEx);

X_STATUS NtSignalAndWaitForSingleObjectEx_entry(uint32_t signal_handle, uint32_t wait_handle,
                                                uint32_t alertable, uint32_t,
                                                MappedPtr<be_s64> timeout) {
  const auto signal = ObjectOfHandle(signal_handle);
  const auto wait = ObjectOfHandle(wait_handle);
  // Both handles are resolved before anything is signalled, so a bad wait handle leaves the first
  // object untouched.
  if (!signal || !wait) return X_STATUS_INVALID_HANDLE;
  return DeliverAfterWait(
      XObject::SignalThenWait(signal.get(), wait.get(), kWaitReasonSingle, kUserMode,
                              alertable != 0, Timeout(timeout).get()),
      alertable);
}
ZUB_EXPORT(NtSignalAndWaitForSingleObjectEx);

}  // namespace zub::kernel::xboxkrnl
