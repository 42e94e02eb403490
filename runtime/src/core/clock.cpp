// The guest's clock.
//
// Guest ticks are host ticks times a ratio, counted from the moment at which the ratio last
// changed. A reader needs one consistent set of numbers for that and takes no lock: every change
// publishes a new set and leaves the old ones in place.

#include "zub/core/clock.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <deque>
#include <limits>
#include <mutex>
#include <numeric>

#include "platform/time.h"
#include "zub/core/flags.h"

ZUB_FLAG_BOOL(clock_no_scaling, false, "Clock",
              "Disable clock scaling (inverted: false = scaling enabled)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(clock_source_raw, false, "Clock", "Use raw clock source without scaling");

namespace zub {
namespace {

constexpr uint64_t kFileTimePerSecond = 10'000'000;
constexpr uint64_t kFileTimePerMillisecond = 10'000;

uint64_t MultiplyDivide(uint64_t value, uint64_t numerator, uint64_t denominator) {
  return static_cast<uint64_t>(static_cast<unsigned __int128>(value) * numerator / denominator);
}

uint32_t ClampTo32Bits(uint64_t value) {
  return static_cast<uint32_t>(std::min<uint64_t>(value, 0xFFFFFFFF));
}

// Times too far off for the type stay as far off as it can tell.
int64_t ScaleInterval(int64_t interval, double scale) {
  const double scaled = static_cast<double>(interval) * scale;
  if (std::fabs(scaled) < 0x1p63) return static_cast<int64_t>(scaled);
  return scaled < 0 ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
}

// One span of constant speed.
struct Pace {
  uint64_t host_start;
  uint64_t guest_start;
  uint64_t numerator;
  uint64_t denominator;

  uint64_t GuestTicksAt(uint64_t host_ticks) const {
    const uint64_t elapsed = host_ticks > host_start ? host_ticks - host_start : 0;
    return guest_start + MultiplyDivide(elapsed, numerator, denominator);
  }
};

struct ClockState {
  std::mutex mutex;
  std::deque<Pace> paces{{thread::HostTickCount(), 0, 1, 1}};
  std::atomic<const Pace*> pace = &paces.back();
  std::atomic<uint64_t> guest_ticks_per_second = thread::HostTickFrequency();
  std::atomic<uint64_t> file_time_base = thread::QuerySystemFileTime();
  std::atomic<double> time_scale = 1.0;
  std::atomic<bool> is_unscaled = false;
};

ClockState& State() {
  static ClockState state;
  return state;
}

// The time base counts from the start of the process, not from its first reader.
[[maybe_unused]] const ClockState& started_early = State();

uint64_t FileTimeFromGuestTicks(uint64_t ticks) {
  return MultiplyDivide(ticks, kFileTimePerSecond, State().guest_ticks_per_second);
}

}  // namespace

namespace thread {

uint64_t HostTickCount() {
  LARGE_INTEGER count;
  return QueryPerformanceCounter(&count) ? count.QuadPart : 0;
}

uint64_t HostTickFrequency() {
  LARGE_INTEGER frequency;
  QueryPerformanceFrequency(&frequency);
  return frequency.QuadPart;
}

uint64_t QuerySystemFileTime() {
  FILETIME time;
  GetSystemTimeAsFileTime(&time);
  return uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
}

uint64_t TickCountMillis() { return HostTickCount() * 1000 / HostTickFrequency(); }

}  // namespace thread

uint64_t GuestClock::ReadHostTicks() { return thread::HostTickCount(); }
uint64_t GuestClock::HostTicksPerSecond() { return thread::HostTickFrequency(); }

uint64_t GuestClock::GuestTicksPerSecond() { return State().guest_ticks_per_second; }

void GuestClock::SetGuestTicksPerSecond(uint64_t frequency) {
  if (!frequency) return;
  State().guest_ticks_per_second = frequency;
  State().is_unscaled = FLAGS(clock_no_scaling);
  UpdateTickRatio();
}

double GuestClock::TimeScale() { return State().time_scale; }

void GuestClock::SetTimeScale(double scale) {
  // Beyond these the ratio does not fit; the test also refuses what is not a number.
  if (State().is_unscaled || !(scale >= 1e-6 && scale <= 1e6)) return;
  State().time_scale = scale;
  UpdateTickRatio();
}

std::pair<uint64_t, uint64_t> GuestClock::TickRatio() {
  const Pace* pace = State().pace;
  return {pace->numerator, pace->denominator};
}

uint64_t GuestClock::FileTimeBase() { return State().file_time_base; }
void GuestClock::SetFileTimeBase(uint64_t file_time) { State().file_time_base = file_time; }

// The scale acts in steps of a tenth above 1, and of 10 / n below it.
void GuestClock::UpdateTickRatio() {
  ClockState& state = State();
  std::lock_guard lock(state.mutex);
  const double scale = state.time_scale;
  uint64_t numerator = state.guest_ticks_per_second;
  uint64_t denominator = HostTicksPerSecond();
  if (scale > 1.0) {
    numerator *= static_cast<uint64_t>(scale * 10);
    denominator *= 10;
  } else {
    numerator *= 10;
    denominator *= static_cast<uint64_t>(10 / scale);
  }
  const uint64_t divisor = std::gcd(numerator, denominator);

  const uint64_t now = ReadHostTicks();
  const uint64_t guest_ticks = state.pace.load()->GuestTicksAt(now);
  state.paces.push_back({now, guest_ticks, numerator / divisor, denominator / divisor});
  state.pace = &state.paces.back();
}

uint64_t GuestClock::AccumulateGuestTicks() {
  const Pace* pace = State().pace.load(std::memory_order_acquire);
  const uint64_t now = ReadHostTicks();
  if (State().is_unscaled) return MultiplyDivide(now, pace->numerator, pace->denominator);
  return pace->GuestTicksAt(now);
}

uint64_t GuestClock::ReadGuestTicks() { return AccumulateGuestTicks(); }

uint64_t GuestClock::ReadGuestFileTime() {
  if (State().is_unscaled) return thread::QuerySystemFileTime();
  return FileTimeBase() + FileTimeFromGuestTicks(ReadGuestTicks());
}

uint32_t GuestClock::ReadGuestUptimeMillis() {
  const uint64_t uptime = State().is_unscaled ? thread::QuerySystemFileTime() - FileTimeBase()
                                              : FileTimeFromGuestTicks(ReadGuestTicks());
  return ClampTo32Bits(uptime / kFileTimePerMillisecond);
}

void GuestClock::SetGuestFileTime(uint64_t file_time) {
  if (State().is_unscaled) return;
  SetFileTimeBase(file_time - FileTimeFromGuestTicks(ReadGuestTicks()));
}

uint32_t GuestClock::ScaleTimeoutMillis(uint32_t milliseconds) {
  constexpr uint32_t kInfinite = 0xFFFFFFFF;
  if (State().is_unscaled || milliseconds == kInfinite) return milliseconds;
  return ClampTo32Bits(static_cast<uint64_t>(milliseconds * TimeScale()));
}

int64_t GuestClock::ScaleTimeout100ns(int64_t due_time) {
  const double scale = TimeScale();
  if (State().is_unscaled || scale == 1.0) return due_time;
  if (due_time <= 0) return ScaleInterval(due_time, scale);

  const int64_t now = ReadGuestFileTime();
  int64_t scaled;
  const bool never = __builtin_add_overflow(now, ScaleInterval(due_time - now, scale), &scaled);
  return never ? std::numeric_limits<int64_t>::max() : scaled;
}

void GuestClock::ScaleTimeval(int32_t* seconds, int32_t* microseconds) {
  if (State().is_unscaled) return;
  const double scale = TimeScale();
  uint64_t scaled_seconds = static_cast<uint64_t>(*seconds * scale);
  uint64_t scaled_microseconds = static_cast<uint64_t>(*microseconds * scale);
  if (scaled_microseconds > 0xFFFFFFFF) {
    scaled_seconds += scaled_microseconds / 1'000'000;
    scaled_microseconds %= 1'000'000;
  }
  *seconds = static_cast<int32_t>(scaled_seconds);
  *microseconds = static_cast<int32_t>(scaled_microseconds);
}

}  // namespace zub
