/*
 * Converts between the guest's 64-bit times and calendar fields by way of the chrono calendar,
 * whose days count from 1970. TimeToFields splits a time into a day and a time of day, while
 * FieldsToTime first refuses fields out of range and then adds up ticks. The two exports only
 * carry values between guest memory and these functions.
 */
#include "xboxkrnl/calendar.h"

#include <chrono>

#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {
namespace {

using namespace std::chrono;
using Ticks = duration<int64_t, std::ratio<1, 10'000'000>>;

// The 134,774 days from 1601 to 1970, each of 864,000,000,000 ticks.
constexpr Ticks k1601To1970(116'444'736'000'000'000);
constexpr uint16_t kFirstYear = 1601;
constexpr uint16_t kLastYear = 30827;  // the last whole one that a 63-bit time can name

}  // namespace

GuestTimeFields TimeToFields(int64_t time) {
  // Rounded by hand, since the library's way leaves the range of 64 bits for the first times.
  constexpr int64_t kTicksPerDay = Ticks(days(1)).count();
  // Division truncates toward zero, so a negative remainder needs one day less: for -1 the day
  // becomes -1 and the time of day 863,999,999,999 ticks, which is 23:59:59.999 on 31 December
  // 1600.
  const bool rounds_down = time % kTicksPerDay < 0;
  const int64_t day_number = time / kTicksPerDay - rounds_down;
  const Ticks in_day(time % kTicksPerDay + rounds_down * kTicksPerDay);
  const sys_days date(days(day_number) - duration_cast<days>(k1601To1970));
  const hh_mm_ss clock(floor<milliseconds>(in_day));
  const year_month_day day(date);

  GuestTimeFields fields;
  fields.year = static_cast<uint16_t>(int(day.year()));
  fields.month = unsigned(day.month());
  fields.day = unsigned(day.day());
  fields.hour = clock.hours().count();
  fields.minute = clock.minutes().count();
  fields.second = clock.seconds().count();
  fields.milliseconds = clock.subseconds().count();
  fields.weekday = weekday(date).c_encoding();
  return fields;
}

bool FieldsToTime(const GuestTimeFields& fields, int64_t* time) {
  if (fields.year < kFirstYear || fields.year > kLastYear) return false;
  if (fields.hour > 23 || fields.minute > 59 || fields.second > 59 || fields.milliseconds > 999) {
    return false;
  }
  const year_month_day date{year(fields.year), month(fields.month), day(fields.day)};
  // The month and day types need only hold 0 to 255, so the raw fields are compared too; ok() then
  // refuses zeros and days such as 30 February.
  if (fields.month > 12 || fields.day > 31 || !date.ok()) return false;
  *time = (Ticks(sys_days(date).time_since_epoch()) + k1601To1970 + hours(fields.hour) +
           minutes(fields.minute) + seconds(fields.second) + milliseconds(fields.milliseconds))
              .count();
  return true;
}

void RtlTimeToTimeFields_entry(MappedPtr<be_s64> time, MappedPtr<GuestTimeFields> fields) {
  *fields = TimeToFields(*time);
}
ZUB_EXPORT(RtlTimeToTimeFields);

uint32_t RtlTimeFieldsToTime_entry(MappedPtr<GuestTimeFields> fields, MappedPtr<be_s64> time) {
  // A local in host order, so that the guest's time is stored only after success.
  int64_t result;
  if (!FieldsToTime(*fields, &result)) return 0;
  *time = result;
  return 1;
}
ZUB_EXPORT(RtlTimeFieldsToTime);

}  // namespace zub::kernel::xboxkrnl
