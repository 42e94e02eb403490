// Condition fields, carries, rotates and the registers that hold them as a whole.
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

#include "zub/guest/ppc_context.h"

namespace zub::guest {

// T tells the instruction: ctx.cr[6] = Compare(ctx, ctx.r3.s32, 0) is a signed word compare. Record
// forms are compares of the result's low word with 0.
template <class T>
PPCConditionField Compare(const PPCContext& ctx, T a, T b) {
  return {b > a, a > b, a == b, ctx.xer.so};
}

// a + b + carry over all 64 bits; the carry flag is that of the low words. Every instruction that
// records a carry comes down to it:
//
//   addc, addic     a, b, 0          subfc, subfic   ~a, b, 1
//   adde            a, b, CA         subfe           ~a, b, CA
//   addze           a, 0, CA         subfze          ~a, 0, CA
inline uint64_t AddCarrying(PPCContext& ctx, uint64_t a, uint64_t b, uint8_t carry) {
  const uint64_t low = uint64_t{static_cast<uint32_t>(a)} + static_cast<uint32_t>(b) + carry;
  ctx.xer.ca = static_cast<uint8_t>(low >> 32);
  return a + b + carry;
}

// Where a quotient does not exist, the guest's division gives some value and goes on, and the
// host's would end the process.
template <class T>
T Divide(T dividend, T divisor) {
  if (divisor == 0) return 0;
  if (std::is_signed_v<T> && divisor == T(-1)) return static_cast<T>(uint64_t{0} - dividend);
  return dividend / divisor;
}

// An algebraic shift of a word by up to 63. The carry tells a negative value that lost one bits.
inline int64_t ShiftRightAlgebraic(PPCContext& ctx, int64_t value, uint32_t amount) {
  const uint64_t lost = value & ((uint64_t{1} << amount) - 1);
  ctx.xer.ca = value < 0 && lost != 0;
  return value >> amount;
}

// The bits `first` to `last` in the guest's numbering, where bit 0 is the highest. A mask whose end
// lies before its beginning wraps around.
constexpr uint64_t BitMask(uint32_t first, uint32_t last) {
  const uint64_t from_first = ~uint64_t{0} >> first;
  const uint64_t to_last = ~uint64_t{0} << (63 - last);
  return first <= last ? from_first & to_last : from_first | to_last;
}

// A rotated word stands in both halves, so that a mask that wraps around fills the upper one too:
// rlwinm is RotateWord(s, shift) & BitMask(first + 32, last + 32).
constexpr uint64_t RotateWord(uint32_t value, int amount) {
  const uint64_t word = std::rotl(value, amount);
  return word << 32 | word;
}

constexpr uint64_t InsertBits(uint64_t into, uint64_t bits, uint64_t mask) {
  return (into & ~mask) | (bits & mask);
}

// Each bit of `fields` selects a condition field, the highest the first.
inline void SetConditionRegister(PPCContext& ctx, uint32_t value, uint8_t fields) {
  for (uint32_t i = 0; i < 8; ++i) {
    const uint32_t bits = value >> (28 - 4 * i);
    const auto bit = [bits](int index) { return static_cast<uint8_t>(bits >> index & 1); };
    if (fields >> (7 - i) & 1) ctx.cr[i] = {bit(3), bit(2), bit(1), bit(0)};
  }
}

inline uint32_t ConditionRegister(const PPCContext& ctx) {
  uint32_t value = 0;
  for (const PPCConditionField& field : ctx.cr) {
    value = value << 4 | field.lt << 3 | field.gt << 2 | field.eq << 1 | field.so;
  }
  return value;
}

inline void SetFixedPointExceptions(PPCContext& ctx, uint32_t value) {
  ctx.xer.so = value >> 31 & 1;
  ctx.xer.ov = value >> 30 & 1;
  ctx.xer.ca = value >> 29 & 1;
}

inline uint32_t FixedPointExceptions(const PPCContext& ctx) {
  return uint32_t{ctx.xer.so} << 31 | uint32_t{ctx.xer.ov} << 30 | uint32_t{ctx.xer.ca} << 29;
}

}  // namespace zub::guest
