#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {

void HalReturnToFirmware_entry(uint32_t) {
  ZUB_ERROR(Krnl, "Game requested shutdown via HalReturnToFirmware");
  filesystem::HostPathDevice::SettleOpenFiles();
  LeaveProcess(0);
}
ZUB_EXPORT(HalReturnToFirmware);

}  // namespace zub::kernel::xboxkrnl
