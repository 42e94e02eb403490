/*
 * Defines the headless flag, which is off by default.
 */
#include "zub/core/flags.h"

ZUB_FLAG_BOOL(headless, false, "Kernel",
              "Don't display any UI, using defaults for prompts as needed");
