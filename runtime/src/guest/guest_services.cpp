// The runtime's side of recompiled code. Every function here is called from guest code.

#include <csetjmp>
#include <string_view>
#include <unordered_map>

#include "platform/guest_code.h"
#include "zub/core/clock.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/core/log_limits.h"
#include "zub/core/threading.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/guest/guest_thread_state.h"
#include "zub/guest/host_services.h"
#include "zub/guest/jump.h"
#include "zub/guest/memory.h"
#include "zub/memory/mmio_handler.h"

namespace zub::guest {
namespace {

constexpr uint32_t kExternalInterruptsEnabled = 0x8000;

// Only the thread that holds the process-wide lock can be inside a section, so each thread counts
// its own.
thread_local constinit uint32_t interrupt_disable_depth = 0;

void SetMsr(PPCContext& ctx, uint32_t source) {
  ctx.msr = (ctx.msr & ~kExternalInterruptsEnabled) | (source & kExternalInterruptsEnabled);
}

// The host jump buffer of each guest jump buffer that this thread has used.
__jmp_buf_tag* HostBufferOf(uint32_t guest_buffer, bool create) {
  struct HostBuffer {
    jmp_buf buffer;
  };
  thread_local std::unordered_map<uint32_t, HostBuffer> host_buffers;
  if (create) return host_buffers[guest_buffer].buffer;
  const auto entry = host_buffers.find(guest_buffer);
  return entry == host_buffers.end() ? nullptr : entry->second.buffer;
}

}  // namespace

uint32_t LoadDevice(uint32_t address) {
  platform::HostScope host;
  uint32_t value = 0;
  runtime::MMIOHandler::Instance()->TryLoad(address, &value);
  return value;
}

void StoreDevice(uint32_t address, uint32_t value) {
  platform::HostScope host;
  runtime::MMIOHandler::Instance()->TryStore(address, value);
}

uint64_t ReadTimeBase() {
  platform::HostScope host;
  return GuestClock::ReadGuestTicks();
}

void CallIndirectTarget(PPCContext& ctx, uint8_t* base) {
  return runtime::ResolveIndirectFunction(ctx.indirect_target)(ctx, base);
}

void ppc_trap(PPCContext& ctx, uint8_t* base, uint16_t type) {
  platform::HostScope host;
  switch (type) {
    case 0:
    case 22:
      ZUB_WARN(Cpu, "tw/td trap hit (type {})", type);
      break;
    case 20:
    case 26:
      ZUB_DEBUG(
          Cpu, "(service trap) {}",
          std::string_view(reinterpret_cast<char*>(HostAddress(base, ctx.r3.u32)), ctx.r4.u16));
      break;
    case 25:
      break;
    default:
      ZUB_WARN(Cpu, "Unknown trap type {}", type);
  }
}

uint64_t ReadGuestMsr() {
  thread::MemoryFence();
  GlobalMutex().lock();
  const bool enabled = interrupt_disable_depth == 0;
  GlobalMutex().unlock();
  return enabled ? kExternalInterruptsEnabled : 0;
}

void DisableGuestInterrupts(PPCContext& ctx) {
  thread::MemoryFence();
  SetMsr(ctx, ctx.r13.u32);
  GlobalMutex().lock();
  ++interrupt_disable_depth;
}

void RestoreGuestInterrupts(PPCContext& ctx, uint64_t saved_msr) {
  thread::MemoryFence();
  SetMsr(ctx, static_cast<uint32_t>(saved_msr));
  --interrupt_disable_depth;
  GlobalMutex().unlock();
}

GuestJumpSite::GuestJumpSite(const PPCContext& ctx)
    : registers_(ctx),
      frame_(platform::InnermostGuestFrame()),
      thread_state_(system::GuestThreadState::Current()),
      host_buffer_([&] {
        platform::HostScope host;
        return HostBufferOf(ctx.r3.u32, true);
      }()) {}

void GuestJumpSite::Return(PPCContext& ctx, int result) const {
  if (result) {
    ctx = registers_;
    _mm_setcsr(ctx.mxcsr);
    system::GuestThreadState::BindToCurrentThread(thread_state_);
    platform::ReturnToGuestCode(frame_);
  }
  ctx.r3.s64 = result;
  ctx.cr[0] = {(result < 0), (result > 0), result == 0, ctx.xer.so};
}

void GuestLongjmp(uint32_t buffer, int32_t value) {
  // The thread stays in the host until it has arrived.
  platform::HostScope host;
  __jmp_buf_tag* const host_buffer = HostBufferOf(buffer, false);
  if (!host_buffer) {
    ZUB_CRITICAL(Core,
                 "[FATAL] longjmp to the buffer at {:08X}, for which no GuestJumpSite of this "
                 "thread stands (lr={:08X})",
                 buffer, static_cast<uint32_t>(system::GuestThreadState::Current()->context()->lr));
    FlushLogAndAbort();
  }
  longjmp(host_buffer, value);
}

}  // namespace zub::guest

extern "C" void __imp__zub_longjmp(PPCContext& ctx, uint8_t*) {
  platform::HostScope host;
  if (static zub::Once once; once.Take()) {
    ZUB_DEBUG(Core, "[QX4/MP demo] longjmp buf={:08X} value={}", ctx.r3.u32, ctx.r4.s32);
  }
  zub::guest::GuestLongjmp(ctx.r3.u32, ctx.r4.s32);
}
