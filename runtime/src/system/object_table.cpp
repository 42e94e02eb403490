/*
 * Turns handles into objects and counts the references on each handle. Entries live in fixed
 * blocks that stay where they are while the table grows. A filled entry holds one reference to its
 * object, besides the handle count that decides when the entry is cleared. Changes are made under
 * the global mutex, while ObjectRefForHandle gets by with the lock bit of the entry. A handle is
 * reserved first and published later. A restore needs RestoreEntries, then RestoreHandleEntry for
 * the handles of the objects, then EndRestore.
 */
#include "zub/system/object_table.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <typeinfo>
#include <unordered_set>

#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/system/thread.h"

namespace zub::system::util {
namespace {

constexpr uint32_t HandleOfSlot(uint32_t slot) { return ObjectTable::kHandleBase + slot * 4; }
// The two low bits are dropped: kHandleBase + 12 and kHandleBase + 14 are both slot 3. A handle
// below the base wraps to a large slot, which has to be tested against the capacity.
constexpr uint32_t SlotOfHandle(uint32_t handle) { return (handle - ObjectTable::kHandleBase) / 4; }

std::string ClassNameOf(const XObject& object) {
  char* name = abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, nullptr);
  std::string result = name ? name : typeid(object).name();
  std::free(name);
  return result;
}

}  // namespace

// Spins until the lock bit was clear before this call set it, and returns the pointer without it.
// The bit sits in the object pointer itself, so objects must be aligned enough to leave it 0.
XObject* ObjectTable::Entry::Lock() {
  for (;;) {
    const uintptr_t object = object_.fetch_or(kLocked, std::memory_order_acquire);
    if (!(object & kLocked)) return reinterpret_cast<XObject*>(object);
    thread::YieldThread();
  }
}

void ObjectTable::Entry::Unlock(XObject* object) {
  // One store puts in the object and clears the lock bit.
  object_.store(reinterpret_cast<uintptr_t>(object), std::memory_order_release);
}

void ObjectTable::Entry::UnlockFree() {
  handle_references = 0;
  held = detached = false;
  Unlock(nullptr);
}

ObjectTable::ObjectTable() = default;

ObjectTable::~ObjectTable() {
  DropAllEntries();
  for (std::atomic<Entry*>& block : blocks_) delete[] block.load();
}

bool ObjectTable::Grow(uint32_t new_capacity) {
  if (new_capacity > kMaximumCapacity) return false;
  for (uint32_t slot = 0; slot < new_capacity; slot += kBlockSize) {
    std::atomic<Entry*>& block = blocks_[slot / kBlockSize];
    if (block.load()) continue;
    Entry* entries = new (std::nothrow) Entry[kBlockSize];
    if (!entries) return false;
    block.store(entries, std::memory_order_release);
  }
  // Raised last, so that a reader who finds a slot below the capacity finds its block too.
  capacity_ = new_capacity;
  return true;
}

uint32_t ObjectTable::StepsTo(uint32_t slot) const {
  // With capacity 16 and the start at 10, slot 12 is 2 steps away and slot 3 is 3 - 10 + 16 = 9.
  return slot - search_start_ + (slot < search_start_ ? capacity_.load() : 0);
}

// The first free slot from the search start on, around the table without slot 0. A search that
// finds one does not move the start, so that freed slots are used again first.
bool ObjectTable::AcquireFreeSlot(uint32_t* out_slot) {
  const uint32_t capacity = capacity_;
  uint32_t slot = first_free_slot_;
  for (uint32_t steps = 1; steps < capacity; ++steps) {
    // References without an object: it is still being made, will be restored, or was detached.
    if (EntryAt(slot).is_free() && !EntryAt(slot).handle_references) {
      *out_slot = first_free_slot_ = slot;
      // Not marked as taken yet: the caller has to set handle_references under the same lock, or
      // the next search returns this slot again.
      return true;
    }
    if (++slot == capacity) slot = 1;
  }
  // An empty table grows to one block and gives out slot 1. Later a full table of capacity n gives
  // n + 1; slot n is reached once the search wraps around.
  if (!Grow(std::max(capacity * 2, kBlockSize))) return false;
  *out_slot = first_free_slot_ = search_start_ = capacity + 1;
  return true;
}

