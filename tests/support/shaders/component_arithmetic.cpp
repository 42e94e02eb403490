/*
 * Works out what one shader instruction gives for one component, with sources and result as raw
 * 32-bit patterns. Compute handles moves and floating point, and hands other opcodes to
 * ComputeInteger, which hands what it does not know to ComputeBits; an opcode unknown there too
 * ends the process. Nothing is kept between calls. IsInteger has a list of its own, apart from
 * that chain.
 */
#include "component_arithmetic.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace shader_executor {
namespace {

using platform::shader::Opcode;

// True is all ones rather than 1, so a result can mask other bits: and-ing it with 0x3F800000
// gives 1.0 or 0.
uint32_t B(bool value) { return value ? kAllOnes : 0; }

uint32_t ToInt(float value) {
  // NaN and values out of range are dealt with before the cast, which is undefined for them in
  // C++.
  if (std::isnan(value)) return 0;
  if (value >= 2147483648.0f) return 0x7FFFFFFF;
  if (value <= -2147483648.0f) return 0x80000000;
  return static_cast<uint32_t>(static_cast<int32_t>(value));
}

uint32_t ToUint(float value) {
  // Written as a negation so that NaN is caught along with zero and the negatives.
  if (!(value > 0)) return 0;
  return value >= 4294967296.0f ? kAllOnes : static_cast<uint32_t>(value);
}

uint32_t ToHalf(float value) {
  // Values too large for a half become infinity: 70000 gives 0x7C00.
  const _Float16 half = static_cast<_Float16>(value);
  return std::bit_cast<uint16_t>(half);
}

float FromHalf(uint32_t bits) {
  return static_cast<float>(std::bit_cast<_Float16>(static_cast<uint16_t>(bits)));
}

// A width of 8 gives 0xFF. Only five bits count, so 32 acts as 0 and gives an empty mask.
uint32_t Mask(uint32_t width) { return (1u << (width & 31)) - 1; }

uint32_t ComputeBits(Opcode opcode, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  switch (opcode) {
    case Opcode::kAnd:
      return a & b;
    case Opcode::kOr:
      return a | b;
    case Opcode::kXor:
      return a ^ b;
    case Opcode::kNot:
      return ~a;
    case Opcode::kIShl:
      return a << (b & 31);
    case Opcode::kIShr:
      // The shift is signed and copies the top bit: 0x80000000 by 4 gives 0xF8000000.
      return I(a) >> (b & 31);
    case Opcode::kUShr:
      return a >> (b & 31);
    case Opcode::kUBfe:
      // `a` is the width and `b` the offset: 8 bits from bit 4 of 0xABC are 0xAB.
      return c >> (b & 31) & Mask(a);
    case Opcode::kIBfe: {
      const uint32_t field = (I(c) >> (b & 31)) & Mask(a);
      const uint32_t sign = (a & 31) ? 1u << ((a & 31) - 1) : 0;
      // Extends the field's top bit: for the 4-bit field 14, (14 ^ 8) - 8 is -2. With width 0,
      // both are 0.
      return (field ^ sign) - sign;
    }
    case Opcode::kBfi: {
      const uint32_t field = Mask(a) << (b & 31);
      // Puts the low `a` bits of `c` into `d` at bit `b`: width 4, offset 8, 0x5 into 0xFFFF gives
      // 0xF5FF.
      return (c << (b & 31) & field) | (d & ~field);
    }
    case Opcode::kBfRev: {
      uint32_t reversed = 0;
      for (int bit = 0; bit < 32; ++bit) reversed |= (a >> bit & 1) << (31 - bit);
      return reversed;
    }
    case Opcode::kFirstBitHi:
      // Counted from the top bit, so 1 gives 31.
      return a ? std::countl_zero(a) : kAllOnes;
    case Opcode::kFirstBitLo:
      return a ? std::countr_zero(a) : kAllOnes;
    default:
      std::fprintf(stderr, "shader executor: opcode %#x\n", static_cast<unsigned>(opcode));
      std::abort();
  }
}

uint32_t ComputeInteger(Opcode opcode, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  switch (opcode) {
    case Opcode::kIAdd:
      return a + b;
    case Opcode::kIMad:
    case Opcode::kUMad:
      // The low 32 bits are the same for signed and unsigned factors, so both opcodes share this.
      return a * b + c;
    case Opcode::kIEq:
      return B(a == b);
    case Opcode::kINe:
      return B(a != b);
    case Opcode::kILt:
      return B(I(a) < I(b));
    case Opcode::kIMax:
      return std::max(I(a), I(b));
    case Opcode::kIMin:
      return std::min(I(a), I(b));
    case Opcode::kULt:
      return B(a < b);
    case Opcode::kUGe:
      return B(a >= b);
    case Opcode::kUMax:
      return std::max(a, b);
    case Opcode::kUMin:
      return std::min(a, b);
    case Opcode::kFtoI:
      return ToInt(F(a));
    case Opcode::kFtoU:
      return ToUint(F(a));
    case Opcode::kItoF:
      return U(static_cast<float>(I(a)));
    case Opcode::kUtoF:
      return U(static_cast<float>(a));
    case Opcode::kF32toF16:
      return ToHalf(F(a));
    case Opcode::kF16toF32:
      return U(FromHalf(a));
    default:
      return ComputeBits(opcode, a, b, c, d);
  }
}

}  // namespace

