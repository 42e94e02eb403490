// The guest's everyday lock, in its own memory.
//
// It begins with the header of a synchronization event, which contended threads wait on. The lock
// count is changed by host atomics alone and therefore lies in host byte order.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "zub/guest/guest_records.h"

namespace zub::kernel::xboxkrnl {

struct GuestCriticalSection {
  DISPATCHER_HEADER header;  // its second byte holds the spin units
  int32_t lock_count;        // holders and waiters, minus one
  be_s32 recursion_count;
  be_u32 owner;  // KTHREAD, 0 when free
};
static_assert(offsetof(GuestCriticalSection, lock_count) == 0x10);
static_assert(sizeof(GuestCriticalSection) == 28);

// How often a thread tries before it waits, in units of 256.
constexpr uint8_t SpinUnits(uint32_t spin_count) {
  return static_cast<uint8_t>(std::min((spin_count + 255) / 256, 255u));
}

inline void InitializeCriticalSection(GuestCriticalSection* section, uint8_t spin_units) {
  section->header = NewHeader(kSynchronizationEvent, 0);
  section->header.absolute = spin_units;
  section->lock_count = -1;
  section->recursion_count = 0;
  section->owner = 0;
}

}  // namespace zub::kernel::xboxkrnl