ObjectTable::Entry* ObjectTable::EntryForHandle(uint32_t handle) {
  handle = ResolvePseudoHandle(handle);
  if (!handle) return nullptr;
  const uint32_t slot = SlotOfHandle(handle);
  return slot < capacity_.load(std::memory_order_acquire) ? &EntryAt(slot) : nullptr;
}

void ObjectTable::GiveHandle(uint32_t slot, XObject* object) {
  const uint32_t handle = HandleOfSlot(slot);
  object->handles_.push_back(handle);
  // The first handle becomes the primary one; those of CloneHandle come behind it.
  if (!object->handle()) object->primary_handle_.store(handle, std::memory_order_release);
}

void ObjectTable::FillEntry(uint32_t slot, XObject* object, uint32_t references) {
  // The table's own reference, taken before the entry shows the object to other threads.
  object->AddReference();
  Entry& entry = EntryAt(slot);
  entry.Lock();
  entry.handle_references = references;
  entry.Unlock(object);
}

void ObjectTable::FillNewEntry(uint32_t slot, XObject* object) {
  FillEntry(slot, object, 1);
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Sys, "Added handle:{:08X} for {}", HandleOfSlot(slot), ClassNameOf(*object));
  }
}

// Called while the object is constructed. The slot counts as taken, but a lookup gives null until
// PublishHandle. If no slot can be had, the object keeps handle 0.
void ObjectTable::ReserveHandle(XObject* object) {
  const GlobalLock lock = AcquireGlobalMutex();
  uint32_t slot;
  if (!AcquireFreeSlot(&slot)) return;
  GiveHandle(slot, object);
  EntryAt(slot).handle_references = 1;
}

void ObjectTable::PublishHandle(XObject* object) {
  const GlobalLock lock = AcquireGlobalMutex();
  if (object->handle()) FillNewEntry(SlotOfHandle(object->handle()), object);
}

X_STATUS ObjectTable::CloneHandle(uint32_t handle, uint32_t* out_handle) {
  const object_ref<XObject> object = ObjectRefForHandle(handle);
  if (!object) return X_STATUS_INVALID_HANDLE;
  const GlobalLock lock = AcquireGlobalMutex();
  uint32_t slot;
  if (!AcquireFreeSlot(&slot)) return X_STATUS_NO_MEMORY;
  GiveHandle(slot, object.get());
  FillNewEntry(slot, object.get());
  *out_handle = HandleOfSlot(slot);
  return X_STATUS_SUCCESS;
}

// The object is handed to the caller, who lets it go after the lock: it may be the last reference.
object_ref<XObject> ObjectTable::ClearEntry(uint32_t slot) {
  Entry& entry = EntryAt(slot);
  // Takes over the reference that the table held, without adding one.
  object_ref<XObject> object(entry.Lock());
  entry.UnlockFree();
  if (StepsTo(slot) < StepsTo(first_free_slot_)) first_free_slot_ = slot;
  if (!object) return object;

  const uint32_t handle = HandleOfSlot(slot);
  std::erase(object->handles_, handle);
  // The oldest handle that is left takes over as primary, and the name moves to it; with none
  // left, the name goes.
  const uint32_t next_handle = object->handles_.empty() ? 0 : object->handles_.front();
  object->primary_handle_.store(next_handle, std::memory_order_release);
  if (!object->name().empty()) names_.Move(object->name(), handle, next_handle);
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Sys, "Removed handle:{:08X} for {}", handle, ClassNameOf(*object));
  }
  return object;
}

X_STATUS ObjectTable::RemoveHandle(uint32_t handle) {
  handle = ResolvePseudoHandle(handle);
  // Declared before the lock, so that it is destroyed after the lock is released.
  object_ref<XObject> object;
  const GlobalLock lock = AcquireGlobalMutex();
  const Entry* const entry = EntryForHandle(handle);
  if (!entry) return X_STATUS_INVALID_HANDLE;
  const uint32_t references = entry->handle_references;
  object = ClearEntry(SlotOfHandle(handle));
  // One of them was the handle itself. The others are those of pointers, which will be given back
  // on what is the primary handle then.
  if (object && object->handle() && references > 1) {
    // With 3 references on the closed handle, 2 move on to the new primary one.
    EntryForHandle(object->handle())->handle_references += references - 1;
  }
  return X_STATUS_SUCCESS;
}

