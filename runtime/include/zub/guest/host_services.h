// What recompiled code calls in the runtime, besides the console's exports.
#pragma once

#include <cstdint>

#include "zub/guest/ppc_context.h"

namespace zub::guest {

// Device registers. A load that no device answers gives 0, a store that none takes is lost.
uint32_t LoadDevice(uint32_t address);
void StoreDevice(uint32_t address, uint32_t value);

uint64_t ReadTimeBase();

// Goes on where the context's indirect_target says, for targets that the image's own table does not
// hold. Being one more function to call, it costs the callers' ordinary path nothing.
void CallIndirectTarget(PPCContext& ctx, uint8_t* base);

// A trap instruction whose condition holds. The guest goes on behind it.
void ppc_trap(PPCContext& ctx, uint8_t* base, uint16_t type);

// Sections with interrupts disabled: mfmsr; mtmsrd r13; ... mtmsrd with what mfmsr gave.
//
// They hold the process-wide lock, so that neither the sections of other threads, of interrupt
// callbacks too, nor the kernel's own work come in between. They nest.
uint64_t ReadGuestMsr();  // 0x8000, or 0 inside a section of the calling thread
void DisableGuestInterrupts(PPCContext& ctx);
void RestoreGuestInterrupts(PPCContext& ctx, uint64_t saved_msr);

}  // namespace zub::guest
