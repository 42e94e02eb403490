/*
 * Takes and frees spin locks that are single words in guest memory: zero when free, else the
 * holder's r13. Taking one can first raise the processor's interrupt level, and releasing frees
 * the word before the level is lowered.
 */
#include "zub/system/guest_spin_lock.h"

#include <utility>

#include "zub/core/bits.h"
#include "zub/core/global_mutex.h"
#include "zub/guest/guest_records.h"
#include "zub/memory/memory.h"

namespace zub::kernel::xboxkrnl {
namespace {

KPCR* ProcessorOf(const PPCContext& context) {
  return memory::Memory::Active()->TranslateVirtual<KPCR>(context.r13.u32);
}

}  // namespace

uint8_t AcquireGuestSpinLock(PPCContext& context, be_u32* lock, bool raise_irql) {
  uint8_t previous_irql = 0;
  if (raise_irql) previous_irql = std::exchange(ProcessorOf(context)->irql, kDispatchLevel);
  while (!TryAcquireGuestSpinLock(context, lock)) GlobalMutex().Yield();
  return previous_irql;
}

bool TryAcquireGuestSpinLock(PPCContext& context, be_u32* lock) {
  // The swap stores r13 in the guest's byte order. A holder that tries again fails too, so the
  // lock does not nest.
  return AtomicCompareExchange32(0, ByteSwap(context.r13.u32), &lock->raw);
}

void ReleaseGuestSpinLock(PPCContext& context, be_u32* lock, uint32_t previous_irql,
                          bool lower_irql) {
  AtomicStore32(0, &lock->raw);
  if (lower_irql && previous_irql < kDispatchLevel) ProcessorOf(context)->irql = previous_irql;
}

}  // namespace zub::kernel::xboxkrnl
