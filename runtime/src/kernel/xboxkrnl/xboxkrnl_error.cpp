/*
 * Translates guest status codes into the error numbers that titles work with. The export logs and
 * leaves the work to yvRtlNtStatusToDosError, which first settles the values that need no table
 * and brings the rest to one form. LookUp then searches ranges that are built at compile time from
 * an included table. A status without an entry falls back to its low 16 bits or to one fixed code.
 */
#include <span>

#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/status_conversion.h"

namespace zub::kernel::xboxkrnl {
namespace {

constexpr X_RESULT kNoMessageForStatus = 317;

// codes[i] belongs to the status first + i. A zero among the codes counts as no translation.
struct StatusRange {
  X_STATUS first;
  std::span<const X_RESULT> codes;
};

// Gives each list an array with static storage, which the span in a constant StatusRange needs to
// point at.
template <X_RESULT... kCodes>
constexpr X_RESULT kCodeList[] = {kCodes...};

#define RANGE(first, ...) {first, kCodeList<__VA_ARGS__>},
constexpr StatusRange kRanges[] = {
#include "xboxkrnl/status_table.inc"
};
#undef RANGE

X_RESULT LookUp(X_STATUS status) {
  for (const StatusRange& range : kRanges) {
    // Relies on the table being sorted by `first`: a status below this range cannot be in a later
    // one. It also keeps the subtraction below from wrapping.
    if (status < range.first) break;
    // With a first status of 0x100 and three codes, 0x102 gives codes[2], while 0x103 goes on to
    // the next range.
    if (status - range.first < range.codes.size()) return range.codes[status - range.first];
  }
  return 0;
}

}  // namespace

X_RESULT yvRtlNtStatusToDosError(X_STATUS status) {
  constexpr uint32_t kCustomer = 0x20000000;
  constexpr uint32_t kErrorAndReserved = 0xD0000000;
  // Success and statuses with the customer bit are handed back unchanged, before any other bit is
  // looked at.
  if (!status || status & kCustomer) return status;
  // 0x80070005 gives 5.
  if ((status & 0xDFFF0000) == 0x80070000) return status & 0xFFFF;  // a wrapped system error
  // Brings the reserved form to the plain error form that is looked up: 0xD0000005 becomes
  // 0xC0000005.
  if ((status & kErrorAndReserved) == kErrorAndReserved) status &= ~0x30000000u;

  if (const X_RESULT code = LookUp(status)) {
    ZUB_TRACE(Krnl, "[yvRtlNtStatusToDosError] status=0x{:X} => 0x{:X}", status, code);
    return code;
  }
  // Tried only after the table, so that an entry there wins. 0xC0010123 without an entry gives
  // 0x123.
  if (status >> 16 == 0xC001) return status & 0xFFFF;
  ZUB_TRACE(Krnl, "[yvRtlNtStatusToDosError] lookup failed for 0x{:X}", status);
  return kNoMessageForStatus;
}

X_RESULT RtlNtStatusToDosError_entry(X_STATUS status) {
  const X_RESULT result = yvRtlNtStatusToDosError(status);
  ZUB_TRACE(Krnl, "[RtlNtStatusToDosError] status={:#x} -> {}", status, result);
  return result;
}
ZUB_EXPORT(RtlNtStatusToDosError);

}  // namespace zub::kernel::xboxkrnl
