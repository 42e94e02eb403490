/*
 * Checks the guest's tick counter, file time and uptime against the host's clock, together with
 * the scaling of timeouts. Real time passes during a test, so the results are held between host
 * readings taken before and after instead of being compared with fixed numbers. The clock's
 * settings are static: SetUp sets the tick rate and the file time base, while the time scale of 1
 * that several tests start from is not set there.
 */
#include "zub/core/clock.h"

#include <gtest/gtest.h>

#include <thread>

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(clock_no_scaling);

namespace {

using zub::GuestClock;
using Ratio = std::pair<uint64_t, uint64_t>;

// The clock that `read` asks advances by `speed` for each host tick, whenever the host runs the
// test.
template <class Read>
void ExpectSpeed(Read read, double speed) {
  // The first guest reading lies between the first two host readings, the second between the last
  // two. So the time that passed is at least the inner distance and at most the outer one, however
  // long the thread was held up. The 1 allows for fractions cut off.
  const uint64_t before_first = GuestClock::ReadHostTicks();
  const uint64_t first = read();
  const uint64_t after_first = GuestClock::ReadHostTicks();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const uint64_t before_second = GuestClock::ReadHostTicks();
  const uint64_t second = read();
  const uint64_t after_second = GuestClock::ReadHostTicks();
  EXPECT_GE(second - first + 1, (before_second - after_first) * speed);
  EXPECT_LE(second - first, (after_second - before_first) * speed + 1);
}

class GuestClockTest : public testing::Test {
 protected:
  void SetUp() override {
    GuestClock::SetGuestTicksPerSecond(50'000'000);
    GuestClock::SetFileTimeBase(zub::thread::QuerySystemFileTime());
  }
  // The order matters: a running clock does not take up the flag by itself, but does so when the
  // rate is set after it.
  static void StartUnscaled() {
    FLAGS(clock_no_scaling) = true;
    GuestClock::SetGuestTicksPerSecond(50'000'000);
  }
};

TEST_F(GuestClockTest, AllThreeTimesFollowTheHost) {
  EXPECT_EQ(GuestClock::HostTicksPerSecond(), 10'000'000u);
  ExpectSpeed(GuestClock::ReadGuestTicks, 5);
  ExpectSpeed(GuestClock::ReadGuestFileTime, 1);
  ExpectSpeed(GuestClock::ReadGuestUptimeMillis, 1e-4);
}

TEST_F(GuestClockTest, ScaleActsInSteps) {
  const struct {
    double scale;
    // The pair is compared part by part, so it must come in lowest terms. Some scales are met only
    // roughly: 1.25 would be 6.25 and gives 6, 0.3 would be 1.5 and gives 50/33.
    Ratio ratio;
  } cases[] = {{1.0, {5, 1}}, {2.0, {10, 1}}, {0.5, {5, 2}}, {1.25, {6, 1}}, {0.3, {50, 33}}};
  for (const auto& c : cases) {
    GuestClock::SetTimeScale(c.scale);
    EXPECT_EQ(GuestClock::TickRatio(), c.ratio) << c.scale;
  }
}

TEST_F(GuestClockTest, IgnoresScalesThatAreNone) {
  for (const double scale : {0.0, -1.0, 1e300, __builtin_nan(""), __builtin_inf()}) {
    GuestClock::SetTimeScale(scale);
    EXPECT_EQ(GuestClock::TimeScale(), 1.0);
  }
  // A rate of zero is ignored as well, and 50 to 10 million stays 5/1.
  GuestClock::SetGuestTicksPerSecond(0);
  EXPECT_EQ(GuestClock::TickRatio(), Ratio(5, 1));
}

TEST_F(GuestClockTest, ChangingTheScaleMakesNoJump) {
  // Gives the clock a past. If the new scale were applied to that too, 200,000 host ticks would
  // add about 1,000,000 guest ticks at once.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const uint64_t host_ticks = GuestClock::ReadHostTicks();
  const uint64_t guest_ticks = GuestClock::ReadGuestTicks();
  GuestClock::SetTimeScale(2.0);
  const uint64_t step = GuestClock::ReadGuestTicks() - guest_ticks;
  EXPECT_LE(step, (GuestClock::ReadHostTicks() - host_ticks) * 10);
  ExpectSpeed(GuestClock::ReadGuestTicks, 10);
}

TEST_F(GuestClockTest, SystemTimeCanBeSet) {
  const uint64_t start = GuestClock::ReadHostTicks();
  GuestClock::SetGuestFileTime(1'000'000'000'000);
  const uint64_t time = GuestClock::ReadGuestFileTime();
  // Host ticks and file time both count 100 ns, so their differences compare without conversion.
  EXPECT_NEAR(time, 1'000'000'000'000, GuestClock::ReadHostTicks() - start + 1);
}

TEST_F(GuestClockTest, UptimeStopsAtItsEnd) {
  StartUnscaled();
  // 50 days are 4,320,000,000 ms, more than the 4,294,967,295 that 32 bits hold. The uptime stays
  // at the maximum and does not wrap.
  GuestClock::SetFileTimeBase(zub::thread::QuerySystemFileTime() - 50ull * 86400 * 10'000'000);
  EXPECT_EQ(GuestClock::ReadGuestUptimeMillis(), 0xFFFFFFFFu);
}

TEST_F(GuestClockTest, ScalesTimeouts) {
  EXPECT_EQ(GuestClock::ScaleTimeoutMillis(1000), 1000u);
  EXPECT_EQ(GuestClock::ScaleTimeout100ns(-10'000'000), -10'000'000);

  GuestClock::SetTimeScale(2.0);
  EXPECT_EQ(GuestClock::ScaleTimeoutMillis(1000), 2000u);
  // Twice 0xF0000000 does not fit into 32 bits and ends at the maximum.
  EXPECT_EQ(GuestClock::ScaleTimeoutMillis(0xF0000000), 0xFFFFFFFFu);
  EXPECT_EQ(GuestClock::ScaleTimeoutMillis(0xFFFFFFFF), 0xFFFFFFFFu);
  EXPECT_EQ(GuestClock::ScaleTimeout100ns(-10'000'000), -20'000'000);
  EXPECT_EQ(GuestClock::ScaleTimeout100ns(0), 0);
  EXPECT_EQ(GuestClock::ScaleTimeout100ns(INT64_MIN), INT64_MIN);
  EXPECT_EQ(GuestClock::ScaleTimeout100ns(INT64_MAX), INT64_MAX);
  const int64_t now = GuestClock::ReadGuestFileTime();
  // A positive value is a point in time, so only its distance from now is doubled. A negative one
  // is a duration and is doubled whole.
  const int64_t due = GuestClock::ScaleTimeout100ns(now + 10'000'000'000);
  EXPECT_NEAR(due - now, 20'000'000'000, GuestClock::ReadGuestFileTime() - now + 1);

  int32_t seconds = 1;
  int32_t microseconds = 500'000;
  GuestClock::ScaleTimeval(&seconds, &microseconds);
  EXPECT_EQ(seconds, 2);
  // Each field is scaled for itself and nothing is carried: 2 s and 1,000,000 us are the 3 s
  // wanted.
  EXPECT_EQ(microseconds, 1'000'000);
}

TEST_F(GuestClockTest, WithoutScalingTheHostsTimeHolds) {
  // A clock that runs already would jump.
  FLAGS(clock_no_scaling) = true;
  EXPECT_LT(GuestClock::ReadGuestTicks(), GuestClock::ReadHostTicks());
  StartUnscaled();
  GuestClock::SetTimeScale(2.0);
  EXPECT_EQ(GuestClock::TimeScale(), 1.0);
  const uint64_t host_time = zub::thread::QuerySystemFileTime();
  const uint64_t guest_time = GuestClock::ReadGuestFileTime();
  EXPECT_GE(guest_time, host_time);
  EXPECT_LE(guest_time, zub::thread::QuerySystemFileTime());
  EXPECT_EQ(GuestClock::ScaleTimeoutMillis(7), 7u);
}

}  // namespace
