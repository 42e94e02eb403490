#include "platform/time.h"

#include "file_time.h"

namespace {

SYSTEMTIME SystemTimeFrom(const tm& time, WORD milliseconds) {
  const auto word = [](int value) { return static_cast<WORD>(value); };
  return {word(time.tm_year + 1900), word(time.tm_mon + 1), word(time.tm_wday), word(time.tm_mday),
          word(time.tm_hour),        word(time.tm_min),     word(time.tm_sec),  milliseconds};
}

}  // namespace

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

BOOL FileTimeToSystemTime(const FILETIME* file_time, SYSTEMTIME* system_time) {
  using platform::kIntervalsPerSecond;
  if (file_time->dwHighDateTime >> 31) return FALSE;
  const int64_t intervals = int64_t{file_time->dwHighDateTime} << 32 | file_time->dwLowDateTime;
  const time_t seconds =
      intervals / kIntervalsPerSecond - platform::kUnixEpoch / kIntervalsPerSecond;
  tm time;
  if (!gmtime_r(&seconds, &time)) return FALSE;
  *system_time = SystemTimeFrom(time, static_cast<WORD>(intervals % kIntervalsPerSecond / 10'000));
  return TRUE;
}

BOOL SystemTimeToTzSpecificLocalTime(std::nullptr_t, const SYSTEMTIME* universal_time,
                                     SYSTEMTIME* local_time) {
  tm time{};
  time.tm_year = universal_time->wYear - 1900;
  time.tm_mon = universal_time->wMonth - 1;
  time.tm_mday = universal_time->wDay;
  time.tm_hour = universal_time->wHour;
  time.tm_min = universal_time->wMinute;
  time.tm_sec = universal_time->wSecond;
  const time_t seconds = timegm(&time);
  tzset();
  if (!localtime_r(&seconds, &time)) return FALSE;
  *local_time = SystemTimeFrom(time, universal_time->wMilliseconds);
  return TRUE;
}
