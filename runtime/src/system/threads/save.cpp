// Threads in snapshots. Only those that have not started can be saved: nobody can stop a running
// one at a place from which it could go on.

#include <cstring>

#include "zub/core/log.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::system {
namespace {

// Stands between the common state and the thread's own part; Restore gives up at once if it is not
// there.
constexpr uint32_t kMagic = 0x54485244;

// Goes to the stream byte for byte as part of SavedThread, so the order and width of the fields
// are the format.
struct SavedRegisters {
  uint64_t lr;
  uint64_t ctr;
  uint64_t r[32];
  uint64_t f[32];
  PPCVector v[128];
  uint32_t cr[8];  // lt, gt, eq, so from bit 3 down
  uint32_t mxcsr;
  uint8_t carry;
  uint8_t overflow;
  uint8_t summary_overflow;
  uint8_t reserved;
  uint32_t unused;
} __attribute__((packed));

// The unused fields hold the places of those behind them. Removing one would shift the rest and
// make existing snapshots unreadable.
struct SavedThread {
  uint32_t thread_id;
  uint8_t main_thread;
  uint8_t running;
  uint8_t unused_006[6];
  uint32_t tls_block_address;
  uint32_t tls_slots_address;
  uint32_t tls_block_size;
  uint32_t kpcr_address;
  uint32_t stack_base;
  uint32_t stack_limit;
  uint32_t stack_range_start;
  uint32_t stack_range_size;
  uint32_t unused_02c;
  SavedRegisters registers;
  uint32_t unused_a6c;
} __attribute__((packed));
// These fail the build if the layout moves. The vectors start at 0x240 because 0x30 bytes precede
// the registers, followed by 16 for lr and ctr and 256 each for r and f.
static_assert(offsetof(SavedThread, registers) == 0x030);
static_assert(offsetof(SavedThread, registers.v) == 0x240);
static_assert(offsetof(SavedThread, registers.cr) == 0xA40);
static_assert(sizeof(SavedThread) == 2672);

// The general registers in their order of numbers.
constexpr PPCRegister PPCContext::*kGeneralRegisters[32] = {
    &PPCContext::r0,  &PPCContext::r1,  &PPCContext::r2,  &PPCContext::r3,  &PPCContext::r4,
    &PPCContext::r5,  &PPCContext::r6,  &PPCContext::r7,  &PPCContext::r8,  &PPCContext::r9,
    &PPCContext::r10, &PPCContext::r11, &PPCContext::r12, &PPCContext::r13, &PPCContext::r14,
    &PPCContext::r15, &PPCContext::r16, &PPCContext::r17, &PPCContext::r18, &PPCContext::r19,
    &PPCContext::r20, &PPCContext::r21, &PPCContext::r22, &PPCContext::r23, &PPCContext::r24,
    &PPCContext::r25, &PPCContext::r26, &PPCContext::r27, &PPCContext::r28, &PPCContext::r29,
    &PPCContext::r30, &PPCContext::r31};

void LoadRegisters(const SavedRegisters& saved, PPCContext& context) {
  context.lr = saved.lr;
  context.ctr.u64 = saved.ctr;
  for (size_t i = 0; i < 32; ++i) (context.*kGeneralRegisters[i]).u64 = saved.r[i];
  // Copied as raw bits, so no floating-point conversion can alter a value.
  std::memcpy(context.f, saved.f, sizeof(saved.f));
  std::memcpy(context.v, saved.v, sizeof(saved.v));
  for (size_t i = 0; i < 8; ++i) {
    const uint32_t field = saved.cr[i];
    // Each saved word holds one condition field in its low four bits: 2 is binary 0010 and sets eq
    // alone.
    context.cr[i] = {static_cast<uint8_t>(field >> 3 & 1), static_cast<uint8_t>(field >> 2 & 1),
                     static_cast<uint8_t>(field >> 1 & 1), static_cast<uint8_t>(field & 1)};
  }
  context.mxcsr = saved.mxcsr;
  context.xer.ca = saved.carry;
  context.xer.ov = saved.overflow;
  context.xer.so = saved.summary_overflow;
  context.reserved = saved.reserved;
}

}  // namespace

