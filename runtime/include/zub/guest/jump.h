// The guest's setjmp and longjmp.
//
// A guest jump buffer holds registers that mean nothing to the host. So each call site of the
// guest's setjmp arms a host jump buffer, which its thread finds again by the guest buffer's
// address, and keeps the whole context in its own frame:
//
//   ctx.lr = 0x820C0310;
//   {
//     GuestJumpSite site(ctx);
//     site.Return(ctx, _setjmp(site.host_buffer()));
//   }
//
// The host's setjmp has to stand in the recompiled function itself, whose frame must still be there
// when the jump arrives. The braces let the function's `goto`s pass the site, which keeps its place
// in the frame all the same: the compiler shares none in a function that calls setjmp.
#pragma once

#include <csetjmp>
#include <cstdint>

#include "zub/guest/ppc_context.h"

namespace platform {
struct GuestFrame;
}
namespace zub::system {
class GuestThreadState;
}

namespace zub::guest {

class GuestJumpSite {
 public:
  // The guest jump buffer's address is in r3.
  explicit GuestJumpSite(const PPCContext& ctx);

  __jmp_buf_tag* host_buffer() const { return host_buffer_; }

  // Both returns of the guest's setjmp: with 0 at once, with a longjmp's value later, when all
  // registers are again what they were.
  void Return(PPCContext& ctx, int result) const;

 private:
  const PPCContext registers_;
  platform::GuestFrame* const frame_;
  system::GuestThreadState* const thread_state_;
  __jmp_buf_tag* const host_buffer_;
};

// Aborts when no setjmp of this thread has seen the buffer.
[[noreturn]] void GuestLongjmp(uint32_t buffer, int32_t value);

}  // namespace zub::guest

// The guest's longjmp, for the function table: r3 buffer, r4 value.
extern "C" void __imp__zub_longjmp(PPCContext& ctx, uint8_t* base);
