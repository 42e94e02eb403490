/*
 * Keeps two kinds of doubly linked list whose links are guest addresses in guest memory.
 * GuestLinkedList holds its head on the host, ends with kEnd and gives unqueued items zero links.
 * The free functions work on circular lists whose head is itself an entry. No lock is taken here,
 * so callers must keep others away from the list.
 */
#include "zub/system/guest_list.h"

#include "zub/memory/memory.h"

namespace zub::system {

GuestListEntry* GuestLinkedList::Links(uint32_t item) const {
  return memory_->TranslateVirtual<GuestListEntry>(item);
}

// Puts the item in front. With A at the head, adding B gives B the links next A and previous 0,
// and A gets previous B.
void GuestLinkedList::Insert(uint32_t item) {
  Links(item)->next = head_;
  Links(item)->previous = 0;
  if (head_ != kEnd) Links(head_)->previous = item;
  head_ = item;
}

bool GuestLinkedList::IsQueued(uint32_t item) const {
  return Links(item)->next || Links(item)->previous || item == head_;
}

void GuestLinkedList::Remove(uint32_t item) {
  GuestListEntry* const links = Links(item);
  const uint32_t next = links->next;
  const uint32_t previous = links->previous;
  if (item == head_) {
    head_ = next;
  } else if (previous) {
    Links(previous)->next = next;
  }
  // A next of zero means that the item was not queued, and then only its own links are cleared.
  if (next && next != kEnd) Links(next)->previous = previous;
  links->next = 0;
  links->previous = 0;
}

uint32_t GuestLinkedList::Shift() {
  const uint32_t item = head_;
  if (item != kEnd) Remove(item);
  return item;
}

void InitializeListHead(memory::Memory& memory, uint32_t head) {
  auto* entry = memory.TranslateVirtual<GuestListEntry>(head);
  // An empty circular list points to itself both ways, which spares the other functions any test
  // for null.
  entry->next = head;
  entry->previous = head;
}

// With the head as the place, the entry goes to the tail: head, A becomes head, A, entry.
void InsertListEntryBefore(memory::Memory& memory, uint32_t place, uint32_t entry) {
  auto* place_links = memory.TranslateVirtual<GuestListEntry>(place);
  auto* links = memory.TranslateVirtual<GuestListEntry>(entry);
  const uint32_t previous = place_links->previous;
  links->next = place;
  links->previous = previous;
  memory.TranslateVirtual<GuestListEntry>(previous)->next = entry;
  place_links->previous = entry;
}

// The entry's own links stay as they were, so it must not be unlinked twice.
void UnlinkListEntry(memory::Memory& memory, uint32_t entry) {
  const auto* links = memory.TranslateVirtual<GuestListEntry>(entry);
  memory.TranslateVirtual<GuestListEntry>(links->previous)->next = links->next;
  memory.TranslateVirtual<GuestListEntry>(links->next)->previous = links->previous;
}

}  // namespace zub::system
