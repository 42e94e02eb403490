// Checks inside the functions that read, register and set the game's variables. r3 is a variable's
// name or its record, r4 the new value.

#include "instrumentation/forced_dvars.h"
#include "instrumentation/instrumentation.h"
#include "platform/guest_code.h"

namespace qx4 {
namespace {

std::optional<uint32_t> ForcedValue(uint8_t* base, uint32_t name) {
  return FilterQx4Dvar(base, name, DvarFilter::kCheck);
}

}  // namespace

Entry AnswerBoolRead(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  const auto value = ForcedValue(base, ctx.r3.u32);
  if (!value) return Entry::kGoOn;
  ctx.r3.u64 = *value != 0;
  return Entry::kReturn;
}

Entry AnswerIntRead(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  const auto value = ForcedValue(base, ctx.r3.u32);
  if (!value) return Entry::kGoOn;
  ctx.r3.u64 = *value;
  return Entry::kReturn;
}

Entry ForceBoolByName(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (const auto value = ForcedValue(base, ctx.r3.u32)) ctx.r4.u64 = *value != 0;
  return Entry::kGoOn;
}

Entry ForceIntByName(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (const auto value = ForcedValue(base, ctx.r3.u32)) ctx.r4.u64 = *value;
  return Entry::kGoOn;
}

Entry ForceIntRegistration(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (const auto value = ForcedValue(base, ctx.r3.u32)) ForceIntAndWidenRange(ctx, *value);
  return Entry::kGoOn;
}

Entry ForceValueOfRecord(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (IsStringDvar(base, ctx.r3.u32)) return Entry::kGoOn;
  if (const auto value = ForcedValue(base, NameOfDvar(base, ctx.r3.u32))) {
    ctx.r4.u64 = *value;
    ctx.r5.u64 = 0;
  }
  return Entry::kGoOn;
}

Entry ForceBoolOfRecord(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (const auto value = ForcedValue(base, NameOfDvar(base, ctx.r3.u32))) ctx.r4.u64 = *value != 0;
  return Entry::kGoOn;
}

Entry ForceIntOfRecord(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  if (const auto value = ForcedValue(base, NameOfDvar(base, ctx.r3.u32))) ctx.r4.u64 = *value;
  return Entry::kGoOn;
}

// Lets no string into a variable that is forced off: it keeps what it has.
Entry RefuseStringForRecord(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  const auto value = ForcedValue(base, NameOfDvar(base, ctx.r3.u32));
  if (!value) return Entry::kGoOn;
  if (*value != 0) StoreDvarValue(base, ctx.r3.u32, *value);
  return Entry::kReturn;
}

// The checked function returns the variable's record: 0 where the string is refused.
Entry RefuseStringByName(PPCContext& ctx, uint8_t* base) {
  const Entry entry = RefuseStringCommand(ctx, base);
  if (entry == Entry::kReturn) ctx.r3.u64 = 0;
  return entry;
}

Entry RefuseStringCommand(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  return ForcedValue(base, ctx.r3.u32) == 0u ? Entry::kReturn : Entry::kGoOn;
}

}  // namespace qx4
