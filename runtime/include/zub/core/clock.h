// Host time sources and the guest's clock, which is derived from them.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <utility>

namespace zub::thread {

uint64_t HostTickCount();
uint64_t HostTickFrequency();
uint64_t QuerySystemFileTime();  // 100 ns since 1601
uint64_t TickCountMillis();

}  // namespace zub::thread

namespace zub {

// One clock for the process: the guest's time base, its system time and its uptime.
class GuestClock {
 public:
  static uint64_t ReadHostTicks();
  static uint64_t HostTicksPerSecond();

  static uint64_t GuestTicksPerSecond();
  // Also settles, until the next call, whether clock_no_scaling holds.
  static void SetGuestTicksPerSecond(uint64_t frequency);
  static double TimeScale();
  static void SetTimeScale(double scale);
  static std::pair<uint64_t, uint64_t> TickRatio();
  static uint64_t FileTimeBase();
  static void SetFileTimeBase(uint64_t file_time);

  static uint64_t ReadGuestTicks();
  static uint64_t ReadGuestFileTime();
  static uint32_t ReadGuestUptimeMillis();
  static void SetGuestFileTime(uint64_t file_time);

  static uint32_t ScaleTimeoutMillis(uint32_t milliseconds);
  static int64_t ScaleTimeout100ns(int64_t due_time);
  static void ScaleTimeval(int32_t* seconds, int32_t* microseconds);

 private:
  static void UpdateTickRatio();
  static uint64_t AccumulateGuestTicks();
};

}  // namespace zub
