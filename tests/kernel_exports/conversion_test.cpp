// Statuses, times and checksums.

#include <gtest/gtest.h>

#include "xboxkrnl/calendar.h"
#include "xboxkrnl/crc32.h"
#include "zub/kernel/status_conversion.h"

namespace {

using namespace zub::kernel::xboxkrnl;

// Some statuses carry their error in the low 16 bits, as 0x80070005 gives 5, and some come back
// whole. 0xC0000001 and 0xD0000001 differ in one bit and give the same error. 317 is the answer
// for neighbours of mapped values, such as 0x4000000E beside 0x4000000D.
TEST(Status, BecomesASystemError) {
  const struct {
    uint32_t status;
    uint32_t error;
  } cases[] = {
      {0, 0},
      {0x103, 997},
      {0x102, 317},
      {0x20000005, 0x20000005},
      {0x80070005, 5},
      {0xC0010057, 0x57},
      {0xC0000001, 31},
      {0xD0000001, 31},
      {0xC000001D, 0xC000001D},
      {0xC000000C, 317},
      {0x4000000D, 1304},
      {0x4000000E, 317},
      {0xC000019B, 1810},
      {0xC00002EA, 82},
      {0xC0980008, 55},
      {0xC0980009, 317},
  };
  for (const auto& c : cases) EXPECT_EQ(yvRtlNtStatusToDosError(c.status), c.error) << c.status;
}

// Lays the values over the structure in order, from year down to millisecond and then weekday.
// be_u16 stores each in the guest's byte order.
GuestTimeFields Fields(const std::array<uint16_t, 8>& values) {
  GuestTimeFields fields;
  std::copy(values.begin(), values.end(), reinterpret_cast<zub::be_u16*>(&fields));
  return fields;
}

// Times count units of 100 ns, so 10,000 make a millisecond; the last case is the final
// millisecond of a leap day. Weekdays count from Sunday as 0: 1 January 1601 was a Monday.
TEST(Calendar, CountsFrom1601) {
  const struct {
    int64_t time;
    std::array<uint16_t, 8> fields;
  } cases[] = {
      {0, {1601, 1, 1, 0, 0, 0, 0, 1}},
      {116'444'736'000'000'000, {1970, 1, 1, 0, 0, 0, 0, 4}},
      {125'963'423'999'990'000, {2000, 2, 29, 23, 59, 59, 999, 2}},
  };
  for (const auto& c : cases) {
    const GuestTimeFields fields = TimeToFields(c.time);
    const auto* values = reinterpret_cast<const zub::be_u16*>(&fields);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(values[i], c.fields[i]) << c.time << " " << i;
    int64_t time;
    ASSERT_TRUE(FieldsToTime(fields, &time));
    EXPECT_EQ(time, c.time);
  }
  // One unit before the start belongs to the year before, so the division into days must round
  // down and not towards zero.
  EXPECT_EQ(TimeToFields(-1).year, 1600);
  TimeToFields(INT64_MIN);
  TimeToFields(INT64_MAX);
}

TEST(Calendar, RefusesWhatIsNoTime) {
  // 1900 is divisible by 100 but not by 400, so it has no 29 February. Day 257 would pass as 1 if
  // it were cut to a byte.
  const std::array<uint16_t, 8> cases[] = {
      {1600, 1, 1, 0, 0, 0, 0, 0},   {1900, 2, 29, 0, 0, 0, 0, 0},   {2001, 13, 1, 0, 0, 0, 0, 0},
      {2001, 0, 1, 0, 0, 0, 0, 0},   {2001, 1, 0, 0, 0, 0, 0, 0},    {2001, 4, 31, 0, 0, 0, 0, 0},
      {2001, 1, 257, 0, 0, 0, 0, 0}, {2001, 1, 1, 24, 0, 0, 0, 0},   {2001, 1, 1, 0, 60, 0, 0, 0},
      {2001, 1, 1, 0, 0, 60, 0, 0},  {2001, 1, 1, 0, 0, 0, 1000, 0}, {65535, 1, 1, 0, 0, 0, 0, 0},
  };
  for (const auto& fields : cases) {
    int64_t time = 5;
    EXPECT_FALSE(FieldsToTime(Fields(fields), &time)) << fields[0] << "-" << fields[1];
    // A refusal leaves the caller's value untouched.
    EXPECT_EQ(time, 5);
  }
}

TEST(Crc32, ContinuesFromTheLastValue) {
  const auto* data = reinterpret_cast<const uint8_t*>("123456789");
  EXPECT_EQ(ComputeCrc32(0, data, 9), 0xCBF43926u);
  // The result of "1234" is the start value for "56789", and the sum equals that of the whole
  // text.
  EXPECT_EQ(ComputeCrc32(ComputeCrc32(0, data, 4), data + 4, 5), 0xCBF43926u);
  EXPECT_EQ(ComputeCrc32(7, data, 0), 7u);
}

}  // namespace
