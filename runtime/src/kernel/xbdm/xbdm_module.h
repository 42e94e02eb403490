// The debug monitor's library.
#pragma once

#include "exports/export_tables.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xbdm {

// Gives its base class the library's path and the export table built from the kernel state's
// services; it adds no behaviour itself.
class XbdmModule : public system::KernelModule {
 public:
  explicit XbdmModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "yv:\\xbdm.xex",
                     BuildXbdmExportTable(kernel_state->services().export_tables)) {}
};

}  // namespace zub::kernel::xbdm
