#include "zub/kernel/system_modules.h"

#include "xam/xam_module.h"
#include "xbdm/xbdm_module.h"
#include "xboxkrnl/xboxkrnl_module.h"
#include "zub/system/kernel_state.h"

namespace zub {

using system::MakeObject;

void InstallSystemModules(Runtime*, system::KernelState* kernel_state) {
  kernel_state->AddKernelModule(MakeObject<kernel::xboxkrnl::XboxkrnlModule>(kernel_state));
  kernel_state->AddKernelModule(MakeObject<kernel::xam::XamModule>(kernel_state));
  kernel_state->AddKernelModule(MakeObject<kernel::xbdm::XbdmModule>(kernel_state));
}

}  // namespace zub
