// The debug monitor's library.
#pragma once

#include "exports/export_tables.h"
#include "zub/system/kernel_module.h"
#include "zub/system/runtime.h"

namespace zub::kernel::xbdm {

class XbdmModule : public system::KernelModule {
 public:
  XbdmModule(Runtime* runtime, system::KernelState* kernel_state)
      : KernelModule(runtime, kernel_state, "yv:\\xbdm.xex",
                     BuildXbdmExportTable(runtime->export_tables())) {}
};

}  // namespace zub::kernel::xbdm
