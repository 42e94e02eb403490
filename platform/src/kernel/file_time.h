// Unix times as file times: intervals of 100 ns since 1601-01-01 UTC.
#pragma once

#include <ctime>

#include "platform/types.h"

namespace platform {

inline constexpr int64_t kIntervalsPerSecond = 10'000'000;
inline constexpr int64_t kUnixEpoch = 116'444'736'000'000'000;

constexpr int64_t IntervalsOf100ns(const timespec& time) {
  return time.tv_sec * kIntervalsPerSecond + time.tv_nsec / 100;
}

constexpr FILETIME FileTimeFromUnix(const timespec& time) {
  const uint64_t intervals = kUnixEpoch + IntervalsOf100ns(time);
  return {static_cast<DWORD>(intervals), static_cast<DWORD>(intervals >> 32)};
}

}  // namespace platform
