// The object manager: handles and names, and the pointers that the guest holds to kernel objects.
//
// Such a pointer is the address of the object's record in guest memory. Holding one counts as a
// reference on the object's first handle, so none is given out for an object that has lost its last
// one and lives only as long as somebody waits on it.

#include <string>

#include "guest_memory.h"
#include "zub/core/log.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/guest_string.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::object_ref;
using system::XEvent;
using system::XObject;
using system::XObjectKind;

constexpr uint32_t kNoHandle = 0xFFFFFFFF;
constexpr uint32_t kDuplicateCloseSource = 1;
constexpr uint32_t kNoObject = 0xDEADF00D;  // a pointer that the guest may hand back

struct EVENT_INFORMATION {
  be_u32 type;
  be_u32 state;
};

system::util::ObjectTable* Table() { return KernelState::Shared()->object_table(); }

// The address of the kernel's type record for objects of that kind, 0 when none is checked.
uint32_t TypeRecordOf(XObjectKind kind) {
  const uint32_t block = KernelState::Shared()->kernel_block_address();
  switch (kind) {
    case XObjectKind::kThread:
      return block + offsetof(GuestKernelBlock, thread_type);
    case XObjectKind::kEvent:
      return block + offsetof(GuestKernelBlock, event_type);
    case XObjectKind::kMutant:
      return block + offsetof(GuestKernelBlock, mutant_type);
    case XObjectKind::kSemaphore:
      return block + offsetof(GuestKernelBlock, semaphore_type);
    case XObjectKind::kTimer:
      return block + offsetof(GuestKernelBlock, timer_type);
    default:
      return 0;
  }
}

}  // namespace

X_STATUS ObOpenObjectByName_entry(MappedPtr<OBJECT_ATTRIBUTES> attributes, uint32_t, uint32_t,
                                  MappedPtr<be_u32> out_handle) {
  if (!attributes || !out_handle) return X_STATUS_INVALID_PARAMETER;
  const std::string name = system::ReadObjectName(GuestMemory(), attributes.guest_address());
  uint32_t handle = 0;
  const X_STATUS status = Table()->FindHandleByName(name, &handle);
  if (XSucceeded(status)) *out_handle = handle;
  return status;
}
ZUB_EXPORT(ObOpenObjectByName);

X_STATUS ObOpenObjectByPointer_entry(MappedPtr<DISPATCHER_HEADER> header,
                                     MappedPtr<be_u32> out_handle) {
  if (!header || !out_handle) return X_STATUS_INVALID_PARAMETER;
  const auto object = XObject::FromGuestObject(KernelState::Shared(), header.get());
  if (!object || XFailed(object->AddHandleReference())) return X_STATUS_UNSUCCESSFUL;
  *out_handle = object->handle();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(ObOpenObjectByPointer);

X_STATUS ObLookupThreadByThreadId_entry(uint32_t thread_id, MappedPtr<be_u32> out_object) {
  if (!out_object) return X_STATUS_INVALID_PARAMETER;
  const auto thread = KernelState::Shared()->FindThreadById(thread_id);
  if (!thread || XFailed(thread->AddHandleReference())) return X_STATUS_NOT_FOUND;
  *out_object = thread->guest_object();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(ObLookupThreadByThreadId);

X_STATUS ObReferenceObjectByHandle_entry(uint32_t handle, uint32_t object_type,
                                         MappedPtr<be_u32> out_object) {
  ZUB_NOISY(Krnl, "[ObReferenceObjectByHandle] handle={:#x} type={:#x}", handle, object_type);
  const object_ref<XObject> object = Table()->ObjectRefForHandle(handle);
  if (!object) return X_STATUS_INVALID_HANDLE;
  const uint32_t own_type = TypeRecordOf(object->ObjectType());
  if (object_type && own_type && object_type != own_type) return X_STATUS_OBJECT_TYPE_MISMATCH;
  // The guest gives a reference back by its pointer, which is null for an object without a record.
  const uint32_t record = object->guest_object();
  if (record && XFailed(object->AddHandleReference())) return X_STATUS_INVALID_HANDLE;
  if (out_object) *out_object = record;
  ZUB_NOISY(Krnl, "[ObReferenceObjectByHandle] -> 0x0 obj={:#x}", record);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(ObReferenceObjectByHandle);

X_STATUS ObReferenceObjectByName_entry(MappedPtr<const char> name, uint32_t, uint32_t object_type,
                                       uint32_t, MappedPtr<be_u32> out_object) {
  uint32_t handle = 0;
  const X_STATUS found = Table()->FindHandleByName(name ? name.get() : "", &handle);
  if (XFailed(found)) return found;
  const X_STATUS status = ObReferenceObjectByHandle_entry(handle, object_type, out_object);
  // The look-up's own reference goes: one dereference by the guest has to free the object.
  Table()->DropHandleReference(handle);
  return status;
}
ZUB_EXPORT(ObReferenceObjectByName);

X_STATUS ObDereferenceObject_entry(MappedPtr<DISPATCHER_HEADER> header) {
  ZUB_NOISY(Krnl, "[ObDereferenceObject] ptr={:#x}", header.guest_address());
  if (!header || header.guest_address() == kNoObject) return X_STATUS_SUCCESS;
  if (const auto object = XObject::FromGuestObject(KernelState::Shared(), header.get())) {
    object->DropHandleReference();
  }
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(ObDereferenceObject);

X_STATUS NtDuplicateObject_entry(uint32_t source_handle, MappedPtr<be_u32> out_handle,
                                 uint32_t options) {
  uint32_t new_handle = kNoHandle;
  const X_STATUS status = Table()->CloneHandle(source_handle, &new_handle);
  if (out_handle) *out_handle = new_handle;
  // Once, as the caller opened it: others may hold the same handle, and so does a running thread.
  if (options == kDuplicateCloseSource) Table()->DropHandleReference(source_handle);
  return status;
}
ZUB_EXPORT(NtDuplicateObject);

X_STATUS NtClose_entry(uint32_t handle) {
  ZUB_NOISY(Krnl, "[NtClose] handle={:#x}", handle);
  const X_STATUS status = Table()->DropHandleReference(handle);
  ZUB_NOISY(Krnl, "[NtClose] -> {:#x}", status);
  return status;
}
ZUB_EXPORT(NtClose);

X_STATUS NtQueryEvent_entry(uint32_t handle, MappedPtr<EVENT_INFORMATION> information) {
  const auto event = Table()->ObjectRefForHandle<XEvent>(handle);
  if (!event) return X_STATUS_INVALID_HANDLE;
  if (!information) return X_STATUS_INVALID_PARAMETER;
  uint32_t type = 0;
  uint32_t state = 0;
  event->QueryState(&type, &state);
  information->type = type;
  information->state = state;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtQueryEvent);

}  // namespace zub::kernel::xboxkrnl
