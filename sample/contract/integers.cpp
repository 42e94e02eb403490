// Integer work: carries, rotates, loops, recursion, a jump table, calls through pointers.

#include "contract/functions.h"
#include "sample/data.h"

namespace zub::guest {

// int Add(int a, int b)
ZUB_GUEST_FUNCTION(zub_Add) { ctx.r3.u64 += ctx.r4.u64; }

// int Subtract(int a, int b)
ZUB_GUEST_FUNCTION(zub_Subtract) { ctx.r3.u64 -= ctx.r4.u64; }

// int Multiply(int a, int b)
ZUB_GUEST_FUNCTION(zub_Multiply) { ctx.r3.s64 = int64_t{ctx.r3.s32} * ctx.r4.s32; }

// int Apply(unsigned operation, int a, int b): a switch, whose cases branch to the functions.
ZUB_GUEST_FUNCTION(zub_Apply) {
  ctx.r11.u64 = ctx.r3.u64;
  ctx.r3.u64 = ctx.r4.u64;
  ctx.r4.u64 = ctx.r5.u64;
  ctx.cr[6] = Compare(ctx, ctx.r11.u32, 2u);
  if (ctx.cr[6].gt) {
    ctx.r3.s64 = 0;
    return;
  }
  ctx.r12.s64 = Immediate(sample::kOperationTable);
  ctx.r0.u64 = RotateWord(ctx.r11.u32, 2) & BitMask(32, 61);
  ctx.r0.u64 = Load<uint32_t>(base, ctx.r12.u32 + ctx.r0.u32);
  ctx.ctr.u64 = ctx.r0.u64;
  switch (ctx.r11.u32) {
    case 0:
      return zub_Add(ctx, base);
    case 1:
      return zub_Subtract(ctx, base);
    case 2:
      return zub_Multiply(ctx, base);
    default:
      __builtin_unreachable();
  }
}

// bool IsEven(unsigned n) and IsOdd: a loop made of tail branches.
ZUB_GUEST_FUNCTION(zub_IsEven) {
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  if (ctx.cr[0].eq) {
    ctx.r3.s64 = 1;
    return;
  }
  ctx.r3.s64 -= 1;
  return zub_IsOdd(ctx, base);
}

ZUB_GUEST_FUNCTION(zub_IsOdd) {
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  if (ctx.cr[0].eq) return;
  ctx.r3.s64 -= 1;
  return zub_IsEven(ctx, base);
}

// unsigned Fibonacci(int n)
ZUB_GUEST_FUNCTION(zub_Fibonacci) {
  ctx.r12.u64 = ctx.lr;
  Store<uint32_t>(base, ctx.r1.u32 - 8, ctx.r12.u32);
  Store<uint64_t>(base, ctx.r1.u32 - 0x18, ctx.r30.u64);
  Store<uint64_t>(base, ctx.r1.u32 - 0x10, ctx.r31.u64);
  Store<uint32_t>(base, ctx.r1.u32 - 0x70, ctx.r1.u32);
  ctx.r1.u32 -= 0x70;
  ctx.r31.u64 = ctx.r3.u64;
  ctx.cr[6] = Compare(ctx, ctx.r31.s32, 2);
  if (!ctx.cr[6].lt) {
    ctx.r3.s64 = ctx.r31.s64 - 1;
    ctx.lr = 0x820C00EC;
    zub_Fibonacci(ctx, base);
    ctx.r30.u64 = ctx.r3.u64;
    ctx.r3.s64 = ctx.r31.s64 - 2;
    ctx.lr = 0x820C00F8;
    zub_Fibonacci(ctx, base);
    ctx.r3.u64 += ctx.r30.u64;
  }
  ctx.r1.u64 += 0x70;
  ctx.r12.u64 = Load<uint32_t>(base, ctx.r1.u32 - 8);
  ctx.lr = ctx.r12.u64;
  ctx.r30.u64 = Load<uint64_t>(base, ctx.r1.u32 - 0x18);
  ctx.r31.u64 = Load<uint64_t>(base, ctx.r1.u32 - 0x10);
}

// void AddWide(uint64_t* sum, const uint64_t* a, const uint64_t* b): word by word, with carry.
ZUB_GUEST_FUNCTION(zub_AddWide) {
  ctx.r11.u64 = Load<uint32_t>(base, ctx.r4.u32 + 4);
  ctx.r10.u64 = Load<uint32_t>(base, ctx.r5.u32 + 4);
  ctx.r11.u64 = AddCarrying(ctx, ctx.r11.u64, ctx.r10.u64, 0);
  Store<uint32_t>(base, ctx.r3.u32 + 4, ctx.r11.u32);
  ctx.r11.u64 = Load<uint32_t>(base, ctx.r4.u32);
  ctx.r10.u64 = Load<uint32_t>(base, ctx.r5.u32);
  ctx.r11.u64 = AddCarrying(ctx, ctx.r11.u64, ctx.r10.u64, ctx.xer.ca);
  Store<uint32_t>(base, ctx.r3.u32, ctx.r11.u32);
}

// unsigned Hash(const char* text): rotates by five and mixes a letter in, up to the terminator.
ZUB_GUEST_FUNCTION(zub_Hash) {
  ctx.r11.u64 = ctx.r3.u64;
  ctx.r3.s64 = 0;
  for (;;) {
    ctx.r10.u64 = Load<uint8_t>(base, ctx.r11.u32);
    ctx.cr[0] = Compare(ctx, ctx.r10.s32, 0);
    if (ctx.cr[0].eq) return;
    ctx.r11.s64 += 1;
    ctx.r3.u64 = RotateWord(ctx.r3.u32, 5) & BitMask(32, 63);
    ctx.r3.u64 ^= ctx.r10.u64;
  }
}

// int CompareWords(int a, int b)
ZUB_GUEST_FUNCTION(zub_CompareWords) {
  ctx.cr[6] = Compare(ctx, ctx.r3.s32, ctx.r4.s32);
  ctx.r3.s64 = 1;
  if (ctx.cr[6].gt) return;
  ctx.r3.s64 = 0;
  if (ctx.cr[6].eq) return;
  ctx.r3.s64 = -1;
}

// void Sort(int* begin, int* end, int (*compare)(int, int)): by insertion.
ZUB_GUEST_FUNCTION(zub_Sort) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C01C8;
  zub_SaveRegisters29(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x90, ctx.r1.u32);
  ctx.r1.u32 -= 0x90;
  // The frame keeps the arguments; r31 walks, r30 is the place before the gap, r29 the value.
  Store<uint32_t>(base, ctx.r1.u32 + 0xA4, ctx.r3.u32);
  Store<uint32_t>(base, ctx.r1.u32 + 0xAC, ctx.r4.u32);
  Store<uint32_t>(base, ctx.r1.u32 + 0xB4, ctx.r5.u32);
  ctx.r31.u64 = ctx.r3.u64;
  for (;;) {
    ctx.r31.s64 += 4;
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0xAC);
    ctx.cr[6] = Compare(ctx, ctx.r31.u32, ctx.r11.u32);
    if (!ctx.cr[6].lt) break;
    ctx.r29.u64 = Load<uint32_t>(base, ctx.r31.u32);
    ctx.r30.s64 = ctx.r31.s64 - 4;
    for (;;) {
      ctx.r11.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0xA4);
      ctx.cr[6] = Compare(ctx, ctx.r30.u32, ctx.r11.u32);
      if (ctx.cr[6].lt) break;
      ctx.r3.u64 = Load<uint32_t>(base, ctx.r30.u32);
      ctx.r4.u64 = ctx.r29.u64;
      ctx.r11.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0xB4);
      ctx.ctr.u64 = ctx.r11.u64;
      ctx.lr = 0x820C0224;
      IndirectTarget(kImage, ctx, base)(ctx, base);
      ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
      if (!ctx.cr[0].gt) break;
      ctx.r11.u64 = Load<uint32_t>(base, ctx.r30.u32);
      Store<uint32_t>(base, ctx.r30.u32 + 4, ctx.r11.u32);
      ctx.r30.s64 -= 4;
    }
    Store<uint32_t>(base, ctx.r30.u32 + 4, ctx.r29.u32);
  }
  ctx.r1.u64 += 0x90;
  return zub_RestoreRegisters29(ctx, base);
}

// void CopyBytes(char* to, const char* from, size_t count)
ZUB_GUEST_FUNCTION(zub_CopyBytes) {
  ctx.cr[0] = Compare(ctx, ctx.r5.s32, 0);
  if (ctx.cr[0].eq) return;
  ctx.ctr.u64 = ctx.r5.u64;
  do {
    ctx.r11.u64 = Load<uint8_t>(base, ctx.r4.u32);
    ctx.r4.s64 += 1;
    Store<uint8_t>(base, ctx.r3.u32, ctx.r11.u8);
    ctx.r3.s64 += 1;
  } while (--ctx.ctr.u32 != 0);
}

// void ClearLines(void* begin, size_t count): cache lines of 128 bytes.
ZUB_GUEST_FUNCTION(zub_ClearLines) {
  ctx.ctr.u64 = ctx.r4.u64;
  do {
    ZeroCacheBlock<128>(base, ctx.r3.u32);
    ctx.r3.s64 += 128;
  } while (--ctx.ctr.u32 != 0);
}

}  // namespace zub::guest
