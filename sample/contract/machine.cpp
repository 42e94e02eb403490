// What a program does with the machine itself: atomic updates, sections without interrupts, device
// registers, the clock, traps, jumps out of nested calls.

#include "contract/functions.h"

namespace zub::guest {

// unsigned Increment(unsigned* counter): atomically; the new value.
ZUB_GUEST_FUNCTION(zub_Increment) {
  uint32_t reserved;
  do {
    reserved = LoadReserved<uint32_t>(ctx, base, ctx.r3.u32);
    ctx.r11.u64 = ByteSwap(reserved);
    ctx.r11.s64 += 1;
  } while (!StoreConditional(ctx, base, ctx.r3.u32, reserved, ctx.r11.u32));
  ctx.r3.u64 = ctx.r11.u64;
}

// void CountInSection(unsigned* counter): an ordinary increment, with interrupts disabled.
ZUB_GUEST_FUNCTION(zub_CountInSection) {
  ctx.r10.u64 = ReadGuestMsr();
  DisableGuestInterrupts(ctx);
  ctx.r11.u64 = Load<uint32_t>(base, ctx.r3.u32);
  ctx.r11.s64 += 1;
  Store<uint32_t>(base, ctx.r3.u32, ctx.r11.u32);
  RestoreGuestInterrupts(ctx, ctx.r10.u64);
}

// unsigned ExchangeRegister(unsigned* device_register, unsigned value): the value before.
ZUB_GUEST_FUNCTION(zub_ExchangeRegister) {
  ctx.r11.u64 = LoadWordOrDevice(base, ctx.r3.u32);
  StoreWordOrDevice(base, ctx.r3.u32, ctx.r4.u32);
  ctx.r3.u64 = ctx.r11.u64;
}

// void SendWords(unsigned* device_register, const unsigned* words, size_t count)
ZUB_GUEST_FUNCTION(zub_SendWords) {
  ctx.ctr.u64 = ctx.r5.u64;
  do {
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r4.u32);
    ctx.r4.s64 += 4;
    Store<uint32_t>(base, ctx.r3.u32, ctx.r11.u32);
  } while (--ctx.ctr.u32 != 0);
}

// uint64_t ReadClock()
ZUB_GUEST_FUNCTION(zub_ReadClock) { ctx.r3.u64 = ReadTimeBase(); }

// int Divide(int a, int b): traps when b is 0.
ZUB_GUEST_FUNCTION(zub_Divide) {
  if (ctx.r4.s32 == 0) ppc_trap(ctx, base, 22);
  ctx.r3.s64 = Divide(ctx.r3.s32, ctx.r4.s32);
}

// int Try(void (*function)(jmp_buf buffer, int argument), int argument): the value that the
// function threw, or 0.
ZUB_GUEST_FUNCTION(zub_Try) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C04D8;
  zub_SaveRegisters30(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x200, ctx.r1.u32);
  ctx.r1.u32 -= 0x200;
  ctx.r31.u64 = ctx.r3.u64;
  ctx.r30.u64 = ctx.r4.u64;
  ctx.r3.s64 = ctx.r1.s64 + 0x60;
  ctx.lr = 0x820C04F0;
  {
    GuestJumpSite site(ctx);
    site.Return(ctx, _setjmp(site.host_buffer()));
  }
  if (ctx.cr[0].eq) {
    ctx.r3.s64 = ctx.r1.s64 + 0x60;
    ctx.r4.u64 = ctx.r30.u64;
    ctx.ctr.u64 = ctx.r31.u64;
    ctx.lr = 0x820C050C;
    IndirectTarget(kImage, ctx, base)(ctx, base);
    ctx.r3.s64 = 0;
  }
  ctx.r1.u64 += 0x200;
  zub_RestoreRegisters30(ctx, base);
}

// void Throw(jmp_buf buffer, int depth): from that many calls further down.
ZUB_GUEST_FUNCTION(zub_Throw) {
  ctx.r12.u64 = ctx.lr;
  Store<uint32_t>(base, ctx.r1.u32 - 8, ctx.r12.u32);
  Store<uint32_t>(base, ctx.r1.u32 - 0x60, ctx.r1.u32);
  ctx.r1.u32 -= 0x60;
  ctx.cr[0] = Compare(ctx, ctx.r4.s32, 0);
  if (ctx.cr[0].eq) {
    ctx.r4.s64 = 77;
    ctx.lr = 0x820C0568;
    __imp__zub_longjmp(ctx, base);
  }
  ctx.r4.s64 -= 1;
  ctx.lr = 0x820C0570;
  zub_Throw(ctx, base);
  ctx.r1.u64 += 0x60;
  ctx.r12.u64 = Load<uint32_t>(base, ctx.r1.u32 - 8);
  ctx.lr = ctx.r12.u64;
}

}  // namespace zub::guest
