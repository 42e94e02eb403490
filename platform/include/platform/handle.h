// One family of handles for everything that lives in the host's kernel.
#pragma once

#include "platform/types.h"

BOOL CloseHandle(HANDLE handle);
