/*
 * Offers access violations and illegal instructions to as many as eight registered callbacks. The
 * first registration installs a vectored handler with the host, and the removal that empties the
 * slots uninstalls it. On a fault the handler tries the callbacks in the order of their
 * registration and stops at the first that returns true. That callback's changes go back into the
 * thread's registers, and the thread resumes; if none accepts, the host keeps searching.
 */
#include "zub/core/host_exceptions.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

#include "platform/exceptions.h"
#include "zub/core/log.h"

namespace zub {
namespace {

// A slot without a callback is free.
struct Slot {
  HostExceptionCallback callback;
  void* user_data;

  friend bool operator==(const Slot&, const Slot&) = default;
};

// The occupied slots come first. Faulting threads copy the slots under the lock and call them
// without it, since a callback may fault too.
using Slots = std::array<Slot, 8>;
std::mutex slots_mutex;
Slots slots;
LPVOID vectored_handler;

Slots CopySlots() {
  std::lock_guard lock(slots_mutex);
  return slots;
}

// The host's record lists the general registers in the order of their encoding, as we do.
static_assert(offsetof(CONTEXT, R15) - offsetof(CONTEXT, Rax) == 15 * sizeof(uint64_t));

HostCpuContext ToHostCpuContext(const CONTEXT& registers) {
  HostCpuContext context;
  context.rip = registers.Rip;
  context.eflags = registers.EFlags;
  std::memcpy(context.int_registers, &registers.Rax, sizeof(context.int_registers));
  std::memcpy(context.xmm_registers, &registers.FltSave, sizeof(context.xmm_registers));
  return context;
}

// The instruction pointer and flags go back unconditionally, other registers only where the
// callback set their bit. A modified_int_registers of 0x5 writes numbers 0 and 2, Rax and Rdx.
void WriteBack(const HostException& exception, CONTEXT& registers) {
  const HostCpuContext& context = *exception.context;
  registers.Rip = context.rip;
  registers.EFlags = context.eflags;
  for (int i = 0; i < 16; ++i) {
    if (exception.modified_int_registers & (1 << i)) {
      (&registers.Rax)[i] = context.int_registers[i];
    }
    if (exception.modified_xmm_registers & (1 << i)) {
      std::memcpy(&registers.FltSave.XmmRegisters[i], &context.xmm_registers[i], sizeof(M128A));
    }
  }
}

LONG OnHostException(EXCEPTION_POINTERS* pointers) {
  const EXCEPTION_RECORD& record = *pointers->ExceptionRecord;
  HostException exception = {};
  if (record.ExceptionCode == EXCEPTION_ACCESS_VIOLATION) {
    exception.kind = HostException::kAccessViolation;
    exception.fault_address = record.ExceptionInformation[1];
    exception.access = record.ExceptionInformation[0] == 0   ? HostException::kRead
                       : record.ExceptionInformation[0] == 1 ? HostException::kWrite
                                                             : HostException::kOther;
  } else if (record.ExceptionCode == EXCEPTION_ILLEGAL_INSTRUCTION) {
    exception.kind = HostException::kIllegalInstruction;
  } else {
    return EXCEPTION_CONTINUE_SEARCH;
  }

  HostCpuContext context = ToHostCpuContext(*pointers->ContextRecord);
  exception.context = &context;
  for (const Slot& slot : CopySlots()) {
    // Slots are filled from the front, so the first free one ends the list.
    if (!slot.callback) break;
    if (!slot.callback(&exception, slot.user_data)) continue;
    WriteBack(exception, *pointers->ContextRecord);
    return EXCEPTION_CONTINUE_EXECUTION;
  }
  return EXCEPTION_CONTINUE_SEARCH;
}

}  // namespace

void AddHostExceptionHandler(HostExceptionCallback callback, void* user_data) {
  std::unique_lock lock(slots_mutex);
  if (!vectored_handler) vectored_handler = AddVectoredExceptionHandler(1, OnHostException);
  const auto free = std::ranges::find(slots, Slot{});
  if (free == slots.end()) {
    // Released before logging: a fault inside the log would lock slots_mutex again in CopySlots.
    lock.unlock();
    ZUB_ERROR(Core, "No room for another host exception handler");
    return;
  }
  *free = {callback, user_data};
}

void RemoveHostExceptionHandler(HostExceptionCallback callback, void* user_data) {
  std::lock_guard lock(slots_mutex);
  // Removes one match, so a pair that was added twice needs two removals.
  const auto found = std::ranges::find(slots, Slot{callback, user_data});
  if (found == slots.end()) return;
  // Closes the gap and keeps the order. A hole would hide the later callbacks from
  // OnHostException, which stops at the first free slot.
  std::move(found + 1, slots.end(), found);
  slots.back() = {};
  if (!slots.front().callback) {
    RemoveVectoredExceptionHandler(vectored_handler);
    vectored_handler = nullptr;
  }
}

}  // namespace zub
