/*
 * Answers a title's request to return to the firmware by leaving the process, whatever argument
 * the title passes.
 */
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {

void HalReturnToFirmware_entry(uint32_t) {
  ZUB_ERROR(Krnl, "Game requested shutdown via HalReturnToFirmware");
  system::KernelState::Shared()->LeaveProcessFromTitle(0);
}
ZUB_EXPORT(HalReturnToFirmware);

}  // namespace zub::kernel::xboxkrnl
