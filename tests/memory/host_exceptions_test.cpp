/*
 * Provokes real access violations and checks how registered callbacks deal with them. A callback
 * either skips the faulting instruction by moving rip, or makes the page accessible and lets the
 * instruction run again. Callbacks are registered for the whole process, so each test removes its
 * own before it ends.
 */
#include "zub/core/host_exceptions.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "zub/core/host_memory.h"

namespace {

using zub::HostException;

// `mov (%rcx), %eax`, two bytes long, with values in the registers that a callback may change.
struct Registers {
  uint64_t rax;
  uint64_t rbx;
  __m128i xmm1;
};

// Naming rbx and xmm1 as in-out operands makes the compiler read them back after the instruction,
// so changes made by a callback become visible.
Registers ReadThroughRcx(const void* address) {
  uint64_t rax = 0;
  uint64_t rbx = 0xB;
  register __m128i xmm1 asm("xmm1") = _mm_set1_epi32(1);
  asm volatile("movl (%%rcx), %%eax" : "+a"(rax), "+b"(rbx), "+x"(xmm1) : "c"(address) : "memory");
  return {rax, rbx, xmm1};
}

struct Recorder {
  bool handles;
  std::string* calls;
  char name;
};

bool Record(HostException* exception, void* user_data) {
  const auto* recorder = static_cast<Recorder*>(user_data);
  recorder->calls->push_back(recorder->name);
  if (!recorder->handles) return false;
  // Steps over the two-byte load; with rip unchanged it would fault again without end.
  exception->context->rip += 2;
  return true;
}

TEST(HostExceptions, CallbacksAreAskedInOrderUntilOneHandlesTheFault) {
  std::string calls;
  Recorder p{false, &calls, 'P'};
  Recorder q{true, &calls, 'Q'};
  Recorder r{true, &calls, 'R'};
  const void* const nowhere = reinterpret_cast<void*>(0x1234);

  // The first read asks P, which declines, then Q: "PQ". Without Q the second gives "PR". Q is
  // then added again behind R, so the third stops at R.
  for (Recorder* recorder : {&p, &q, &r}) zub::AddHostExceptionHandler(Record, recorder);
  ReadThroughRcx(nowhere);
  zub::RemoveHostExceptionHandler(Record, &q);
  // Removing a callback that is no longer registered must do no harm.
  zub::RemoveHostExceptionHandler(Record, &q);
  ReadThroughRcx(nowhere);
  zub::RemoveHostExceptionHandler(Record, &p);
  zub::AddHostExceptionHandler(Record, &q);
  ReadThroughRcx(nowhere);
  EXPECT_EQ(calls, "PQPRR");

  for (Recorder* recorder : {&q, &r}) zub::RemoveHostExceptionHandler(Record, recorder);
  // With no callback left to handle it, the fault must end the process.
  EXPECT_DEATH(ReadThroughRcx(nowhere), "");
}

TEST(HostExceptions, OnlyMarkedRegistersAreWrittenBack) {
  static HostException seen;
  const auto callback = [](HostException* exception, void*) {
    // Only plain values of this copy are used later; its context pointer is not followed after the
    // callback returns.
    seen = *exception;
    exception->context->int_registers[0] = 0x1122334455667788;
    // Register 3 is rbx. Its bit is not set in the mask, so this change must be dropped and rbx
    // keep 0xB.
    exception->context->int_registers[3] = 0xFF;
    exception->modified_int_registers = 1 << 0;
    exception->context->xmm_registers[1] = _mm_set1_epi32(2);
    exception->modified_xmm_registers = 1 << 1;
    // rip has no mark of its own and takes effect all the same.
    exception->context->rip += 2;
    return true;
  };
  zub::AddHostExceptionHandler(callback, nullptr);
  const Registers registers = ReadThroughRcx(reinterpret_cast<void*>(0x1234));
  zub::RemoveHostExceptionHandler(callback, nullptr);
  EXPECT_EQ(registers.rax, 0x1122334455667788u);
  EXPECT_EQ(registers.rbx, 0xBu);
  EXPECT_EQ(_mm_cvtsi128_si32(registers.xmm1), 2);
  EXPECT_EQ(seen.kind, HostException::kAccessViolation);
  EXPECT_EQ(seen.access, HostException::kRead);
  EXPECT_EQ(seen.fault_address, 0x1234u);
}

// A callback may touch memory that faults itself, and let the access run again.
TEST(HostExceptions, FaultsNest) {
  // Static, because a lambda that becomes a plain function pointer cannot capture locals.
  static uint8_t* pages;
  pages = static_cast<uint8_t*>(
      zub::memory::HostAllocate(nullptr, 0x2000, zub::memory::AllocationKind::kReserveCommit,
                                zub::memory::PageAccess::kNone));
  ASSERT_NE(pages, nullptr);
  static int depth = 0;
  const auto callback = [](HostException* exception, void*) {
    EXPECT_EQ(exception->access, HostException::kWrite);
    auto* const address = reinterpret_cast<uint8_t*>(exception->fault_address);
    ++depth;
    // The second page is inaccessible too, so this write faults inside the callback and enters it
    // again, one level deeper.
    if (address == pages) *const_cast<volatile uint8_t*>(pages + 0x1000) = 2;
    // rip stays as it is: once the page is writable, the interrupted write is repeated and
    // succeeds.
    return zub::memory::HostProtect(address, 1, zub::memory::PageAccess::kReadWrite);
  };
  zub::AddHostExceptionHandler(callback, nullptr);
  *const_cast<volatile uint8_t*>(pages) = 1;
  zub::RemoveHostExceptionHandler(callback, nullptr);
  EXPECT_EQ(depth, 2);
  EXPECT_EQ(pages[0] + pages[0x1000], 3);
}

}  // namespace
