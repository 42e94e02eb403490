// The routines that larger functions save and restore their registers with. Each entry goes on into
// the next one. A frame's registers lie below the caller's stack pointer: r31 at -0x10, r30 at
// -0x18 and so on, and the return address, which the function has copied to r12, at -8.

#include "contract/functions.h"

namespace zub::guest {

ZUB_GUEST_FUNCTION(zub_SaveRegisters29) {
  Store<uint64_t>(base, ctx.r1.u32 - 0x20, ctx.r29.u64);
  return zub_SaveRegisters30(ctx, base);
}

ZUB_GUEST_FUNCTION(zub_SaveRegisters30) {
  Store<uint64_t>(base, ctx.r1.u32 - 0x18, ctx.r30.u64);
  return zub_SaveRegisters31(ctx, base);
}

ZUB_GUEST_FUNCTION(zub_SaveRegisters31) {
  Store<uint64_t>(base, ctx.r1.u32 - 0x10, ctx.r31.u64);
  Store<uint32_t>(base, ctx.r1.u32 - 8, ctx.r12.u32);
}

ZUB_GUEST_FUNCTION(zub_RestoreRegisters29) {
  ctx.r29.u64 = Load<uint64_t>(base, ctx.r1.u32 - 0x20);
  return zub_RestoreRegisters30(ctx, base);
}

ZUB_GUEST_FUNCTION(zub_RestoreRegisters30) {
  ctx.r30.u64 = Load<uint64_t>(base, ctx.r1.u32 - 0x18);
  return zub_RestoreRegisters31(ctx, base);
}

ZUB_GUEST_FUNCTION(zub_RestoreRegisters31) {
  ctx.r31.u64 = Load<uint64_t>(base, ctx.r1.u32 - 0x10);
  ctx.r12.u64 = Load<uint32_t>(base, ctx.r1.u32 - 8);
  ctx.lr = ctx.r12.u64;
}

}  // namespace zub::guest
