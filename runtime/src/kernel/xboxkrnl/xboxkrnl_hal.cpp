#include <cstdio>
#include <cstdlib>

#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {

// Leaves at once: the other guest threads are still using what destructors would destroy.
void HalReturnToFirmware_entry(uint32_t) {
  ZUB_ERROR(Krnl, "Game requested shutdown via HalReturnToFirmware");
  ShutdownLogging();
  std::fflush(nullptr);
  std::_Exit(0);
}
ZUB_EXPORT(HalReturnToFirmware);

}  // namespace zub::kernel::xboxkrnl
