#include "zub/system/guest_headers.h"

#include <utility>

#include "zub/core/global_mutex.h"
#include "zub/system/kernel_state.h"

namespace zub::system::util {

void GuestHeaders::Bind(uint32_t header_address, XObject* object) {
  const GlobalLock lock = AcquireGlobalMutex();
  XObject* const previous = std::exchange(objects_[header_address], object);
  if (!previous || previous == object || !previous->TryAddReference()) return;
  const object_ref<XObject> reference(previous);
  previous->DropHandleReference();
}

void GuestHeaders::Unbind(uint32_t header_address, const XObject* object) {
  const GlobalLock lock = AcquireGlobalMutex();
  const auto entry = objects_.find(header_address);
  if (entry != objects_.end() && entry->second == object) objects_.erase(entry);
}

// By the object's own handle, not the one in the header: the guest may have closed that one and
// kept a duplicate.
object_ref<XObject> GuestHeaders::Find(uint32_t header_address) {
  const GlobalLock lock = AcquireGlobalMutex();
  const auto entry = objects_.find(header_address);
  if (entry == objects_.end()) return nullptr;
  XObject* const object = entry->second;
  object_ref<XObject> found =
      object->OwnerKernelState()->object_table()->ObjectRefForHandle(object->handle());
  return found.get() == object ? found : nullptr;
}

}  // namespace zub::system::util
