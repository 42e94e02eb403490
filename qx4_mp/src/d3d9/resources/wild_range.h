// The message for a guest's record that names memory which is not there.
#pragma once

#include <cstdint>

#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

inline void ReportWildRange(const char* what, uint32_t address, uint64_t size) {
  static OncePerKey once(64);
  if (!once.Take(address)) return;
  ZUB_WARN(Gpu, "qx4_d3d9: {} at {:08X} ({} bytes): outside guest memory -- not used", what,
           address, size);
}

}  // namespace qx4::d3d9
