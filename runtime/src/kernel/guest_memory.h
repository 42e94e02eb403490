// The title's memory, for exports that find more there than their arguments point to.
#pragma once

#include <span>
#include <type_traits>

#include "zub/guest/guest_records.h"
#include "zub/guest/ppc_context.h"
#include "zub/memory/memory.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel {

inline memory::Memory& GuestMemory() { return *system::KernelState::Shared()->memory(); }

// Empty unless the guest itself could use all of it: read it when T is const, else write it too.
template <class T>
std::span<T> GuestArray(uint32_t address, uint64_t count) {
  using memory::PageAccess;
  constexpr auto kNeeded =
      static_cast<uint8_t>(std::is_const_v<T> ? PageAccess::kRead : PageAccess::kReadWrite);
  if (!address || !count) return {};
  const auto access = static_cast<uint8_t>(GuestMemory().AccessOfRange(address, count * sizeof(T)));
  if ((access & kNeeded) != kNeeded) return {};
  return {GuestMemory().TranslateVirtual<T>(address), count};
}

// Null by the same rule.
template <class T>
T* GuestPointer(uint32_t address) {
  return GuestArray<T>(address, 1).data();
}

// The record of the thread that the registers belong to.
inline KPCR& CallingKpcr(const PPCContext& context) {
  return *GuestMemory().TranslateVirtual<KPCR>(context.r13.u32);
}

}  // namespace zub::kernel
