// The system library.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "exports/export_tables.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xam {

// What a title leaves for the one that is started after it.
struct LaunchState {
  std::vector<uint8_t> data;
  uint32_t flags = 0;
  std::string path;
};

class XamModule : public system::KernelModule {
 public:
  explicit XamModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "yv:\\xam.xex",
                     BuildXamExportTable(kernel_state->services().export_tables)) {}

  // Both guarded by GlobalMutex.
  LaunchState launch;
  uint32_t online_schema = 0;  // made when it is first asked for
};

}  // namespace zub::kernel::xam
