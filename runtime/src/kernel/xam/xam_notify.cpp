// The title's listeners, which it polls for the system's notifications.

#include <algorithm>

#include "guest_objects.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {

using system::XNotifyListener;

// is_system has no effect on the listener; it is merely logged.
uint32_t XamNotifyCreateListenerInternal_entry(uint32_t mask, uint32_t is_system,
                                               uint32_t maximum_version) {
  constexpr uint32_t kNewestVersion = 10;
  // A version of 15 becomes 10, while 4 stays 4. The log shows the lowered number.
  maximum_version = std::min(maximum_version, kNewestVersion);
  const auto listener = system::NewObject<XNotifyListener>(system::KernelState::Shared());
  listener->SetupNew(mask, maximum_version);
  listener->PublishHandle();
  ZUB_DEBUG(Krnl,
            "XamNotifyCreateListener(mask={:#018x}, is_system={}, max_version={}) -> handle={:08X}",
            mask, is_system, maximum_version, listener->handle());
  return listener->handle();
}
ZUB_EXPORT(XamNotifyCreateListenerInternal);

uint32_t XamNotifyCreateListener_entry(uint32_t mask, uint32_t maximum_version) {
  return XamNotifyCreateListenerInternal_entry(mask, 0, maximum_version);
}
ZUB_EXPORT(XamNotifyCreateListener);

// A wanted id of 0 stands for any.
bool XNotifyGetNext_entry(uint32_t handle, uint32_t wanted_id, MappedPtr<be_u32> out_id,
                          MappedPtr<be_u32> out_data) {
  // Both outputs are cleared before the handle is looked up, so a failed poll leaves zeros and no
  // stale values. The data is cleared even when the missing out_id ends the call.
  if (out_data) *out_data = 0;
  if (!out_id) return false;
  *out_id = 0;
  const auto listener = ObjectOfHandle<XNotifyListener>(handle);
  if (!listener) return false;

  // With a wanted id, this value is kept and reported back. With 0, TakeNotification replaces it
  // by the id that it found.
  uint32_t id = wanted_id;
  uint32_t data = 0;
  const bool is_taken =
      id ? listener->TakeNotificationById(id, &data) : listener->TakeNotification(&id, &data);
  // Nothing suitable was waiting; the outputs keep their zeros.
  if (!is_taken) return false;
  *out_id = id;
  if (out_data) *out_data = data;
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Krnl, "XNotifyGetNext({:08X}, {:08X}) -> id={:#x}, param={}", handle, wanted_id, id,
              data);
  }
  return true;
}
ZUB_EXPORT(XNotifyGetNext);

}  // namespace zub::kernel::xam
