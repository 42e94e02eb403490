#include "platform/time.h"

#include "file_time.h"

BOOL QueryPerformanceCounter(LARGE_INTEGER* count) {
  timespec now;
  if (clock_gettime(CLOCK_MONOTONIC, &now) != 0) return FALSE;
  count->QuadPart = platform::IntervalsOf100ns(now);
  return TRUE;
}

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) {
  frequency->QuadPart = platform::kIntervalsPerSecond;
  return TRUE;
}

void GetSystemTimeAsFileTime(FILETIME* time) {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  *time = platform::FileTimeFromUnix(now);
}
