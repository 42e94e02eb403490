// What the exports that work on kernel objects have in common.
#pragma once

#include <cstdint>
#include <type_traits>

#include "zub/core/global_mutex.h"
#include "zub/core/status.h"
#include "zub/kernel/mapped_ptr.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel {

// Null when the handle names nothing, or an object of another kind.
template <class T = system::XObject>
system::object_ref<T> ObjectOfHandle(uint32_t handle) {
  system::util::ObjectTable* table = system::KernelState::Shared()->object_table();
  if constexpr (std::is_same_v<T, system::XObject>) {
    return table->ObjectRefForHandle(handle);
  } else {
    return table->ObjectRefForHandle<T>(handle);
  }
}

// Makes an object that can have a name. `set_up` is given the new T and answers a status. An object
// that has the name already is the answer instead, whatever else was asked for.
template <class T, class SetUp>
X_STATUS CreateObject(MappedPtr<be_u32> out_handle, MappedPtr<OBJECT_ATTRIBUTES> attributes,
                      SetUp set_up) {
  system::KernelState* kernel_state = system::KernelState::Shared();
  // Of two threads that ask for one name, the second gets the first one's object.
  const GlobalLock lock = AcquireGlobalMutex();
  if (const auto existing = kernel_state->LookupNamedObject<T>(attributes.guest_address())) {
    if (out_handle) {
      existing->AddHandleReference();
      *out_handle = existing->handle();
    }
    return X_STATUS_OBJECT_NAME_EXISTS;
  }
  const auto object = system::NewObject<T>(kernel_state);
  const X_STATUS status = object->handle() ? set_up(*object) : X_STATUS_NO_MEMORY;
  if (XFailed(status)) {
    if (out_handle) *out_handle = 0;
    object->RemoveFromTable();
    return status;
  }
  object->ApplyObjectAttributes(attributes.guest_address());
  object->PublishHandle();
  if (out_handle) *out_handle = object->handle();
  return X_STATUS_SUCCESS;
}

}  // namespace zub::kernel
