/*
 * Finds a device's store in a fixed hash table that threads can search without a lock, and notes
 * in it where each constant was bound. A slot, once claimed, keeps its device.
 */
#include "recording/constant_binding_store.h"

#include <algorithm>
#include <atomic>
#include <span>
#include <utility>

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kSlotCount = 64;

std::array<std::atomic<uint32_t>, kSlotCount> slot_devices;
std::array<ConstantBindingStore, kSlotCount> slots;
ConstantBindingStore store_of_further_devices;

}  // namespace

ConstantBindingStore& ConstantBindingStore::Find(uint32_t device) {
  for (uint32_t probe = 0; probe < kSlotCount; ++probe) {
    // Device 0x12340 becomes 0x1234, or 4660, and starts at slot 52; probing wraps from 63 to 0.
    const uint32_t slot = ((device >> 4) + probe) % kSlotCount;
    uint32_t owner = slot_devices[slot].load();
    // A failed exchange loads the winner's address into owner, so the next line notices when
    // another thread has just claimed the slot for the same device.
    if (!owner && slot_devices[slot].compare_exchange_strong(owner, device)) return slots[slot];
    if (owner == device) return slots[slot];
  }
  return store_of_further_devices;
}

bool ConstantBindingStore::IsKnownDevice(uint32_t address) {
  return address && std::ranges::any_of(slot_devices, [=](const std::atomic<uint32_t>& device) {
           return device == address;
         });
}

void ConstantBindingStore::RecordBinding(Stage stage, uint32_t first, uint32_t count,
                                         uint32_t address) {
  ++change_count_;
  if (!address || first >= kConstantCount) return;
  // Clips the range at the last constant without computing first + count, which could overflow.
  for (uint32_t i = 0; i < std::min(count, kConstantCount - first); ++i) {
    addresses_[stage][first + i] = address + i * sizeof(GuestVector);
  }
}

void ConstantBindingStore::ClearDirty(Stage stage, uint64_t dirty_mask) {
  bool was_bound = false;
  ForEachDirtyGroup(dirty_mask, [&](uint32_t first) {
    for (uint32_t& address : std::span(&addresses_[stage][first], kConstantsPerDirtyBit)) {
      // The |= does not short-circuit, so every address is cleared.
      was_bound |= std::exchange(address, 0) != 0;
    }
  });
  change_count_ += was_bound;
}

}  // namespace qx4::d3d9
