// The kernel's library. It also has the variables that the kernel exports.
#pragma once

#include "zub/system/kernel_module.h"

namespace zub::kernel::xboxkrnl {

inline constexpr char kLibraryName[] = "xboxkrnl.exe";

class XboxkrnlModule : public system::KernelModule {
 public:
  explicit XboxkrnlModule(system::KernelState* kernel_state);
};

// Makes the four variables of the video exports. The kernel's table is in the set already.
void InitializeVideoVariables(runtime::ExportTableSet* export_tables,
                              system::KernelState* kernel_state);

}  // namespace zub::kernel::xboxkrnl
