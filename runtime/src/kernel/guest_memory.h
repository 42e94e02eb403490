// The title's memory, for exports that find more there than their arguments point to.
#pragma once

#include "zub/guest/guest_records.h"
#include "zub/guest/ppc_context.h"
#include "zub/memory/memory.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel {

inline memory::Memory& GuestMemory() { return *system::KernelState::Shared()->memory(); }

// The record of the thread that the registers belong to.
inline KPCR& CallingKpcr(const PPCContext& context) {
  return *GuestMemory().TranslateVirtual<KPCR>(context.r13.u32);
}

}  // namespace zub::kernel