void ObjectTable::DetachHandles(XObject* object) {
  std::vector<object_ref<XObject>> references;  // let go after the lock
  const GlobalLock lock = AcquireGlobalMutex();
  // A copy, because ClearEntry erases from the list that is walked.
  for (const uint32_t handle : std::vector(object->handles_)) {
    references.push_back(ClearEntry(SlotOfHandle(handle)));
    // The handle itself. Pointers cannot be given back any more on an object without one.
    Entry& entry = *EntryForHandle(handle);
    entry.handle_references = 1;
    // Lets DropHandleReference still close the old handle; until then its count keeps the slot
    // from being given out again.
    entry.detached = true;
  }
}

X_STATUS ObjectTable::AddHandleReference(uint32_t handle) {
  const GlobalLock lock = AcquireGlobalMutex();
  Entry* entry = EntryForHandle(handle);
  if (!entry) return X_STATUS_INVALID_HANDLE;
  // A reserved entry has no object yet, so its count stays as it is.
  if (!entry->is_free()) ++entry->handle_references;
  return X_STATUS_SUCCESS;
}

// Titles close handles twice; as long as the slot exists that is no error.
X_STATUS ObjectTable::DropHandleReference(uint32_t handle) {
  handle = ResolvePseudoHandle(handle);
  object_ref<XObject> object;
  const GlobalLock lock = AcquireGlobalMutex();
  Entry* entry = EntryForHandle(handle);
  if (!entry) return X_STATUS_INVALID_HANDLE;
  const bool is_open = !entry->is_free() || entry->detached;
  if (!is_open || !entry->handle_references) return X_STATUS_SUCCESS;
  // A held entry stays open with a count of 0 until ReleaseHeldHandle.
  if (--entry->handle_references || entry->held) return X_STATUS_SUCCESS;
  object = ClearEntry(SlotOfHandle(handle));
  return X_STATUS_SUCCESS;
}

void ObjectTable::HoldHandle(uint32_t handle) {
  const GlobalLock lock = AcquireGlobalMutex();
  if (Entry* entry = EntryForHandle(handle)) entry->held = true;
}

void ObjectTable::ReleaseHeldHandle(uint32_t handle) {
  object_ref<XObject> object;
  const GlobalLock lock = AcquireGlobalMutex();
  Entry* entry = EntryForHandle(handle);
  if (!entry || !std::exchange(entry->held, false)) return;
  if (!entry->handle_references) object = ClearEntry(SlotOfHandle(handle));
}

uint32_t ObjectTable::ResolvePseudoHandle(uint32_t handle) {
  // 0 is no valid handle, so EntryForHandle gives null for the process.
  if (handle == kCurrentProcess) return 0;
  return handle == kCurrentThread ? XThread::CurrentHandle() : handle;
}

object_ref<XObject> ObjectTable::ObjectRefForHandle(uint32_t handle) {
  Entry* entry = EntryForHandle(handle);
  if (!entry || entry->is_free()) return nullptr;
  // The entry may have been cleared since the test above. Adding the reference under the entry
  // lock keeps ClearEntry from letting the object go in between.
  XObject* object = entry->Lock();
  if (object) object->AddReference();
  entry->Unlock(object);
  return object_ref<XObject>(object);
}

std::vector<object_ref<XObject>> ObjectTable::CollectAllObjects() {
  const GlobalLock lock = AcquireGlobalMutex();
  std::vector<object_ref<XObject>> objects;
  // An object with two handles is in two slots but listed once; CollectObjectsOfType lists it
  // twice.
  std::unordered_set<const XObject*> known;
  for (uint32_t slot = 0; slot < capacity_; ++slot) {
    object_ref<XObject> object = ObjectRefForHandle(HandleOfSlot(slot));
    if (object && known.insert(object.get()).second) objects.push_back(std::move(object));
  }
  return objects;
}

void ObjectTable::CollectObjectsOfType(XObjectKind kind,
                                       std::vector<object_ref<XObject>>* objects) {
  const GlobalLock lock = AcquireGlobalMutex();
  for (uint32_t slot = 0; slot < capacity_; ++slot) {
    object_ref<XObject> object = ObjectRefForHandle(HandleOfSlot(slot));
    if (object && object->ObjectType() == kind) objects->push_back(std::move(object));
  }
}

