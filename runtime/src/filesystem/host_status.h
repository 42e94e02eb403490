// What a failed call of the host means to the guest.
#pragma once

#include <system_error>

#include "zub/core/status.h"

namespace zub::filesystem {

X_STATUS StatusFromLastError();
X_STATUS StatusFrom(const std::error_code& error);

}  // namespace zub::filesystem
