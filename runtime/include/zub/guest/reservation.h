// Atomic updates: a load that reserves and a store that happens only when the word still holds what
// the load read.
//
//   do {
//     reserved = LoadReserved<uint32_t>(ctx, base, ctx.r3.u32);
//     ctx.r11.u64 = ByteSwap(reserved) + 1;
//   } while (!StoreConditional(ctx, base, ctx.r3.u32, reserved, ctx.r11.u32));
#pragma once

#include "zub/guest/memory.h"
#include "zub/guest/ppc_context.h"

namespace zub::guest {

// The value as it stands in memory. T is uint32_t or uint64_t.
template <class T>
T LoadReserved(PPCContext& ctx, uint8_t* base, uint32_t address) {
  const T value = HostWord<T>(base, address);
  reinterpret_cast<T&>(ctx.reservation) = value;
  return value;
}

// Compares with the value that the function's own load read: a reservation that a callee made in
// between must not count.
template <class T>
bool StoreConditional(PPCContext& ctx, uint8_t* base, uint32_t address, T reserved,
                      std::type_identity_t<T> value) {
  const bool stored =
      __sync_bool_compare_and_swap(&HostWord<T>(base, address), reserved, ByteSwap(value));
  ctx.cr[0] = {0, 0, stored, ctx.xer.so};
  return stored;
}

}  // namespace zub::guest
