// Forced values on their way into and out of the game's variables. Nothing is restored when a flag
// is switched off: a variable keeps its value until the game sets it again.

#include "instrumentation/forced_dvars.h"
#include "instrumentation/workaround_flags.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4 {
namespace {

using zub::guest::CallGuest;

void LogQx4DvarFilterOnce() {
  static Once once;
  if (!once.Take()) return;
  ZUB_INFO(Core, "QX4 MP: dvar filter active debug_hud={} force_developer_off={} force_glow_off={}",
           FLAGS(qx4_debug_hud), Qx4ForceDeveloperDvarOffActive(), FLAGS(qx4_force_glow_off));
}

std::optional<uint32_t> Filter(uint8_t* base, uint32_t name) {
  const std::optional<uint32_t> value = FilterQx4Dvar(base, name);
  if (value) LogQx4DvarFilterOnce();
  return value;
}

void FilterBool(PPCContext& ctx, uint8_t* base, uint32_t name) {
  ctx.r4.u64 = Filter(base, name).value_or(ctx.r4.u32) != 0;
}

void FilterInt(PPCContext& ctx, uint8_t* base, uint32_t name) {
  if (const auto value = Filter(base, name)) ctx.r4.u64 = *value;
}

void FilterFloat(PPCContext& ctx, uint8_t* base, uint32_t name) {
  if (const auto value = Filter(base, name)) ctx.f[1].f64 = static_cast<float>(*value);
}

// Stores a forced value once more, since the game may have refused it, or kept an earlier one.
void Reapply(uint8_t* base, uint32_t record) {
  if (const auto value = FilterQx4Dvar(base, NameOfDvar(base, record))) {
    StoreDvarValue(base, record, *value);
  }
}

void Register(RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  if (CallGuest(body, ctx, base)) Reapply(base, ctx.r3.u32);
}

void SetRecord(RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  const uint32_t record = ctx.r3.u32;
  if (CallGuest(body, ctx, base)) Reapply(base, record);
}

}  // namespace

// Reading by name: a Boolean, an integer.

QX4_HOOK(DvarFilterHook_823748E0, zub_823748E0) {
  if (const auto value = Filter(base, ctx.r3.u32)) {
    ctx.r3.u64 = *value != 0;
  } else {
    CallGuest(body, ctx, base);
  }
}

QX4_HOOK(DvarFilterHook_82374948, zub_82374948) {
  if (const auto value = Filter(base, ctx.r3.u32)) {
    ctx.r3.s64 = static_cast<int32_t>(*value);
  } else {
    CallGuest(body, ctx, base);
  }
}

// Registering: a Boolean, an integer, a float.

QX4_HOOK(DvarFilterHook_82375BF8, zub_82375BF8) {
  FilterBool(ctx, base, ctx.r3.u32);
  Register(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82375C40, zub_82375C40) {
  if (const auto value = Filter(base, ctx.r3.u32)) ForceIntAndWidenRange(ctx, *value);
  Register(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82375C88, zub_82375C88) {
  if (const auto value = Filter(base, ctx.r3.u32)) {
    const double number = static_cast<float>(*value);
    ctx.f[1].f64 = number;
    if (ctx.f[2].f64 > number) ctx.f[2].f64 = number;
    if (ctx.f[3].f64 < number) ctx.f[3].f64 = number;
  }
  Register(body, ctx, base);
}

// Setting a record: any value, a Boolean, an integer, a float. All ways to set end in the first.

QX4_HOOK(DvarFilterHook_82374380, zub_82374380) {
  if (!IsStringDvar(base, ctx.r3.u32)) FilterInt(ctx, base, NameOfDvar(base, ctx.r3.u32));
  SetRecord(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82376018, zub_82376018) {
  FilterBool(ctx, base, NameOfDvar(base, ctx.r3.u32));
  SetRecord(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82376080, zub_82376080) {
  FilterInt(ctx, base, NameOfDvar(base, ctx.r3.u32));
  SetRecord(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82376118, zub_82376118) {
  FilterFloat(ctx, base, NameOfDvar(base, ctx.r3.u32));
  SetRecord(body, ctx, base);
}

// Setting by name: a Boolean, an integer, a float.

QX4_HOOK(DvarFilterHook_823767A8, zub_823767A8) {
  FilterBool(ctx, base, ctx.r3.u32);
  CallGuest(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82376860, zub_82376860) {
  FilterInt(ctx, base, ctx.r3.u32);
  CallGuest(body, ctx, base);
}

QX4_HOOK(DvarFilterHook_82376918, zub_82376918) {
  FilterFloat(ctx, base, ctx.r3.u32);
  CallGuest(body, ctx, base);
}

}  // namespace qx4
