#pragma once

#include "override_support.h"

namespace qx4 {

// Leaves a line in the log the first time that the game comes to a debug display.
void LogQx4DebugHudProbeOnce(Once& once, const char* name);

}  // namespace qx4
