// The performance counter, the system time and the calendar.
//
// The counter runs at 10 MHz on every host: guest times are derived from it by a whole ratio.
#pragma once

#include <cstddef>

#include "platform/types.h"

BOOL QueryPerformanceCounter(LARGE_INTEGER* count);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);

// Intervals of 100 ns since 1601-01-01 UTC.
void GetSystemTimeAsFileTime(FILETIME* time);

struct SYSTEMTIME {
  WORD wYear;
  WORD wMonth;      // from 1
  WORD wDayOfWeek;  // from Sunday, 0
  WORD wDay;        // from 1
  WORD wHour;
  WORD wMinute;
  WORD wSecond;
  WORD wMilliseconds;
};

// Fails for times with the top bit.
BOOL FileTimeToSystemTime(const FILETIME* file_time, SYSTEMTIME* system_time);
// By the rules that the host's time zone has for that date. No other zone can be named.
BOOL SystemTimeToTzSpecificLocalTime(std::nullptr_t zone, const SYSTEMTIME* universal_time,
                                     SYSTEMTIME* local_time);
