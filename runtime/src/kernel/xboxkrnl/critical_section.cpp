// Guests take these locks all the time, so the ways that need no kernel run as guest code does: on
// guest memory alone, and without a HostScope, since a thread can be stopped anywhere in them. The
// others are functions of their own, which keeps registers off the stack here: an atomic operation
// waits for every store before it.

#include "xboxkrnl/critical_section.h"

#include <emmintrin.h>

#include <atomic>

#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {
namespace {

using Section = MappedPtr<GuestCriticalSection>;

std::atomic_ref<int32_t> LockCount(GuestCriticalSection& section) {
  return std::atomic_ref(section.lock_count);
}

GuestCriticalSection& SectionArgument(PPCContext& context, uint8_t* base) {
  return *Section::At(base, context.r3.u32);
}

// The KTHREAD that owns what the caller enters.
uint32_t CallingThread(PPCContext& context, uint8_t* base) {
  return MappedPtr<KPCR>::At(base, context.r13.u32)->current_thread;
}

// When it is free, or the thread's already.
bool TryEnter(GuestCriticalSection& section, uint32_t thread) {
  int32_t free = -1;
  if (LockCount(section).compare_exchange_strong(free, 0)) {
    section.owner = thread;
    section.recursion_count = 1;
    return true;
  }
  if (section.owner != thread) return false;
  ++LockCount(section);
  section.recursion_count += 1;
  return true;
}

[[gnu::noinline]] void EnterContended(GuestCriticalSection& section, uint32_t thread) {
  platform::HostScope host;
  constexpr uint32_t kWaitReason = 8;
  for (uint32_t attempts = section.header.absolute * 256; attempts; --attempts) {
    if (LockCount(section).load(std::memory_order_relaxed) == -1 && TryEnter(section, thread)) {
      return;
    }
    _mm_pause();
  }
  if (++LockCount(section) != 0) {
    const X_STATUS status =
        KeWaitForSingleObjectImpl(&section.header, kWaitReason, kKernelMode, false, nullptr);
    // Only a thread that is being ended comes back without the section. Its place in the lock count
    // stays, so that the next leave still signals and the next enter takes that signal.
    if (status != X_STATUS_SUCCESS) return;
  }
  section.owner = thread;
  section.recursion_count = 1;
}

[[gnu::noinline]] void WakeWaiter(GuestCriticalSection& section) {
  platform::HostScope host;
  KeSetEventImpl(&section.header, 1, false);
}

}  // namespace

void RtlInitializeCriticalSection_entry(Section section) {
  ZUB_TRACE(Krnl, "[RtlInitializeCriticalSection] cs={:#x}", section.guest_address());
  InitializeCriticalSection(section.get(), 0);
}
ZUB_EXPORT(RtlInitializeCriticalSection);

uint32_t RtlInitializeCriticalSectionAndSpinCount_entry(Section section, uint32_t spin_count) {
  InitializeCriticalSection(section.get(), SpinUnits(spin_count));
  return 0;
}
ZUB_EXPORT(RtlInitializeCriticalSectionAndSpinCount);

extern "C" void __imp__RtlEnterCriticalSection(PPCContext& context, uint8_t* base) {
  GuestCriticalSection& section = SectionArgument(context, base);
  const uint32_t thread = CallingThread(context, base);
  if (!TryEnter(section, thread)) EnterContended(section, thread);
}

extern "C" void __imp__RtlTryEnterCriticalSection(PPCContext& context, uint8_t* base) {
  context.r3.u64 = TryEnter(SectionArgument(context, base), CallingThread(context, base));
}

extern "C" void __imp__RtlLeaveCriticalSection(PPCContext& context, uint8_t* base) {
  GuestCriticalSection& section = SectionArgument(context, base);
  const int32_t recursion_count = section.recursion_count - 1;
  section.recursion_count = recursion_count;
  if (recursion_count > 0) {
    --LockCount(section);
    return;
  }
  section.owner = 0;
  if (--LockCount(section) != -1) WakeWaiter(section);
}

}  // namespace zub::kernel::xboxkrnl
