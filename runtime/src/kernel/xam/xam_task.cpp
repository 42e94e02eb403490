// Tasks. Each is a guest thread that nobody waits for; the title's handle for it names nothing.

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xam {

using system::XThread;

// The task runs on a new guest thread that begins at callback with message as its start context.
X_STATUS XamTaskSchedule_entry(uint32_t callback, uint32_t message, uint32_t,
                               MappedPtr<be_u32> out_handle) {
  constexpr uint32_t kTaskHandle = 12345;
  constexpr uint32_t kPageSize = 0x1000;
  // Written before the thread exists, so the title finds this number even when the creation fails.
  if (out_handle) *out_handle = kTaskHandle;

  system::KernelState* const kernel_state = system::KernelState::Shared();
  const auto executable = kernel_state->ExecutableModule();
  // A stack of 0x4800 bytes is rounded up to 0x5000, and then raised if that is below the minimum.
  // Without an executable the size is 0, so the minimum applies.
  const uint32_t stack_size = std::max<uint32_t>(
      RoundUp(executable ? executable->stack_size() : 0, kPageSize), XThread::kMinimumStackSize);
  const auto thread =
      system::NewObject<XThread>(kernel_state, XThread::StartOptions{.stack_size = stack_size,
                                                                     .start_address = callback,
                                                                     .start_context = message});
  const X_STATUS status = thread->Create();
  if (XFailed(status)) {
    ZUB_ERROR(Krnl, "XAM task creation failed: {:08X}", status);
    return status;
  }
  thread->DropHandleReference();  // it holds its handle while it runs
  ZUB_DEBUG(Krnl, "XAM task ({:08X}) scheduled asynchronously", callback);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XamTaskSchedule);

// Succeeds for whatever number it is given, because scheduling put no handle into the object table
// for the title.
X_STATUS XamTaskCloseHandle_entry(uint32_t handle) {
  ZUB_DEBUG(Krnl, "XamTaskCloseHandle({:#x}) - stub", handle);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XamTaskCloseHandle);

}  // namespace zub::kernel::xam
