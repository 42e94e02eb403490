#include "zub/core/flags.h"

ZUB_FLAG_UINT32(user_country, 103, "Kernel", "User's country ID").range(0, 255);
