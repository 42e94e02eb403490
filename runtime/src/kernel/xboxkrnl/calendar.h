// The guest's calendar: proleptic Gregorian, in 100 ns since 1601.
#pragma once

#include <cstdint>

#include "zub/core/endian.h"

namespace zub::kernel::xboxkrnl {

struct GuestTimeFields {
  be_u16 year;
  be_u16 month;  // from 1
  be_u16 day;    // from 1
  be_u16 hour;
  be_u16 minute;
  be_u16 second;
  be_u16 milliseconds;
  be_u16 weekday;  // from Sunday, 0
};
static_assert(sizeof(GuestTimeFields) == 16);

GuestTimeFields TimeToFields(int64_t time);

// False, and `time` untouched, for fields that name no time. The weekday is not read.
bool FieldsToTime(const GuestTimeFields& fields, int64_t* time);

}  // namespace zub::kernel::xboxkrnl
