// Guest memory as the renderer reads it. Addresses and sizes come from the guest's records and can
// be anything: what is not there is null.
#pragma once

#include <cstdint>

#include "zub/graphics/xenos.h"
#include "zub/memory/memory.h"

namespace qx4::d3d9 {

using zub::graphics::xenos::kPhysicalAddressMask;
using zub::graphics::xenos::kPhysicalMemorySize;

// The host's address of physical memory, in the view whose writes are never watched. Null when the
// range passes the end of memory.
inline uint8_t* GuestPhysicalToHost(uint32_t address, uint64_t size) {
  if ((address & kPhysicalAddressMask) + size > kPhysicalMemorySize) return nullptr;
  return zub::memory::Memory::Active()->HostAddressOfPhysical(address);
}

// The host's address of virtual memory. Null unless the whole range is there. Address 0 is "none"
// also where page 0 is not protected. Physical memory is read as the console's GPU does, whatever
// the guest's page protection says.
inline uint8_t* GuestVirtualToHost(uint32_t address, uint64_t size) {
  if (!address) return nullptr;
  zub::memory::Memory& memory = *zub::memory::Memory::Active();
  const uint32_t physical = memory.PhysicalAddressOf(address);
  if (physical == UINT32_MAX) {
    const bool is_there = memory.AccessOfRange(address, size) != zub::memory::PageAccess::kNone;
    return is_there ? memory.HostAddressOf(address) : nullptr;
  }
  const bool is_there = size && physical + size <= kPhysicalMemorySize &&
                        memory.GetPhysicalHeap()->IsRangeCommitted(
                            physical, physical + static_cast<uint32_t>(size) - 1);
  return is_there ? memory.HostAddressOfPhysical(physical) : nullptr;
}

template <class Record>
const Record* GuestRecordAt(uint32_t address) {
  if (address % alignof(Record)) return nullptr;
  return reinterpret_cast<const Record*>(GuestVirtualToHost(address, sizeof(Record)));
}

}  // namespace qx4::d3d9
