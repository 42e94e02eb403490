// The title's memory, for exports that find more there than their arguments point to.
#pragma once

#include "zub/system/guest_records.h"
#include "zub/system/kernel_state.h"
#include "zub/system/memory.h"
#include "zub/system/ppc_context.h"

namespace zub::kernel {

inline memory::Memory& GuestMemory() { return *system::KernelState::Shared()->memory(); }

// The record of the thread that the registers belong to.
inline KPCR& CallingKpcr(const PPCContext& context) {
  return *GuestMemory().TranslateVirtual<KPCR>(context.r13.u32);
}

}  // namespace zub::kernel
