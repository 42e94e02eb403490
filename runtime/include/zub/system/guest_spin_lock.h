// Lock words in guest memory: 0 when free, else the owner's KPCR address.
//
// Waiting has no end, and there is no recursion. Between two tries a waiter gives up GlobalMutex,
// which it has when the guest has disabled its interrupts: the owner may need it to go on. The
// interrupt request level is bookkeeping in the KPCR that the context's r13 names; it blocks
// nothing on the host.
#pragma once

#include <cstdint>

#include "zub/core/endian.h"
#include "zub/guest/ppc_context.h"

namespace zub::kernel::xboxkrnl {

// Raises the level to 2 first when asked to; the result is the level before, 0 when not raised.
uint8_t AcquireGuestSpinLock(PPCContext& context, be_u32* lock, bool raise_irql);

// One attempt; the level stays as it is.
bool TryAcquireGuestSpinLock(PPCContext& context, be_u32* lock);

// Lowers the level only to 0 or 1: a previous level of 2 leaves it as it is.
void ReleaseGuestSpinLock(PPCContext& context, be_u32* lock, uint32_t previous_irql,
                          bool lower_irql);

// Holds a lock for the length of a block, at the raised level unless told otherwise.
class GuestSpinLockGuard {
 public:
  GuestSpinLockGuard(PPCContext& context, be_u32* lock, bool raise_irql = true)
      : context_(context),
        lock_(lock),
        raises_irql_(raise_irql),
        previous_irql_(AcquireGuestSpinLock(context, lock, raise_irql)) {}
  ~GuestSpinLockGuard() { ReleaseGuestSpinLock(context_, lock_, previous_irql_, raises_irql_); }
  GuestSpinLockGuard(const GuestSpinLockGuard&) = delete;
  GuestSpinLockGuard& operator=(const GuestSpinLockGuard&) = delete;

 private:
  PPCContext& context_;
  be_u32* const lock_;
  const bool raises_irql_;
  const uint8_t previous_irql_;
};

}  // namespace zub::kernel::xboxkrnl
