// One guest thread's execution state: its registers and where its records lie.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>

#include "zub/guest/ppc_context.h"

namespace zub::memory {
class Memory;
}

namespace zub::system {

class alignas(64) GuestThreadState {
 public:
  // An id of 0xFFFFFFFF takes the host thread's id with its top bit set. The context starts zeroed,
  // with r1 and r13 set; whoever runs guest code on it sets its control image first.
  GuestThreadState(uint32_t thread_id, uint32_t stack_base, uint32_t kpcr_address,
                   memory::Memory* memory);
  ~GuestThreadState();

  GuestThreadState(const GuestThreadState&) = delete;
  GuestThreadState& operator=(const GuestThreadState&) = delete;

  static GuestThreadState* Current();
  static void BindToCurrentThread(GuestThreadState* state);
  static uint32_t CurrentThreadId();  // 0xFFFFFFFF when no state is bound

  memory::Memory* memory() const { return memory_; }
  uint32_t kpcr_address() const { return kpcr_address_; }
  uint32_t thread_id() const { return thread_id_; }
  PPCContext* context() { return &context_; }

  // Sets the context's floating-point control image from the host's register, all exceptions
  // masked, and loads it: the first step of every thread that runs guest code.
  void InitializeFloatingPoint();

 private:
  memory::Memory* memory_;
  uint32_t kpcr_address_;
  uint32_t thread_id_;
  PPCContext context_;
};

}  // namespace zub::system