// The objects keep their lists of handles, and the names stay. As with ClearEntry, the caller lets
// the objects go after the lock.
std::vector<object_ref<XObject>> ObjectTable::ClearEntries(bool with_host_objects) {
  std::vector<object_ref<XObject>> objects;
  for (uint32_t slot = 0; slot < capacity_; ++slot) {
    Entry& entry = EntryAt(slot);
    XObject* const object = entry.Lock();
    if (object && object->is_host_object() && !with_host_objects) {
      entry.Unlock(object);
      continue;
    }
    entry.UnlockFree();
    if (object) objects.emplace_back(object);
  }
  return objects;
}

void ObjectTable::DropAllEntries() {
  std::vector<object_ref<XObject>> objects;
  const GlobalLock lock = AcquireGlobalMutex();
  objects = ClearEntries(true);
  // No handle resolves now; the blocks remain for the next Grow.
  capacity_ = 0;
  first_free_slot_ = search_start_ = 1;
}

void ObjectTable::DropGuestObjects() {
  std::vector<object_ref<XObject>> objects;
  const GlobalLock lock = AcquireGlobalMutex();
  objects = ClearEntries(false);
  // Slots were freed all over the table, so the search goes back to its start.
  first_free_slot_ = search_start_;
}

X_STATUS ObjectTable::BindObjectName(std::string_view name, uint32_t handle) {
  return names_.Bind(name, handle) ? X_STATUS_SUCCESS : X_STATUS_OBJECT_NAME_COLLISION;
}

X_STATUS ObjectTable::FindHandleByName(std::string_view name, uint32_t* out_handle) {
  const GlobalLock lock = AcquireGlobalMutex();  // until the reference is added, the handle stays
  const uint32_t handle = names_.Find(name);
  *out_handle = handle ? handle : 0xFFFFFFFF;
  if (!handle) return X_STATUS_OBJECT_NAME_NOT_FOUND;
  if (const object_ref<XObject> object = ObjectRefForHandle(handle)) object->AddHandleReference();
  return X_STATUS_SUCCESS;
}

bool ObjectTable::SaveEntries(stream::ByteStream* stream) {
  const GlobalLock lock = AcquireGlobalMutex();
  stream->Write<uint32_t>(capacity_);
  for (uint32_t slot = 0; slot < capacity_; ++slot) {
    // A hold is saved as one more reference: a count of 2 with a hold is written as 3.
    stream->Write<uint32_t>(EntryAt(slot).handle_references + EntryAt(slot).held);
  }
  return true;
}

bool ObjectTable::RestoreEntries(stream::ByteStream* stream) {
  const GlobalLock lock = AcquireGlobalMutex();
  const uint32_t count = stream->Read<uint32_t>();
  // The count is checked before memory is taken for so many entries.
  if (count > (stream->data_length() - stream->offset()) / sizeof(count)) return false;
  if (count > capacity_ && !Grow(count)) return false;
  for (uint32_t slot = 0; slot < count; ++slot) {
    // Counts without an object keep the slots from being given out until RestoreHandleEntry claims
    // them.
    EntryAt(slot).handle_references = stream->Read<uint32_t>();
  }
  return true;
}

X_STATUS ObjectTable::RestoreHandleEntry(uint32_t handle, XObject* object) {
  const GlobalLock lock = AcquireGlobalMutex();
  const uint32_t slot = SlotOfHandle(handle);
  if (!slot || slot >= capacity_) return X_STATUS_SUCCESS;
  // Read before ClearEntry sets the count to 0. A slot saved with 0 still gets 1 for the handle
  // itself.
  const uint32_t references = std::max(EntryAt(slot).handle_references, 1u);
  const object_ref<XObject> previous = ClearEntry(slot);
  GiveHandle(slot, object);
  FillEntry(slot, object, references);
  return X_STATUS_SUCCESS;
}

void ObjectTable::EndRestore() {
  const GlobalLock lock = AcquireGlobalMutex();
  for (uint32_t slot = 0; slot < capacity_; ++slot) {
    // Counts that no object claimed would otherwise keep their slots taken.
    if (EntryAt(slot).is_free()) EntryAt(slot).handle_references = 0;
  }
  first_free_slot_ = search_start_;
}

}  // namespace zub::system::util
