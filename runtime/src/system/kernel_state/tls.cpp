// Slots of thread-local storage: who may use which is kept for each process, in its guest record;
// the values are in each thread's own block.

#include <algorithm>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/system/guest_spin_lock.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

// Hands out thread-local storage slots to guest code. Each process record holds a bitmap in which
// a set bit marks a free slot; SetupProcessTlsSlots fills it, AllocateTLS clears bits and FreeTLS
// sets them again. The last two share a guest spin lock and act on the calling thread's process,
// so they need a current guest thread.
constexpr uint32_t kNoSlot = 0xFFFFFFFF;

// Slot 0 is the highest bit of its word, and slot 33 gives 0x40000000 in word 1.
constexpr uint32_t SlotBit(uint32_t slot) { return 0x80000000 >> slot % 32; }

}  // namespace

// The process of the calling thread, null when there is none.
KPROCESS* KernelState::CurrentProcess(const char* caller) {
  const XThread* const thread = XThread::Current();
  if (!thread) {
    ZUB_ERROR(Sys, "{}: no current thread", caller);
    return nullptr;
  }
  const KTHREAD* const record = thread->Record();
  if (!record || !record->process) {
    ZUB_ERROR(Sys, "{}: failed to resolve current {}", caller, record ? "process" : "KTHREAD");
    return nullptr;
  }
  return memory()->TranslateVirtual<KPROCESS>(record->process);
}

uint32_t KernelState::AllocateTLS(PPCContext* context) {
  if (!context) {
    ZUB_ERROR(Sys, "AllocateTLS: null PPCContext");
    return kNoSlot;
  }
  KPROCESS* const process = CurrentProcess("AllocateTLS");
  if (!process) return kNoSlot;
  const kernel::xboxkrnl::GuestSpinLockGuard lock(*context, &kernel_block()->tls_lock);
  for (uint32_t word = 0; word < std::size(process->tls_free_slots); ++word) {
    const uint32_t free_slots = process->tls_free_slots[word];
    if (!free_slots) continue;
    // The lowest free slot wins. If word 1 is the first with a free bit and holds 0x20000000, that
    // is 32 + 2 = 34.
    const uint32_t slot = word * 32 + CountLeadingZeros(free_slots);
    process->tls_free_slots[word] = free_slots & ~SlotBit(slot);
    return slot;
  }
  return kNoSlot;
}

void KernelState::FreeTLS(PPCContext* context, uint32_t slot) {
  if (!context) {
    ZUB_ERROR(Sys, "FreeTLS: null PPCContext");
    return;
  }
  // Slot 0 is never handed out, so it cannot be given back.
  if (!slot || slot >= KPROCESS::kTlsSlots) {
    ZUB_WARN(Sys, "FreeTLS: invalid TLS slot {}", slot);
    return;
  }
  KPROCESS* const process = CurrentProcess("FreeTLS");
  if (!process) return;
  const uint32_t process_address = memory()->GuestAddressOf(process);
  const std::vector<object_ref<XThread>> threads = object_table_.CollectObjectsOfType<XThread>();

  // A lambda, so that the spin lock is released before the warning is logged.
  const auto free_slot = [&] {
    const kernel::xboxkrnl::GuestSpinLockGuard lock(*context, &kernel_block()->tls_lock);
    if (process->tls_free_slots[slot / 32] & SlotBit(slot)) return false;
    for (const object_ref<XThread>& thread : threads) {
      if (thread->is_guest_thread() && thread->Record() &&
          thread->Record()->process == process_address) {
        // The value is cleared in each of the process's threads before the slot becomes free, so
        // its next owner starts from zero.
        thread->WriteTlsSlot(slot, 0);
      }
    }
    process->tls_free_slots[slot / 32] |= SlotBit(slot);
    return true;
  };
  if (!free_slot()) ZUB_WARN(Sys, "FreeTLS: slot {} already free", slot);
}

void KernelState::SetupProcessTlsSlots(uint32_t process_address, uint32_t slot_count,
                                       uint32_t raw_data_address) {
  auto* process = memory()->TranslateVirtual<KPROCESS>(process_address);
  // Four bytes a slot, rounded up to 16: 5 slots give 32 bytes, room for 8, so slots 1 to 7 become
  // free below.
  process->tls_slot_bytes = (4 * slot_count + 12) & 0xFFF0;
  process->tls_raw_data = raw_data_address;
  const uint32_t free_count = std::min((slot_count + 3) / 4 * 4, KPROCESS::kTlsSlots);
  for (be_u32& word : process->tls_free_slots) word = 0;
  // Slot 0 is never free.
  for (uint32_t slot = 1; slot < free_count; ++slot) {
    process->tls_free_slots[slot / 32] |= SlotBit(slot);
  }
}

}  // namespace zub::system
