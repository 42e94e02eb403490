// Events and waits for host code that acts on a guest thread's behalf: critical sections, sockets.
//
// They are what the exports of the same names do, with host pointers and host values. Timeouts are
// host-order counts of 100 ns, negative when relative; null waits for ever.
#pragma once

#include <cstdint>

#include "zub/core/status.h"
#include "zub/guest/guest_records.h"
#include "zub/kernel/mapped_ptr.h"

namespace zub::kernel::xboxkrnl {

// Stands for the event's state before, which is not kept. 0 when there is no event.
uint32_t KeSetEventImpl(DISPATCHER_HEADER* event, uint32_t priority_increment, uint32_t wait);
X_STATUS NtSetEventImpl(uint32_t handle, be_u32* out_previous_state);
X_STATUS NtClearEventImpl(uint32_t handle);

X_STATUS KeWaitForSingleObjectImpl(DISPATCHER_HEADER* object, uint32_t wait_reason,
                                   uint32_t processor_mode, uint32_t alertable,
                                   const int64_t* timeout);
X_STATUS NtWaitForMultipleObjectsExImpl(uint32_t count, const be_u32* handles, uint32_t wait_type,
                                        uint32_t wait_mode, uint32_t alertable,
                                        const int64_t* timeout);

}  // namespace zub::kernel::xboxkrnl
