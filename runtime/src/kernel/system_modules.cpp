/*
 * Gives a kernel state what titles call into: four message apps go to its registry, then the
 * xboxkrnl, xam and xbdm modules are added as kernel modules.
 */
#include "zub/kernel/system_modules.h"

#include "xam/apps/xam_app.h"
#include "xam/apps/xgi_app.h"
#include "xam/apps/xlivebase_app.h"
#include "xam/apps/xmp_app.h"
#include "xam/xam_module.h"
#include "xbdm/xbdm_module.h"
#include "xboxkrnl/xboxkrnl_module.h"
#include "zub/system/kernel_state.h"

namespace zub {

using system::MakeObject;

void InstallSystemModules(Runtime*, system::KernelState* kernel_state) {
  system::xam::MessageAppRegistry& apps = *kernel_state->message_apps();
  // The apps are handed over as unique pointers, so nothing here has to keep or free them.
  apps.AddApp(std::make_unique<kernel::xam::apps::XmpApp>());
  apps.AddApp(std::make_unique<kernel::xam::apps::XgiApp>());
  apps.AddApp(std::make_unique<kernel::xam::apps::XLiveBaseApp>());
  apps.AddApp(std::make_unique<kernel::xam::apps::XamApp>());

  kernel_state->AddKernelModule(MakeObject<kernel::xboxkrnl::XboxkrnlModule>(kernel_state));
  kernel_state->AddKernelModule(MakeObject<kernel::xam::XamModule>(kernel_state));
  kernel_state->AddKernelModule(MakeObject<kernel::xbdm::XbdmModule>(kernel_state));
}

}  // namespace zub
