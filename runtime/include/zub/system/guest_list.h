// A doubly linked list threaded through records in guest memory.
//
// Its callers hold zub::GlobalMutex. Unlike the guest's own list heads it ends in a marker, and a
// record that is in no list has zero links.
#pragma once

#include <cstdint>

#include "zub/guest/guest_records.h"

namespace zub::memory {
class Memory;
}

namespace zub::system {

class GuestLinkedList {
 public:
  static constexpr uint32_t kEnd = 0xE0FE0FFF;

  explicit GuestLinkedList(memory::Memory* memory) : memory_(memory) {}

  // Items are guest addresses of their GuestListEntry.
  void Insert(uint32_t item);  // at the front
  bool IsQueued(uint32_t item) const;
  void Remove(uint32_t item);
  uint32_t Shift();  // the item taken from the front, or kEnd
  bool HasAny() const { return head_ != kEnd; }

 private:
  GuestListEntry* Links(uint32_t item) const;

  memory::Memory* memory_;
  uint32_t head_ = kEnd;
};

// The guest's own lists: circular, and an empty head holds its own address twice. All take guest
// addresses of GuestListEntry.
void InitializeListHead(memory::Memory& memory, uint32_t head);
void InsertListEntryBefore(memory::Memory& memory, uint32_t place, uint32_t entry);
void UnlinkListEntry(memory::Memory& memory, uint32_t entry);  // its own words stay

}  // namespace zub::system
