// Floating-point modes and conversions.
//
// Scalar code keeps denormal numbers, vector code flushes them. Both run on the host's one control
// register, so a function asks for its mode before the first instruction that needs it, and again
// after every call. The context holds what the register does; only a change writes the register.
#pragma once

#include <cstdint>

#include "zub/guest/ppc_context.h"

namespace zub::guest {

inline constexpr uint32_t kFlushDenormals = 0x8040;  // results and operands
inline constexpr uint32_t kRoundingControl = 0x6000;

// The compiler would move arithmetic across a change of mode. The clobbered memory keeps it in
// place, since operands and results go through the context.
inline void SetFloatingPointControl(PPCContext& ctx, uint32_t control) {
  ctx.mxcsr = control;
  asm volatile("ldmxcsr %0" : : "m"(ctx.mxcsr) : "memory");
}

inline void EnsureScalarFpMode(PPCContext& ctx) {
  if (ctx.mxcsr & kFlushDenormals) SetFloatingPointControl(ctx, ctx.mxcsr & ~kFlushDenormals);
}

inline void EnsureVectorFpMode(PPCContext& ctx) {
  if ((ctx.mxcsr & kFlushDenormals) != kFlushDenormals) {
    SetFloatingPointControl(ctx, ctx.mxcsr | kFlushDenormals);
  }
}

// The guest's status register, of which only the rounding mode exists: nearest, zero, up, down. The
// host counts nearest, down, up, zero.
inline uint64_t ReadFloatingPointStatus(PPCContext& ctx) {
  asm volatile("stmxcsr %0" : "=m"(ctx.mxcsr) : : "memory");
  return -((ctx.mxcsr & kRoundingControl) >> 13) & 3;
}

inline void WriteFloatingPointStatus(PPCContext& ctx, uint64_t status) {
  const uint32_t rounding = (-static_cast<uint32_t>(status) & 3) << 13;
  SetFloatingPointControl(ctx, (ctx.mxcsr & ~kRoundingControl) | rounding);
}

inline PPCConditionField CompareFloat(double a, double b) {
  return {b > a, a > b, a == b, __builtin_isunordered(a, b) != 0};
}

// Rounds once, after the sum.
inline double MultiplyAdd(double a, double b, double c) { return __builtin_fma(a, b, c); }

// Single-precision instructions compute in double precision and round the result.
inline double RoundToSingle(double value) { return static_cast<float>(value); }

// What is too large gives the highest integer, what is too low and what is no number the lowest.
inline int32_t TruncateToWord(double value) {
  if (value >= 0x1p31) return INT32_MAX;
  return value > -0x1p31 ? static_cast<int32_t>(value) : INT32_MIN;
}

inline int64_t TruncateToDoubleword(double value) {
  if (value >= 0x1p63) return INT64_MAX;
  return value > -0x1p63 ? static_cast<int64_t>(value) : INT64_MIN;
}

}  // namespace zub::guest
