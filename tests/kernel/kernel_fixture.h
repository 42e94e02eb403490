// A kernel without a title: guest threads start at functions of the test.
//
// They are written as recompiled code is: no object with a destructor lives across a call, because
// a thread that is ended in guest code leaves it by a jump.
#pragma once

#include <gtest/gtest.h>

#include "guest_kernel.h"
#include "zub/system/sync_objects.h"

#define IMPORT(name) extern "C" void __imp__##name(PPCContext& ctx, uint8_t* base)

namespace zub::test {

// Calls a function as guest code does and answers the low half of r3.
template <class... Arguments>
uint32_t Call(PPCContext& ctx, uint8_t* base, RecompiledFunction function, Arguments... arguments) {
  size_t next = 0;
  (((ctx.*kArgumentRegisters[next++]).u64 = static_cast<uint64_t>(arguments)), ...);
  function(ctx, base);
  return ctx.r3.u32;
}

template <class T>
T& At(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<T*>(base + address);
}

class KernelTest : public testing::Test {
 protected:
  ~KernelTest() override { kernel->TerminateTitle(); }

  // The guest address at which the function can be called from now on.
  uint32_t Place(RecompiledFunction function) {
    next_function_ += 4;
    EXPECT_TRUE(guest.dispatcher.SetFunction(next_function_, function));
    return next_function_;
  }

  system::object_ref<system::XThread> Start(uint32_t function, uint32_t context = 0,
                                            uint32_t flags = 0) {
    auto thread = system::NewObject<system::XThread>(
        kernel, system::XThread::StartOptions{
                    .start_address = function, .start_context = context, .creation_flags = flags});
    EXPECT_EQ(thread->Create(), X_STATUS_SUCCESS);
    return thread;
  }
  system::object_ref<system::XThread> Start(RecompiledFunction function, uint32_t context = 0,
                                            uint32_t flags = 0) {
    return Start(Place(function), context, flags);
  }

  // Waits for the thread's end and answers its exit status.
  static uint32_t Join(const system::object_ref<system::XThread>& thread) {
    constexpr int64_t kTenSeconds = -100'000'000;
    EXPECT_EQ(thread->WaitForSignal(0, 0, false, &kTenSeconds), X_STATUS_SUCCESS);
    return thread->Record()->exit_status;
  }

  GuestKernel guest;
  memory::Memory& memory = guest.memory;
  system::KernelState* const kernel = guest.kernel_state.get();

 private:
  uint32_t next_function_ = GuestKernel::kRunBody;
};

}  // namespace zub::test
