// The kernel's handle table.
//
// A handle is 0xF8000000 plus four times its slot; the two low bits are ignored. Slot 0 is never
// handed out, and freed slots are used again first. An entry counts how often the guest holds the
// handle and keeps one reference to the object.
//
// A running thread holds its handle besides, and the guest cannot close that away: its requests and
// its mutants know it by the handle until it ends.
//
// zub::GlobalMutex guards the entries. Only looking a handle up, which nearly every call of the
// kernel begins with, goes without: it takes the one entry's lock for as long as it adds a
// reference.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string_view>
#include <vector>

#include "zub/core/byte_stream.h"
#include "zub/core/status.h"
#include "zub/system/object.h"
#include "zub/system/object_names.h"

namespace zub::system::util {

class ObjectTable {
 public:
  static constexpr uint32_t kHandleBase = 0xF8000000;
  static constexpr uint32_t kCurrentProcess = 0xFFFFFFFF;
  static constexpr uint32_t kCurrentThread = 0xFFFFFFFE;

  ObjectTable();
  ~ObjectTable();
  ObjectTable(const ObjectTable&) = delete;
  ObjectTable& operator=(const ObjectTable&) = delete;

  // Gives an object that is being made its first handle, which finds nothing until it is published.
  void ReserveHandle(XObject* object);
  void PublishHandle(XObject* object);
  X_STATUS CloneHandle(uint32_t handle, uint32_t* out_handle);
  X_STATUS RemoveHandle(uint32_t handle);  // whatever its count
  // Takes the object away from its handles. They find nothing then, and are not given out again
  // before the guest has closed them.
  void DetachHandles(XObject* object);

  X_STATUS AddHandleReference(uint32_t handle);
  X_STATUS DropHandleReference(uint32_t handle);

  void HoldHandle(uint32_t handle);
  void ReleaseHeldHandle(uint32_t handle);

  static uint32_t ResolvePseudoHandle(uint32_t handle);

  // Null when nothing is behind the handle.
  object_ref<XObject> ObjectRefForHandle(uint32_t handle);
  // The same, and null for an object of another kind.
  template <class T>
  object_ref<T> ObjectRefForHandle(uint32_t handle) {
    return ObjectCast<T>(ObjectRefForHandle(handle));
  }

  std::vector<object_ref<XObject>> CollectAllObjects();
  // In slot order; an object with two handles comes twice.
  void CollectObjectsOfType(XObjectKind kind, std::vector<object_ref<XObject>>* objects);
  template <class T>
  std::vector<object_ref<T>> CollectObjectsOfType() {
    std::vector<object_ref<XObject>> objects;
    CollectObjectsOfType(T::kKind, &objects);
    std::vector<object_ref<T>> result;
    result.reserve(objects.size());
    for (object_ref<XObject>& object : objects) {
      result.push_back(ObjectCast<T>(std::move(object)));
    }
    return result;
  }

  void DropAllEntries();
  void DropGuestObjects();

  X_STATUS BindObjectName(std::string_view name, uint32_t handle);
  // Adds a reference to the primary handle of the object that it finds.
  X_STATUS FindHandleByName(std::string_view name, uint32_t* out_handle);

  // The counts alone. Objects come back one after the other, each to its handles; until the end
  // the counts keep the places of those that are still to come.
  bool SaveEntries(stream::ByteStream* stream);
  bool RestoreEntries(stream::ByteStream* stream);
  X_STATUS RestoreHandleEntry(uint32_t handle, XObject* object);
  void EndRestore();

 private:
  static constexpr uint32_t kBlockSize = 0x4000;
  static constexpr uint32_t kMaximumCapacity = 0x1000000;

  class Entry {
   public:
    uint32_t handle_references = 0;  // the guest's
    bool held = false;               // by the running thread that it names
    bool detached = false;

    // Between the two calls nobody else reads or changes the object.
    XObject* Lock();
    void Unlock(XObject* object);
    void UnlockFree();

    bool is_free() const { return !(object_.load(std::memory_order_relaxed) & ~kLocked); }

   private:
    static constexpr uintptr_t kLocked = 1;
    std::atomic<uintptr_t> object_{0};
  };

  Entry& EntryAt(uint32_t slot) {
    return blocks_[slot / kBlockSize].load(std::memory_order_acquire)[slot % kBlockSize];
  }
  uint32_t StepsTo(uint32_t slot) const;
  bool AcquireFreeSlot(uint32_t* out_slot);
  bool Grow(uint32_t new_capacity);
  Entry* EntryForHandle(uint32_t handle);
  static void GiveHandle(uint32_t slot, XObject* object);
  void FillEntry(uint32_t slot, XObject* object, uint32_t references);
  void FillNewEntry(uint32_t slot, XObject* object);
  object_ref<XObject> ClearEntry(uint32_t slot);
  std::vector<object_ref<XObject>> ClearEntries(bool with_host_objects);

  // Entries never move, because they are read without the global lock.
  std::array<std::atomic<Entry*>, kMaximumCapacity / kBlockSize> blocks_{};
  std::atomic<uint32_t> capacity_{0};
  uint32_t search_start_ = 1;
  uint32_t first_free_slot_ = 1;  // from the search start on none before it is free
  ObjectNames names_;
};

}  // namespace zub::system::util