// Refuses host threads and running threads before anything is written, so the stream is untouched
// in those cases.
bool XThread::Save(stream::ByteStream* stream) {
  if (!start_.is_guest_thread) return false;
  ZUB_DEBUG(Sys, "XThread {:08X} serializing...", handle());
  if (running_) {
    ZUB_WARN(Sys, "XThread {:08X} serialization not implemented", handle());
    return false;
  }
  if (!SaveCommonState(stream)) return false;
  stream->Write(kMagic);
  stream->WriteLengthPrefixedString(thread_name());
  // Zeroed as a whole: running and the registers keep that zero, since a thread that gets here has
  // not started, and no stray memory reaches the stream.
  SavedThread saved = {};
  saved.thread_id = thread_id_;
  saved.main_thread = start_.is_main_thread;
  saved.tls_block_address = tls_block_address_;
  saved.tls_slots_address = tls_slots_address_;
  saved.tls_block_size = tls_block_size_;
  saved.kpcr_address = kpcr_address_;
  saved.stack_base = stack_base_;
  saved.stack_limit = stack_limit_;
  saved.stack_range_start = stack_range_start_;
  saved.stack_range_size = stack_range_size_;
  stream->Write({reinterpret_cast<const uint8_t*>(&saved), sizeof(saved)});
  return stream->ok();
}

// Begins at the magic, so the common state must have been read already.
bool XThread::Restore(stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kMagic) {
    ZUB_ERROR(Sys, "Could not restore XThread - invalid magic!");
    return false;
  }
  ZUB_DEBUG(Sys, "XThread {:08X}", handle());
  thread_name_ = stream->ReadLengthPrefixedString();
  SavedThread saved;
  stream->Read({reinterpret_cast<uint8_t*>(&saved), sizeof(saved)});
  // The structure starts out uninitialized, so nothing in it may be used before this check.
  if (!stream->ok()) return false;

  start_.is_main_thread = saved.main_thread;
  // One that was never created has none of the records.
  if (guest_object()) {
    const auto is_in_memory = [&](uint32_t address, uint32_t size) {
      return GuestMemory()->AccessOfRange(address, size) == memory::PageAccess::kReadWrite;
    };
    // The addresses come from the stream and are checked before they are used. The slots may lie
    // anywhere from the block's start to its end: with a block at 0x1000 of size 0x100, 0x1100
    // passes, while 0x0FF0 wraps to 0xFFFFFFF0 and is refused.
    if (!is_in_memory(guest_object(), sizeof(KTHREAD)) ||
        !is_in_memory(saved.kpcr_address, sizeof(KPCR)) ||
        !is_in_memory(saved.tls_block_address, saved.tls_block_size) ||
        saved.tls_slots_address - saved.tls_block_address > saved.tls_block_size) {
      return false;
    }
    // Taken over only after all the checks, so a refused snapshot leaves these members as they
    // were.
    tls_block_address_ = saved.tls_block_address;
    tls_slots_address_ = saved.tls_slots_address;
    tls_block_size_ = saved.tls_block_size;
    kpcr_address_ = saved.kpcr_address;
    stack_base_ = saved.stack_base;
    stack_limit_ = saved.stack_limit;
    stack_range_start_ = saved.stack_range_start;
    stack_range_size_ = saved.stack_range_size;
  }
  // Two threads must not share an id, so a taken one fails the restore before this thread is added
  // to the kernel's list.
  if (OwnerKernelState()->FindThreadById(saved.thread_id)) return false;
  KeepThreadId(saved.thread_id);
  OwnerKernelState()->AddThread(this);
  // Built from the id, stack base and kpcr address, so it has to come after all three are
  // restored.
  thread_state_ =
      std::make_unique<GuestThreadState>(thread_id_, stack_base_, kpcr_address_, GuestMemory());
  if (saved.running && guest_object()) {
    running_ = true;
    LoadRegisters(saved.registers, *thread_state_->context());
    // This must follow LoadRegisters, which also writes r13 from the snapshot.
    thread_state_->context()->r13.u64 = kpcr_address_;  // for the thread's whole life
    StartHostThread(&XThread::RestoredThreadEntry);
  }
  return true;
}

void XThread::RestoredThreadEntry() {
  BindHostThread();
  // The list is emptied as it is taken, and each wait has a timeout of zero so that a mutant that
  // is not free cannot hold the thread up.
  for (const object_ref<XMutant>& mutant : std::exchange(restored_mutants_, {})) {
    constexpr int64_t kPoll = 0;
    mutant->WaitForSignal(0, 0, false, &kPoll);
  }
  ZUB_ERROR(Sys, "Thread restore not implemented");
  UnbindHostThread();
}

}  // namespace zub::system
