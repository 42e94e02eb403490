// What overrides of guest functions share: their names, calls aside, and messages that come once.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>

#include "zub/core/log_limits.h"
#include "zub/guest/floating_point.h"
#include "zub/guest/override.h"

// An override under a name that says what it is for. `body` is the guest function that it replaces.
#define QX4_HOOK(name, symbol)                                                       \
  static void name(PPCContext& ctx, uint8_t* base, RecompiledFunction body);         \
  ZUB_GUEST_OVERRIDE(symbol) { name(ctx, base, __imp__##symbol); }                   \
  static void name([[maybe_unused]] PPCContext& ctx, [[maybe_unused]] uint8_t* base, \
                   [[maybe_unused]] RecompiledFunction body)

namespace qx4 {

using zub::Once;
using zub::OncePerKey;

inline void RunIf(bool runs, RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  if (runs) zub::guest::CallGuest(body, ctx, base);
}

// Runs another guest function without touching the caller's registers: on a copy of them, with the
// arguments from r3 on and one in f1. False when the thread was ended in it: the override returns
// at once.
inline bool CallAside(RecompiledFunction function, const PPCContext& ctx, uint8_t* base,
                      std::initializer_list<uint32_t> arguments, uint32_t* result = nullptr,
                      std::optional<float> f1 = {}) {
  PPCContext scratch = ctx;
  size_t next = 0;
  for (const uint32_t argument : arguments) {
    (scratch.*kArgumentRegisters[next++]).u64 = argument;
  }
  if (f1) scratch.f[1].f64 = *f1;
  if (!zub::guest::CallGuest(function, scratch, base)) return false;
  // The host's floating-point control register is not part of the copy, so it is set back.
  if (scratch.mxcsr != ctx.mxcsr) zub::guest::SetFloatingPointControl(scratch, ctx.mxcsr);
  if (result) *result = scratch.r3.u32;
  return true;
}

}  // namespace qx4
