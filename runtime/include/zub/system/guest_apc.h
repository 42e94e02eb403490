// Asynchronous procedure calls as records in guest memory.
//
// A record is linked into one of the two lists of its thread's KTHREAD. XThread delivers and runs
// them down; these two operations are what the kernel's exports and XThread share.
#pragma once

#include <cstdint>

#include "zub/guest/guest_records.h"
#include "zub/guest/ppc_context.h"

namespace zub::kernel::xboxkrnl {

void InitializeGuestApc(KAPC* apc, uint32_t thread_address, uint32_t kernel_routine,
                        uint32_t rundown_routine, uint32_t normal_routine, uint32_t processor_mode,
                        uint32_t normal_context);

// False when the record is queued already or its thread takes none. `context` is the caller's. The
// thread is not woken.
bool InsertGuestApc(KAPC* apc, uint32_t system_argument1, uint32_t system_argument2,
                    uint32_t priority_increment, PPCContext& context);

}  // namespace zub::kernel::xboxkrnl
