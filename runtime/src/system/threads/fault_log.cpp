// What a host fault on a guest thread leaves in the log.

#include "zub/core/log.h"
#include "zub/system/thread.h"

// A symbol set by the linker: only its address means something, the start of the executable in
// memory.
extern "C" const char __executable_start;

namespace zub::system {
namespace {

const char* AccessName(HostException::Access access) {
  switch (access) {
    case HostException::kRead:
      return "read";
    case HostException::kWrite:
      return "write";
    default:
      return "unknown";
  }
}

}  // namespace

// Only writes to the log and returns false on every path, whatever the kind of fault.
bool LogUnhandledGuestException(HostException* exception, void*) {
  const uint64_t pc = exception->context->rip;
  // The distance from the executable's start stays the same wherever it is loaded: pc
  // 0x555555561234 with a start of 0x555555554000 gives 0xD234.
  const auto rva = static_cast<uint32_t>(pc - reinterpret_cast<uint64_t>(&__executable_start));
  const bool illegal_instruction = exception->kind == HostException::kIllegalInstruction;
  if (!illegal_instruction && exception->kind != HostException::kAccessViolation) return false;

  XThread* const thread = XThread::Current();
  // Without a guest thread there are no guest registers to show, only the host's side of the
  // fault.
  if (!thread) {
    if (illegal_instruction) {
      ZUB_ERROR(Sys,
                "Unhandled host illegal instruction on non-guest thread at host pc={:016X} (rva "
                "{:08X})",
                pc, rva);
    } else {
      ZUB_ERROR(Sys,
                "Unhandled host access violation on non-guest thread at host pc={:016X} (rva "
                "{:08X}): {} fault {:016X}",
                pc, rva, AccessName(exception->access), exception->fault_address);
    }
    return false;
  }

  // Stands in for a thread that has no state yet, so that its registers are logged as zeros
  // instead of being read through a null pointer.
  static const PPCContext no_registers{};
  const PPCContext& context =
      thread->thread_state() ? *thread->thread_state()->context() : no_registers;
  if (illegal_instruction) {
    ZUB_ERROR(Sys,
              "Unhandled host illegal instruction in thid {} ({}) at host pc={:016X} (rva {:08X}); "
              "guest lr={:08X} ctr={:08X} r1={:08X} r3={:08X} last_indirect={:08X}",
              thread->thread_id(), thread->name(), pc, rva, static_cast<uint32_t>(context.lr),
              context.ctr.u32, context.r1.u32, context.r3.u32, context.indirect_target);
    return false;
  }
  // The subtraction is unsigned. With a base of 0x100000000, a fault at 0x182000010 gives guest
  // address 0x82000010. A fault below the base wraps to a huge offset, and anything beyond 32 bits
  // is logged as guest 0, so the host address beside it tells the two apart.
  const uint64_t offset = exception->fault_address -
                          reinterpret_cast<uint64_t>(thread->GuestMemory()->virtual_membase());
  ZUB_ERROR(Sys,
            "Unhandled host access violation in thid {} ({}) at host pc={:016X} (rva {:08X}): {} "
            "fault {:016X} (guest {:08X}); guest lr={:08X} ctr={:08X} r1={:08X} r3={:08X} "
            "r4={:08X} r11={:08X} r12={:08X} r29={:08X} r30={:08X} r31={:08X} last_indirect={:08X}",
            thread->thread_id(), thread->name(), pc, rva, AccessName(exception->access),
            exception->fault_address, offset >> 32 ? 0 : static_cast<uint32_t>(offset),
            static_cast<uint32_t>(context.lr), context.ctr.u32, context.r1.u32, context.r3.u32,
            context.r4.u32, context.r11.u32, context.r12.u32, context.r29.u32, context.r30.u32,
            context.r31.u32, context.indirect_target);
  return false;
}

}  // namespace zub::system
