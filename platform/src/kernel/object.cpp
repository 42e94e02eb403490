/*
 * Turns handles back into objects and closes them: the object hears of the closing while it still
 * exists, then loses the handle's reference.
 */
#include "object.h"

#include "platform/error.h"
#include "platform/handle.h"
#include "platform/threads.h"

namespace platform {

KernelObject* ObjectFromHandle(HANDLE handle) {
  // These values are no pointers and must not reach the cast.
  if (!handle || handle == INVALID_HANDLE_VALUE || handle == GetCurrentThread()) {
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
  }
  return static_cast<KernelObject*>(handle);
}

}  // namespace platform

BOOL CloseHandle(HANDLE handle) {
  platform::KernelObject* object = platform::ObjectFromHandle(handle);
  if (!object) return FALSE;
  object->OnHandleClosed();
  object->Release();
  return TRUE;
}
