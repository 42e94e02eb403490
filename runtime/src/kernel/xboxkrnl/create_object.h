// What all exports that make a nameable object for the guest have in common.
#pragma once

#include "zub/kernel/mapped_ptr.h"
#include "zub/system/kernel_state.h"
#include "zub/system/status.h"

namespace zub::kernel::xboxkrnl {

// `set_up` is given the new T and answers a status. An object that has the name already is the
// answer instead, whatever else was asked for.
template <class T, class SetUp>
X_STATUS CreateObject(MappedPtr<be_u32> out_handle, MappedPtr<OBJECT_ATTRIBUTES> attributes,
                      SetUp set_up) {
  system::KernelState* kernel_state = system::KernelState::Shared();
  if (const auto existing = kernel_state->LookupNamedObject<T>(attributes.guest_address())) {
    if (out_handle) {
      existing->AddHandleReference();
      *out_handle = existing->handle();
    }
    return X_STATUS_OBJECT_NAME_EXISTS;
  }
  const auto object = system::MakeObject<T>(kernel_state);
  const X_STATUS status = object->handle() ? set_up(*object) : X_STATUS_NO_MEMORY;
  if (XFailed(status)) {
    if (out_handle) *out_handle = 0;
    object->RemoveFromTable();
    return status;
  }
  object->ApplyObjectAttributes(attributes.guest_address());
  if (out_handle) *out_handle = object->handle();
  return X_STATUS_SUCCESS;
}

}  // namespace zub::kernel::xboxkrnl
