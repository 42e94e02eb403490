// The console's stored configuration.
#pragma once

#include <cstdint>

#include "zub/core/status.h"

namespace zub::kernel::xboxkrnl {

// A stored setting of the console, in the guest's byte order. Without a buffer only its size is
// told; `out_size` may be null.
X_STATUS yvExGetXConfigSetting(uint16_t category, uint16_t setting, void* buffer,
                               uint16_t buffer_size, uint16_t* out_size);

}  // namespace zub::kernel::xboxkrnl
