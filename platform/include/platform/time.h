// The performance counter and the system time.
//
// The counter runs at 10 MHz on every host: guest times are derived from it by a whole ratio.
#pragma once

#include "platform/types.h"

BOOL QueryPerformanceCounter(LARGE_INTEGER* count);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);

// Intervals of 100 ns since 1601-01-01 UTC.
void GetSystemTimeAsFileTime(FILETIME* time);
