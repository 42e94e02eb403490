// The helpers that recompiled instructions are written with.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "captured_log.h"
#include "zub/guest/recompiled.h"

namespace zub::guest {
namespace {

using testing::Each;
using testing::ElementsAre;

constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

// The order is less, greater, equal, and last the bit that integer compares take from xer.so and
// float compares set for unordered operands.
std::vector<int> Bits(const PPCConditionField& field) {
  return {field.lt, field.gt, field.eq, field.so};
}

// Every byte of memory_ starts out as its own index, so a loaded value tells which addresses it
// came from. The control register is set in the context and in the processor alike, since the mode
// helpers work with both, and is put back afterwards so that no mode leaks into the next test.
class InstructionTest : public testing::Test {
 protected:
  InstructionTest() {
    for (int i = 0; i < 256; ++i) memory_[i] = static_cast<uint8_t>(i);
    ctx_.mxcsr = 0x1F80;
    _mm_setcsr(ctx_.mxcsr);
  }
  ~InstructionTest() override { _mm_setcsr(0x1F80); }

  alignas(128) uint8_t memory_[256];
  uint8_t* const base_ = memory_;
  PPCContext ctx_{};
};

TEST_F(InstructionTest, AddressesAboveTheLastViewLieOnePageHigher) {
  EXPECT_EQ(HostAddress(base_, 0xDFFFFFFF) - base_, 0xDFFFFFFF);
  // From 0xE0000000 on, 0x1000 is added, so the last address ends up beyond 32 bits. The pointers
  // are only subtracted and not read through; memory_ is far smaller.
  EXPECT_EQ(HostAddress(base_, 0xE0000000) - base_, 0xE0001000);
  EXPECT_EQ(HostAddress(base_, 0xFFFFFFFF) - base_, 0x100000FFF);
  EXPECT_FALSE(IsDeviceAddress(0x7EFFFFFC));
  EXPECT_TRUE(IsDeviceAddress(0x7F000000));
  EXPECT_TRUE(IsDeviceAddress(0x7FFFFFFC));
  EXPECT_FALSE(IsDeviceAddress(0x80000000));
}

TEST_F(InstructionTest, LoadsAndStoresAreBigEndianAtAnyAlignment) {
  EXPECT_EQ(Load<uint8_t>(base_, 0xF0), 0xF0);
  EXPECT_EQ(Load<uint16_t>(base_, 0xF1), 0xF1F2);
  EXPECT_EQ(Load<int16_t>(base_, 0xF1), static_cast<int16_t>(0xF1F2));
  EXPECT_EQ(Load<uint32_t>(base_, 0x11), 0x11121314u);
  EXPECT_EQ(Load<uint64_t>(base_, 0x11), 0x1112131415161718u);

  Store<uint32_t>(base_, 1, 0xA1A2A3A4);
  // The neighbours 0 and 5 show that exactly four bytes were written.
  EXPECT_THAT(std::vector(base_, base_ + 6), ElementsAre(0, 0xA1, 0xA2, 0xA3, 0xA4, 5));
  StoreSingle(base_, 8, 1.5);
  // The double is narrowed to a single first: 1.5 is 0x3FC00000.
  EXPECT_THAT(std::vector(base_ + 8, base_ + 12), ElementsAre(0x3F, 0xC0, 0, 0));
  EXPECT_EQ(LoadSingle(base_, 8), 1.5);
  StoreDouble(base_, 9, -0.1);
  EXPECT_EQ(LoadDouble(base_, 9), -0.1);

  // The address is rounded down to its block: 0x5F clears 0x40 to 0x5F, and below, 0x83 with 128
  // bytes clears 0x80 to 0xFF. The bytes just outside must keep their index.
  ZeroCacheBlock<32>(base_, 0x5F);
  EXPECT_THAT(std::vector(base_ + 0x3F, base_ + 0x41), ElementsAre(0x3F, 0));
  EXPECT_THAT(std::vector(base_ + 0x5F, base_ + 0x61), ElementsAre(0, 0x60));
  ZeroCacheBlock<128>(base_, 0x83);
  EXPECT_THAT(std::vector(base_ + 0x7F, base_ + 0x81), ElementsAre(0x7F, 0));
  EXPECT_EQ(base_[0xFF], 0);
}

TEST_F(InstructionTest, ComparesLookAtTheirWidthAndSign) {
  ctx_.xer.so = 1;
  // The low words are equal and the upper ones differ. As a signed word r3 is negative, as a
  // doubleword it is positive, and as unsigned words the two registers match.
  ctx_.r3.u64 = 0x0000000080000000;
  ctx_.r4.u64 = 0xFFFFFFFF80000000;
  EXPECT_THAT(Bits(Compare(ctx_, ctx_.r3.s32, 0)), ElementsAre(1, 0, 0, 1));
  EXPECT_THAT(Bits(Compare(ctx_, ctx_.r3.s64, int64_t{0})), ElementsAre(0, 1, 0, 1));
  EXPECT_THAT(Bits(Compare(ctx_, ctx_.r3.u32, ctx_.r4.u32)), ElementsAre(0, 0, 1, 1));
  EXPECT_THAT(Bits(CompareFloat(1, 2)), ElementsAre(1, 0, 0, 0));
  EXPECT_THAT(Bits(CompareFloat(kNan, 2)), ElementsAre(0, 0, 0, 1));

  // Each hexadecimal digit is one field, with field 0 on top: 8 is less, 1 is the summary bit. The
  // mask has one bit per field in the same order, so 0x40 below replaces field 1 alone and gives
  // 0x8F000001.
  SetConditionRegister(ctx_, 0x80000001, 0xFF);
  EXPECT_THAT(Bits(ctx_.cr[0]), ElementsAre(1, 0, 0, 0));
  EXPECT_THAT(Bits(ctx_.cr[7]), ElementsAre(0, 0, 0, 1));
  SetConditionRegister(ctx_, 0xFFFFFFFF, 0x40);
  EXPECT_EQ(ConditionRegister(ctx_), 0x8F000001);
  SetFixedPointExceptions(ctx_, 0xA0000000);
  EXPECT_EQ(FixedPointExceptions(ctx_), 0xA0000000);
}

TEST_F(InstructionTest, CarriesAreThoseOfTheLowWord) {
  // The sum has 64 bits, but the carry is the one out of bit 31. In the first row the whole sum
  // wraps around while the low words, 0 + 0xFFFFFFFF, carry nothing. A subtraction is the
  // complement plus the other operand plus a carry of one.
  const struct {
    uint64_t a, b;
    uint8_t carry_in;
    uint64_t sum;
    int carry;
  } sums[] = {
      {0x100000000, ~uint64_t{0}, 0, 0xFFFFFFFF, 0},  // addic -1
      {1, ~uint64_t{0}, 0, 0, 1},
      {~uint64_t{0}, 0, 1, 0, 1},                     // subfic 0, from 0
      {~uint64_t{0x100}, 0x100, 1, 0, 1},             // subfic 0x100, from 0x100
      {~uint64_t{0x101}, 0x100, 1, ~uint64_t{0}, 0},  // ... from 0x101
      {0xFFFFFFFF, 0xFFFFFFFF, 1, 0x1FFFFFFFF, 1},
  };
  for (const auto& sum : sums) {
    EXPECT_EQ(AddCarrying(ctx_, sum.a, sum.b, sum.carry_in), sum.sum);
    EXPECT_EQ(ctx_.xer.ca, sum.carry) << sum.a << " + " << sum.b;
  }

  // The carry is set when a negative value loses one bits. -63 ends in 000001 and loses a one,
  // while -64 loses only zeros. 63 loses ones too but is positive. Amounts beyond 31 leave nothing
  // but the sign.
  const struct {
    int32_t value;
    uint32_t amount;
    int64_t result;
    int carry;
  } shifts[] = {{-63, 6, -1, 1}, {-64, 6, -1, 0}, {63, 6, 0, 0}, {-1, 40, -1, 1}, {-5, 0, -5, 0}};
  for (const auto& shift : shifts) {
    EXPECT_EQ(ShiftRightAlgebraic(ctx_, shift.value, shift.amount), shift.result);
    EXPECT_EQ(ctx_.xer.ca, shift.carry) << shift.value << " >> " << shift.amount;
  }
}

TEST_F(InstructionTest, DivisionsNeverTrap) {
  EXPECT_EQ(Divide(-7, 2), -3);
  // The true quotient does not fit, and the x86 division instruction would raise an exception for
  // it, as for a zero divisor. The helper gives the dividend here and 0 for division by zero.
  EXPECT_EQ(Divide(INT32_MIN, -1), INT32_MIN);
  EXPECT_EQ(Divide(INT64_MIN, int64_t{-1}), INT64_MIN);
  EXPECT_EQ(Divide(7u, ~0u), 0u);
  EXPECT_EQ(Divide(7, 0), 0);
}

TEST_F(InstructionTest, RotatesAndMasksCoverTheUpperWordWhenTheyWrapAround) {
  // Bits are numbered from the most significant one, so 32 to 63 is the low word. Word
  // instructions number theirs 0 to 31, hence the + 32 below.
  EXPECT_EQ(BitMask(32, 63), 0xFFFFFFFFu);
  EXPECT_EQ(BitMask(0, 0), uint64_t{1} << 63);
  EXPECT_EQ(RotateWord(0x12345678, 8) & BitMask(24 + 32, 31 + 32), 0x12u);
  // The rotated word 0x34567812 stands in both halves. A mask from 56 round to 39 keeps the last
  // byte, the whole upper word and the first byte of the lower one.
  EXPECT_EQ(RotateWord(0x12345678, 8) & BitMask(24 + 32, 7 + 32), 0x3456781234000012u);
  // Bits under the mask come from the second value, the others from the first.
  EXPECT_EQ(InsertBits(0xFFFFFFFF, 0, 0xFF00), 0xFFFF00FFu);
}

TEST_F(InstructionTest, FloatingPointModesFollowTheContext) {
  // Volatile, so that the products are computed at run time in the mode then in force instead of
  // by the compiler.
  const volatile double tiny = 0x1p-1070;
  const volatile float tiny_single = 0x1p-140f;
  const volatile float three = 3;
  EnsureVectorFpMode(ctx_);
  // 0x9FC0 is the default 0x1F80 plus the bits that flush denormal results and treat denormal
  // operands as zero. The low six bits are sticky exception flags and are ignored.
  EXPECT_EQ(_mm_getcsr() & ~0x3Fu, 0x9FC0u);
  // Must be computed before the switch to scalar mode, which keeps denormals.
  const float flushed = tiny_single * three;
  EnsureScalarFpMode(ctx_);
  const double kept = tiny * three;
  EXPECT_EQ(flushed, 0);
  EXPECT_GT(kept, 0);
  EXPECT_EQ(ctx_.mxcsr & ~0x3Fu, 0x1F80u);

  // The guest numbers its modes nearest, toward zero, up, down; the host's two bits order the last
  // three differently.
  const uint32_t host_rounding[] = {0x0000, 0x6000, 0x4000, 0x2000};
  for (uint32_t mode = 0; mode < 4; ++mode) {
    // The higher bits are set as well, to show that they neither disturb the host's mode nor are
    // read back.
    WriteFloatingPointStatus(ctx_, 0xFFFFFFF8 | mode);
    EXPECT_EQ(_mm_getcsr() & 0xFFC0, 0x1F80 | host_rounding[mode]);
    EXPECT_EQ(ReadFloatingPointStatus(ctx_), mode);
  }
}

TEST_F(InstructionTest, ConversionsToIntegersSaturate) {
  EXPECT_EQ(TruncateToWord(-1.9), -1);
  EXPECT_EQ(TruncateToWord(3e9), INT32_MAX);
  EXPECT_EQ(TruncateToWord(-3e9), INT32_MIN);
  // Not a number gives the minimum, while too large a number gives the maximum.
  EXPECT_EQ(TruncateToWord(kNan), INT32_MIN);
  EXPECT_EQ(TruncateToDoubleword(0x1p63), INT64_MAX);
  EXPECT_EQ(TruncateToDoubleword(-0x1p64), INT64_MIN);
  EXPECT_EQ(TruncateToDoubleword(kNan), INT64_MIN);
  // The exact product is 1 - 2^-104. Rounding it before the addition would make it 1 and the
  // result 0, so this needs a fused operation.
  EXPECT_EQ(MultiplyAdd(1 + 0x1p-52, 1 - 0x1p-52, -1.0), -0x1p-104);
  EXPECT_EQ(RoundToSingle(1 + 0x1p-30), 1);
}

// The register's guest bytes, first to last.
std::vector<int> GuestBytes(__m128i value) {
  PPCVector vector;
  vector.m128i = value;
  // The guest's first byte is the last one of the host's register, so the bytes are read
  // backwards.
  return {std::rbegin(vector.u8), std::rend(vector.u8)};
}

TEST_F(InstructionTest, VectorsKeepTheGuestsOrder) {
  std::vector<int> expected(16);
  for (int i = 0; i < 16; ++i) expected[i] = 0x20 + i;
  // The address is rounded down to 16 bytes, so 0x28 loads from 0x20.
  EXPECT_EQ(GuestBytes(LoadVector(base_, 0x28)), expected);

  // An unaligned load is made of two halves.
  for (uint32_t offset = 0; offset < 16; ++offset) {
    for (int i = 0; i < 16; ++i) expected[i] = 0x20 + offset + i;
    // The left half holds the bytes from the address up to the next boundary, the right half the
    // rest, and the other bytes of each are zero, so they can be combined with an or. At offset 0
    // the right half is empty and must not touch memory, which the null base below proves.
    EXPECT_EQ(GuestBytes(_mm_or_si128(LoadVectorLeft(base_, 0x20 + offset),
                                      LoadVectorRight(base_, 0x30 + offset))),
              expected);
  }
  uint8_t* const nowhere = nullptr;
  EXPECT_THAT(GuestBytes(LoadVectorRight(nowhere, 0x30)), Each(0)) << "reads no memory";
  EXPECT_THAT(GuestBytes(LoadVectorLeft(base_, 0x2D)),
              ElementsAre(0x2D, 0x2E, 0x2F, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));

  PPCVector value;
  value.m128i = LoadVector(base_, 0x20);
  EXPECT_EQ(value.u32[3], 0x20212223u);
  StoreVector(base_, 0x4F, value.m128i);
  EXPECT_EQ(std::memcmp(base_ + 0x40, base_ + 0x20, 16), 0);
  // The address is rounded down to 0x64, and its place within the 16 bytes picks the element: the
  // second word, 0x24252627.
  StoreVectorWord(base_, 0x66, value);
  EXPECT_EQ(Load<uint32_t>(base_, 0x64), 0x24252627u);
  EXPECT_EQ(GuestBytes(Splat<1>(value.m128i))[12], 0x24);

  PPCVector selectors;
  // Only the low five bits of a selector count. Even places pick byte i of the first vector; odd
  // ones, such as 0xF1, act as 0x11 and pick byte 1 of the second.
  for (int i = 0; i < 16; ++i) selectors.u8[15 - i] = static_cast<uint8_t>(i % 2 ? 0xF0 | i : i);
  for (int i = 0; i < 16; ++i) expected[i] = (i % 2 ? 0x80 : 0x20) + i;
  EXPECT_EQ(GuestBytes(Permute(value.m128i, LoadVector(base_, 0x80), selectors.m128i)), expected);
}

TEST_F(InstructionTest, VectorArithmetic) {
  // All elements true sets the first bit, all false the third, and a mixture neither.
  EXPECT_THAT(Bits(CompareResult(_mm_set1_epi32(-1))), ElementsAre(1, 0, 0, 0));
  EXPECT_THAT(Bits(CompareResult(_mm_setzero_si128())), ElementsAre(0, 0, 1, 0));
  EXPECT_THAT(Bits(CompareResult(_mm_set_epi32(-1, 0, 0, 0))), ElementsAre(0, 0, 0, 0));

  // _mm_set_ps takes the highest element first, so the expected lists run the other way. The first
  // expected value keeps its 2^-40 only if the product is not rounded before the addition.
  const __m128 a = _mm_set_ps(1, 2, 4, 1 + 0x1p-20f);
  PPCVector result;
  result.m128 = MultiplyAdd(a, a, _mm_set1_ps(-1));
  EXPECT_THAT(result.f32, ElementsAre(0x1p-19f + 0x1p-40f, 15, 3, 0));
  result.m128 = ReciprocalSquareRoot(_mm_set_ps(1, 4, 16, 64));
  EXPECT_THAT(result.f32, ElementsAre(0.125f, 0.25f, 0.5f, 1));
  result.m128 = Log2(_mm_set_ps(1, 4, 16, 0.5f));
  EXPECT_THAT(result.f32, ElementsAre(-1, 4, 2, 0));

  const volatile float denormal = 0x1p-140f;
  EnsureVectorFpMode(ctx_);
  // In vector mode the denormal counts as zero, so the logarithm is minus infinity and not -140.
  result.m128 = Log2(_mm_set1_ps(denormal));
  EXPECT_THAT(result.f32, Each(-std::numeric_limits<float>::infinity()));
}

TEST_F(InstructionTest, AConditionalStoreNeedsTheReservedValue) {
  Store<uint32_t>(base_, 0, 1);
  const uint32_t reserved = LoadReserved<uint32_t>(ctx_, base_, 0);
  // The reserved value is kept as it lies in memory, unswapped, both in the return value and in
  // the context.
  EXPECT_EQ(ByteSwap(reserved), 1u);
  EXPECT_EQ(ctx_.reservation, 0x01000000u);

  Store<uint32_t>(base_, 0, 7);
  EXPECT_FALSE(StoreConditional(ctx_, base_, 0, reserved, 2));
  EXPECT_THAT(Bits(ctx_.cr[0]), ElementsAre(0, 0, 0, 0));
  EXPECT_EQ(Load<uint32_t>(base_, 0), 7u);

  Store<uint32_t>(base_, 0, 1);
  // Memory was written twice since the load, yet the store succeeds because the value is the
  // reserved one again. Only values are compared, not whether anyone wrote in between.
  EXPECT_TRUE(StoreConditional(ctx_, base_, 0, reserved, 2));
  EXPECT_THAT(Bits(ctx_.cr[0]), ElementsAre(0, 0, 1, 0));
  EXPECT_EQ(Load<uint32_t>(base_, 0), 2u);
}

TEST_F(InstructionTest, TrapsPrintOrWarnAndGoOn) {
  test::CapturedLog log;
  SetCategoryLevel(CpuLogCategory(), spdlog::level::debug);
  // The text is at address 'a' with length 3; since each byte holds its index, it reads "abc".
  ctx_.r3.u64 = 'a', ctx_.r4.u64 = 3;
  // Four traps but three lines: type 25 logs nothing, and each call returns so that the next one
  // runs.
  for (const uint16_t type : {20, 25, 22, 7}) ppc_trap(ctx_, base_, type);
  EXPECT_THAT(log.Take(),
              ElementsAre("(service trap) abc", "tw/td trap hit (type 22)", "Unknown trap type 7"));
}

}  // namespace
}  // namespace zub::guest
