// Lock words in guest memory: 0 when free, else the owner's KPCR address.
//
// Waiting yields the processor and has no end, and there is no recursion. The interrupt request
// level is bookkeeping in the KPCR that the context's r13 names; it blocks nothing on the host.
#pragma once

#include <cstdint>

#include "zub/core/endian.h"
#include "zub/system/ppc_context.h"

namespace zub::kernel::xboxkrnl {

// Raises the level to 2 first when asked to; the result is the level before, 0 when not raised.
uint8_t AcquireGuestSpinLock(PPCContext& context, be_u32* lock, bool raise_irql);

// Lowers the level only to 0 or 1: a previous level of 2 leaves it as it is.
void ReleaseGuestSpinLock(PPCContext& context, be_u32* lock, uint32_t previous_irql,
                          bool lower_irql);

}  // namespace zub::kernel::xboxkrnl
