/*
 * Checks how ExportTrampoline carries arguments from a PPC context into a C++ function and its
 * result back into r3. TakeAll stores what it receives in the global seen, since the trampoline
 * takes its function as a template argument and hands back nothing but the context. ResultOf does
 * the same for functions without arguments, where only r3 matters.
 */
#include <gtest/gtest.h>

#include <vector>

#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"

namespace {

using zub::be_u32;
using zub::MappedPtr;
using zub::kernel::ExportTrampoline;

enum class Colour : uint32_t { kRed = 5 };

struct {
  uint32_t word;
  int32_t signed_word;
  uint64_t wide;
  bool flag;
  uint8_t byte;
  Colour colour;
  MappedPtr<be_u32> null;
  MappedPtr<be_u32> high;
  uint32_t ninth;
  MappedPtr<be_u32> tenth;
  uint64_t eleventh;
} seen;

// The context parameter uses up no register: word comes from r3 and signed_word from r4. The eight
// values up to high fill r3 to r10, and the last three come from the stack.
uint32_t TakeAll(uint32_t word, PPCContext& context, int32_t signed_word, uint64_t wide, bool flag,
                 uint8_t byte, Colour colour, MappedPtr<be_u32> null, MappedPtr<be_u32> high,
                 uint32_t ninth, MappedPtr<be_u32> tenth, uint64_t eleventh) {
  // Shows that the function works on the caller's context and not on a copy.
  context.r31.u64 = 31;
  seen = {word, signed_word, wide, flag, byte, colour, null, high, ninth, tenth, eleventh};
  return 0xC0000034;
}

TEST(ExportBinding, MarshalsRegistersThenStackSlots) {
  std::vector<uint8_t> memory(0x1000);
  // Stack arguments start at r1 + 0x50, here 0x150, in big-endian slots of 8 bytes. A 32-bit
  // parameter takes the low half of its slot, so ninth is 9.
  zub::StoreBig<uint64_t>(&memory[0x150], 0x1122334400000009);
  zub::StoreBig<uint64_t>(&memory[0x158], 0x100);
  zub::StoreBig<uint64_t>(&memory[0x160], 0x1122334455667788);
  PPCContext context = {};
  context.r1.u64 = 0x100;
  context.r3.u64 = 0x100000005;
  context.r4.u64 = 0xFFFFFFFF;
  context.r5.u64 = 0x1122334455667788;
  // Only bits above the low 32 are set, here and in r9, so the flag must be false and the pointer
  // null.
  context.r6.u64 = 0x100000000;
  context.r7.u64 = 0x1FF;
  context.r8.u64 = 5;
  context.r9.u64 = 0x700000000;
  context.r10.u64 = 0xE0001000;

  ExportTrampoline<TakeAll>(context, memory.data());
  EXPECT_EQ(context.r3.u64, 0xC0000034u);
  EXPECT_EQ(context.r31.u64, 31u);
  EXPECT_EQ(seen.word, 5u);
  EXPECT_EQ(seen.signed_word, -1);
  EXPECT_EQ(seen.wide, 0x1122334455667788u);
  EXPECT_FALSE(seen.flag);
  EXPECT_EQ(seen.byte, 0xFF);
  EXPECT_EQ(seen.colour, Colour::kRed);
  EXPECT_FALSE(seen.null);
  EXPECT_EQ(seen.high.guest_address(), 0xE0001000);
  // Guest addresses this high map 0x1000 further on: 0xE0001000 becomes base + 0xE0002000. That is
  // far outside the vector, so the pointer is compared but never followed.
  EXPECT_EQ(reinterpret_cast<uint8_t*>(seen.high.get()), memory.data() + 0xE0002000);
  EXPECT_EQ(seen.ninth, 9u);
  EXPECT_EQ(reinterpret_cast<uint8_t*>(seen.tenth.get()), memory.data() + 0x100);
  EXPECT_EQ(seen.eleventh, 0x1122334455667788u);
}

template <auto kImplementation>
uint64_t ResultOf() {
  PPCContext context = {};
  // A pattern in both halves shows which bits a result replaces. -1 is sign-extended to all 64
  // bits, Wide keeps only its low 32, and a void function leaves r3 alone.
  context.r3.u64 = 0x1111111122222222;
  ExportTrampoline<kImplementation>(context, nullptr);
  return context.r3.u64;
}

int32_t Negative() { return -1; }
bool True() { return true; }
uint64_t Wide() { return 0x300000002; }
void Nothing() {}

TEST(ExportBinding, PutsResultsIntoR3) {
  EXPECT_EQ(ResultOf<Negative>(), ~0ull);
  EXPECT_EQ(ResultOf<True>(), 1u);
  EXPECT_EQ(ResultOf<Wide>(), 2u);
  EXPECT_EQ(ResultOf<Nothing>(), 0x1111111122222222u);
}

}  // namespace