uint32_t Compute(Opcode opcode, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  switch (opcode) {
    case Opcode::kMov:
      return a;
    case Opcode::kMovc:
      // Tests the bits, not the number: -0.0 is 0x80000000 and selects `b`.
      return a ? b : c;
    case Opcode::kAdd:
      return U(F(a) + F(b));
    case Opcode::kMul:
      return U(F(a) * F(b));
    case Opcode::kMad:
      return U(F(a) * F(b) + F(c));
    case Opcode::kDiv:
      return U(F(a) / F(b));
    case Opcode::kMin:
      // When one source is NaN, fmin and fmax return the other.
      return U(std::fmin(F(a), F(b)));
    case Opcode::kMax:
      return U(std::fmax(F(a), F(b)));
    case Opcode::kFrc:
      // Not negative for negative numbers either: -0.25 gives 0.75.
      return U(F(a) - std::floor(F(a)));
    case Opcode::kRoundNe:
      // Halves go to the even neighbour in the default rounding mode: 2.5 to 2, 3.5 to 4.
      return U(std::nearbyint(F(a)));
    case Opcode::kRoundNi:
      return U(std::floor(F(a)));
    case Opcode::kRoundZ:
      return U(std::trunc(F(a)));
    case Opcode::kExp:
      return U(std::exp2(F(a)));
    case Opcode::kLog:
      return U(std::log2(F(a)));
    case Opcode::kRcp:
      return U(1 / F(a));
    case Opcode::kRsq:
      return U(1 / std::sqrt(F(a)));
    case Opcode::kSqrt:
      return U(std::sqrt(F(a)));
    case Opcode::kEq:
      return B(F(a) == F(b));
    case Opcode::kNe:
      return B(F(a) != F(b));
    case Opcode::kLt:
      return B(F(a) < F(b));
    case Opcode::kGe:
      return B(F(a) >= F(b));
    default:
      return ComputeInteger(opcode, a, b, c, d);
  }
}

bool IsInteger(Opcode opcode) {
  switch (opcode) {
    case Opcode::kIAdd:
    case Opcode::kIMad:
    case Opcode::kUMad:
    case Opcode::kIEq:
    case Opcode::kINe:
    case Opcode::kILt:
    case Opcode::kIMax:
    case Opcode::kIMin:
    // Listed for its source, which is an integer although the result is not.
    case Opcode::kItoF:
      return true;
    default:
      return false;
  }
}

}  // namespace shader_executor
