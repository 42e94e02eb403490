// The table through which recompiled code calls indirectly: one for each guest module, in guest
// memory behind the module's image. Every guest instruction owns one host pointer, in host byte
// order, 0 when no function begins there.
#pragma once

#include <cstdint>

struct PPCContext;

// Everything that stands at a guest address: recompiled functions, export handlers, replacements.
// Results travel through the context and guest memory.
using RecompiledFunction = void (*)(PPCContext& context, uint8_t* base);

namespace zub::runtime {

// Code addresses behind the module's own, for functions that get their address at run time.
inline constexpr uint32_t kThunkReserve = 0x10000;

constexpr uint32_t FunctionTableSize(uint32_t code_size) { return 2 * (code_size + kThunkReserve); }

}  // namespace zub::runtime
