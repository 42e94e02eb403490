#include "xboxkrnl/critical_section.h"

#include <emmintrin.h>

#include <atomic>

#include "xboxkrnl/xboxkrnl_threading.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/thread.h"

namespace zub::kernel::xboxkrnl {
namespace {

using Section = MappedPtr<GuestCriticalSection>;

constexpr uint32_t kWaitReason = 8;

std::atomic_ref<int32_t> LockCount(Section section) { return std::atomic_ref(section->lock_count); }

uint32_t CurrentOwner() { return system::XThread::Current()->guest_object(); }

bool TakeFree(Section section) {
  int32_t free = -1;
  return LockCount(section).compare_exchange_strong(free, 0);
}

bool SpinUntilTaken(Section section) {
  for (uint32_t attempts = section->header.absolute * 256; attempts; --attempts) {
    if (LockCount(section).load(std::memory_order_relaxed) == -1 && TakeFree(section)) return true;
    _mm_pause();
  }
  return false;
}

void Own(Section section, uint32_t owner) {
  section->owner = owner;
  section->recursion_count = 1;
}

void Reenter(Section section) {
  ++LockCount(section);
  section->recursion_count += 1;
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

void RtlEnterCriticalSection_entry(Section section) {
  const uint32_t thread = CurrentOwner();
  if (section->owner == thread) return Reenter(section);
  if (!SpinUntilTaken(section) && ++LockCount(section) != 0) {
    const X_STATUS status =
        KeWaitForSingleObjectImpl(&section->header, kWaitReason, kKernelMode, false, nullptr);
    // Only a thread that is being ended comes back without the section. Its place in the lock count
    // stays, so that the next leave still signals and the next enter takes that signal.
    if (status != X_STATUS_SUCCESS) return;
  }
  Own(section, thread);
}
ZUB_EXPORT(RtlEnterCriticalSection);

uint32_t RtlTryEnterCriticalSection_entry(Section section) {
  const uint32_t thread = CurrentOwner();
  if (TakeFree(section)) {
    Own(section, thread);
  } else if (section->owner == thread) {
    Reenter(section);
  } else {
    return 0;
  }
  return 1;
}
ZUB_EXPORT(RtlTryEnterCriticalSection);

void RtlLeaveCriticalSection_entry(Section section) {
  section->recursion_count -= 1;
  if (section->recursion_count > 0) {
    --LockCount(section);
    return;
  }
  section->owner = 0;
  if (--LockCount(section) != -1) KeSetEventImpl(&section->header, 1, false);
}
ZUB_EXPORT(RtlLeaveCriticalSection);

}  // namespace zub::kernel::xboxkrnl
