// The arguments of an overridden guest function. They have to be taken before its body runs.
#pragma once

#include <array>
#include <cstdint>

#include "zub/core/endian.h"
#include "zub/guest/ppc_context.h"
#include "zub/memory/guest_address.h"

namespace qx4::d3d9 {

// The arguments as words. A float takes up a place among them, but comes in a register of its own.
template <size_t kCount>
std::array<uint32_t, kCount> ArgumentsOf(const PPCContext& ctx, uint8_t* base) {
  constexpr size_t kRegisterCount = std::size(kArgumentRegisters);
  constexpr uint32_t kFirstOnStack = 0x54;
  constexpr uint32_t kStackSlotSize = 8;
  std::array<uint32_t, kCount> arguments;
  for (uint32_t i = 0; i < kCount; ++i) {
    arguments[i] =
        i < kRegisterCount
            ? (ctx.*kArgumentRegisters[i]).u32
            : zub::LoadBig<uint32_t>(zub::HostAddress(
                  base, ctx.r1.u32 + kFirstOnStack + kStackSlotSize * (i - kRegisterCount)));
  }
  return arguments;
}

}  // namespace qx4::d3d9
