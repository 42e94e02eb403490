// The TRACK lines: everything that happens to the address in qx4_d3d9_dbg_track_addr.
#pragma once

#include <cstdint>

#include "d3d9/resources/flags.h"
#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/textures/texture_entry.h"

namespace qx4::d3d9 {

// The XOR leaves the bits that differ, and the mask drops those that do not select physical
// memory. With a mask of 0x1FFFFFFF, 0xA0001000 and 0x00001000 are the same.
constexpr bool IsSameMemory(uint32_t address, uint32_t other) {
  return ((address ^ other) & kPhysicalAddressMask) == 0;
}

inline bool IsTracked(uint32_t address) {
  // 0 means that nothing is tracked. Without that test, a flag of 0 would match address 0.
  const uint32_t tracked = FLAGS(qx4_d3d9_dbg_track_addr);
  return tracked && IsSameMemory(address, tracked);
}

// These two test the flag themselves.
void PollTrackedAddress(uint64_t frame);
void ReportTrackedResolve(const TextureFetchDesc& destination);

// From here on the functions do not check whether tracking is on, so the caller has to.
void ReportTrackedWrites(uint64_t frame, const GuestWrites& writes,
                         SlotTable<TextureCacheEntry>& entries);
void ReportTrackedDirtying(uint64_t frame, const GuestWrites& writes,
                           const TextureCacheEntry& entry);
void ReportTrackedBind(uint64_t frame, const TextureFetchDesc& fetch, uint32_t sampler);
void ReportTrackedServe(uint64_t frame, uint32_t width, uint32_t height);
void ReportTrackedLayoutChange(uint64_t frame, const TextureFetchDesc& fetch, uint32_t sampler);
void ReportTrackedHit(uint64_t frame, const TextureCacheEntry& entry);
void ReportTrackedDecode(uint64_t frame, const Decode& decode, const TextureCacheEntry& entry);

}  // namespace qx4::d3d9
