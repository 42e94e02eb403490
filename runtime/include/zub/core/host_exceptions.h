// Faults of the host processor, offered to registered callbacks in order.
//
// A callback that handles the fault may change registers; the thread then goes on where they say.
// Callbacks run on the faulting thread, on its signal stack.
#pragma once

#include <emmintrin.h>

#include <cstdint>

namespace zub {

struct HostCpuContext {
  uint64_t rip;
  uint32_t eflags;
  uint64_t int_registers[16];  // by register number: rax, rcx, rdx, rbx, rsp, rbp, rsi, rdi, r8...
  __m128i xmm_registers[16];
};

struct HostException {
  enum Kind : uint32_t { kAccessViolation = 1, kIllegalInstruction = 2 };
  enum Access : uint32_t { kOther = 0, kRead = 1, kWrite = 2 };

  Kind kind;
  HostCpuContext* context;
  // A set bit has the register written back. The instruction pointer and the flags always are.
  uint16_t modified_int_registers;
  uint16_t modified_xmm_registers;
  uint64_t fault_address;
  Access access;
};

using HostExceptionCallback = bool (*)(HostException* exception, void* user_data);

void AddHostExceptionHandler(HostExceptionCallback callback, void* user_data);
void RemoveHostExceptionHandler(HostExceptionCallback callback, void* user_data);

}  // namespace zub
