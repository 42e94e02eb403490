// The kernel's status codes as system errors.
#pragma once

#include "zub/core/status.h"

namespace zub::kernel::xboxkrnl {

// The system error that a kernel status stands for, 317 when there is none.
X_RESULT yvRtlNtStatusToDosError(X_STATUS status);

}  // namespace zub::kernel::xboxkrnl
