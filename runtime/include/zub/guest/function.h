// How recompiled functions are defined, and how they reach one another.
//
// A function's body is __imp__<symbol>; <symbol> is a weak second name of it. All calls and the
// function table use <symbol>, so a title replaces a guest function by defining <symbol> itself and
// still reaches the body by its own name (zub/guest/override.h).
//
//   direct call     ctx.lr = 0x820C0014; zub_Step(ctx, base);
//   tail branch     return zub_Step(ctx, base);
//   indirect call   ctx.lr = 0x820C0014; IndirectTarget(kImage, ctx, base)(ctx, base);
//   return          return;
//
// Tail branches have to be host jumps, because guests loop through them. The compiler makes them so
// as long as it optimises and no address of a local variable leaves the function.
#pragma once

#include <cstdint>

#include "zub/guest/host_services.h"
#include "zub/guest/ppc_context.h"
#include "zub/memory/function_table.h"

// Guest memory never holds the context: knowing that, the compiler keeps guest registers in host
// registers across guest loads.
#define ZUB_GUEST_FUNCTION(symbol)                                                            \
  extern "C" ::zub::guest::GuestFunction __imp__##symbol;                                     \
  extern "C" [[gnu::weak, gnu::alias("__imp__" #symbol)]] ::zub::guest::GuestFunction symbol; \
  extern "C" void __imp__##symbol([[maybe_unused]] PPCContext& __restrict ctx,                \
                                  [[maybe_unused]] uint8_t* __restrict base)

namespace zub::guest {

// For declarations: extern "C" GuestFunction zub_Step;
using GuestFunction = void(PPCContext& ctx, uint8_t* base);

// Where an image lies. Its recompiled functions are compiled with these numbers.
struct ImageLayout {
  uint32_t code_base;
  uint32_t code_size;
  uint32_t image_base;
  uint32_t image_size;
};

// The function at the guest address in CTR.
inline RecompiledFunction IndirectTarget(const ImageLayout& image, PPCContext& ctx, uint8_t* base) {
  const uint32_t target = ctx.ctr.u32;
  const uint32_t offset = target - image.code_base;
  if (offset < image.code_size + runtime::kThunkReserve) [[likely]] {
    const uint32_t entry = image.image_base + image.image_size + 2 * offset;
    const auto function = *reinterpret_cast<RecompiledFunction volatile*>(base + entry);
    if (function) [[likely]]
      return function;
  }
  ctx.indirect_target = target;
  return CallIndirectTarget;
}

}  // namespace zub::guest
