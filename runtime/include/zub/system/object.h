// What every object that the kernel hands to the guest has in common.
//
// An object counts its references. One belongs to whoever constructed it, one to every handle that
// it has in the object table and one to every object_ref; when the last goes, the object destroys
// itself. How often the guest holds a handle is counted in the table, not here.
//
// A waitable record in guest memory leads back to its object through the marker and the handle in
// its header. Records that recompiled code initialised by itself get their object on first use.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "zub/core/byte_stream.h"
#include "zub/core/status.h"
#include "zub/core/threading.h"
#include "zub/guest/guest_records.h"
#include "zub/memory/memory.h"

namespace zub::system {

class IRuntime;
class KernelState;
namespace util {
class ObjectTable;
}

// The codes stand in saved states.
enum class XObjectKind : uint32_t {
  kEnumerator = 1,
  kEvent,
  kFile,
  kIOCompletion,
  kModule,
  kMutant,
  kNotifyListener,
  kSemaphore,
  kSession,
  kSocket,
  kSymbolicLink,
  kThread,
  kTimer,
};

// A pointer that holds one reference. Null means that there is no object.
template <class T>
class object_ref {
 public:
  object_ref() = default;
  object_ref(std::nullptr_t) {}
  // Takes over a reference that the caller holds, such as the one of a new object.
  explicit object_ref(T* object) : object_(object) {}

  object_ref(const object_ref& other) : object_ref(other.get()) { Retain(); }
  object_ref(object_ref&& other) noexcept : object_(other.release()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> object_ref(const object_ref<U>& other)
      : object_ref(other.get()) {
    Retain();
  }
  template <class U>
  requires std::is_convertible_v<U*, T*> object_ref(object_ref<U>&& other)
  noexcept : object_(other.release()) {}
  ~object_ref() { reset(); }

  object_ref& operator=(object_ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  template <class U>
  bool operator==(const object_ref<U>& other) const {
    return get() == other.get();
  }

  void reset() {
    if (T* object = release()) object->DropReference();
  }

  // Hands the reference to the caller.
  [[nodiscard]] T* release() { return std::exchange(object_, nullptr); }

 private:
  void Retain() {
    if (object_) object_->AddReference();
  }

  T* object_ = nullptr;
};

// A further reference to an object that somebody else keeps alive.
template <class T>
object_ref<T> RetainObject(T* object) {
  if (object) object->AddReference();
  return object_ref<T>(object);
}

// An object that has to be set up first: its handle leads nowhere until PublishHandle, because
// guests use handles that they have closed. A thread is published by its Create.
template <class T, class... Arguments>
object_ref<T> NewObject(Arguments&&... arguments) {
  return object_ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// An object that is complete once it is constructed.
template <class T, class... Arguments>
object_ref<T> MakeObject(Arguments&&... arguments) {
  object_ref<T> object = NewObject<T>(std::forward<Arguments>(arguments)...);
  object->PublishHandle();
  return object;
}

class XObject {
 public:
  // Without a kernel state the object has no handle: for objects that are being restored.
  explicit XObject(XObjectKind kind);
  // Gives the object its first handle, still unpublished; when the table is full it has none.
  XObject(KernelState* kernel_state, XObjectKind kind);
  XObject(const XObject&) = delete;
  XObject& operator=(const XObject&) = delete;

  virtual bool Save(stream::ByteStream* stream);
  // Called on the waiting thread after a wait on the object has succeeded.
  virtual void OnWaitSatisfied() {}
  // What waits on the object wait for. Without one it counts as signalled.
  virtual thread::WaitHandle* HostWaitHandle() { return nullptr; }

  KernelState* OwnerKernelState() const { return kernel_state_; }
  memory::Memory* GuestMemory() const;
  IRuntime* OwnerRuntime() const;
  XObjectKind ObjectType() const { return kind_; }
  const std::string& name() const { return name_; }

  // The handle that the kernel's exports give out. 0 when there is none.
  uint32_t handle() const { return primary_handle_.load(std::memory_order_acquire); }

  // Objects that the host made for its own use survive ObjectTable::DropGuestObjects.
  bool is_host_object() const { return is_host_object_; }

  void AddReference();
  void DropReference();
  // Adds a reference unless the count has fallen to zero: for lookups in maps that hold none.
  bool TryAddReference();

  void PublishHandle();

  // On the primary handle.
  X_STATUS AddHandleReference();
  bool DropHandleReference();
  X_STATUS RemoveFromTable();

  // Names the object as its OBJECT_ATTRIBUTES say, unless the name is taken. Address 0 is fine.
  void ApplyObjectAttributes(uint32_t attributes_address);

  // Timeouts are host-order counts of 100 ns: negative ones are relative, others are guest system
  // times, null waits for ever. The results are X_STATUS_SUCCESS (for a wait for any object: its
  // index), USER_APC when an alertable wait was ended by a call, TIMEOUT, ABANDONED_WAIT_0 plus the
  // index, and UNSUCCESSFUL.
  X_STATUS WaitForSignal(uint32_t wait_reason, uint32_t processor_mode, bool alertable,
                         const int64_t* timeout);
  static X_STATUS SignalThenWait(XObject* signal, XObject* wait, uint32_t wait_reason,
                                 uint32_t processor_mode, bool alertable, const int64_t* timeout);
  static constexpr uint32_t kWaitAll = 0;
  static constexpr uint32_t kWaitAny = 1;
  static X_STATUS WaitForMany(std::span<XObject* const> objects, uint32_t wait_type,
                              uint32_t wait_reason, uint32_t processor_mode, bool alertable,
                              const int64_t* timeout);

  // The object's record in guest memory; 0 and null when it has none.
  uint32_t guest_object() const { return guest_object_; }
  template <class T>
  T* GuestRecord() const {
    return reinterpret_cast<T*>(GuestMemory()->HostAddressOf(guest_object_));
  }

  // Null when guest memory is exhausted. The record is zeroed, bound and freed with the object.
  uint8_t* AllocateGuestObject(uint32_t size);
  void BindGuestObject(uint32_t header_address);

  // The object behind a header, made now when the header is an unbound event, mutant or semaphore.
  // Null when there is none and none can be made, and when the handles of the object that was bound
  // to it have been closed.
  static object_ref<XObject> FromGuestObject(KernelState* kernel_state, DISPATCHER_HEADER* header);
  // The same, and null for an object of another kind.
  template <class T>
  static object_ref<T> FromGuestObject(KernelState* kernel_state, DISPATCHER_HEADER* header);

  bool SaveCommonState(stream::ByteStream* stream);
  // False when the stream has ended or the guest's record is not in memory.
  bool RestoreCommonState(stream::ByteStream* stream);
  // Null for an object that cannot be restored. It leaves no handle behind then.
  static object_ref<XObject> RestoreByType(KernelState* kernel_state, XObjectKind kind,
                                           stream::ByteStream* stream);

 protected:
  virtual ~XObject();

  void MarkHostObject() { is_host_object_ = true; }
  void RemoveAllHandles();

 private:
  friend class util::ObjectTable;  // keeps handles_ and primary_handle_

  // Every class that can be restored has a constructor without arguments and reads in its own
  // Restore what its Save has written after the common state.
  template <class T>
  static object_ref<T> RestoreObject(KernelState* kernel_state, stream::ByteStream* stream);

  KernelState* kernel_state_ = nullptr;
  bool is_host_object_ = false;
  std::atomic<int32_t> references_{1};
  const XObjectKind kind_;
  std::vector<uint32_t> handles_;            // guarded by GlobalMutex
  std::atomic<uint32_t> primary_handle_{0};  // the first of them, read without the lock
  std::string name_;
  uint32_t guest_object_ = 0;
  bool owns_guest_object_ = false;
};

// The same object as its own class, or null when it is of another kind. Every class that can be
// asked for names its kind in kKind.
template <class T>
object_ref<T> ObjectCast(object_ref<XObject> object) {
  if (!object || object->ObjectType() != T::kKind) return nullptr;
  return object_ref<T>(static_cast<T*>(object.release()));
}

template <class T>
object_ref<T> XObject::FromGuestObject(KernelState* kernel_state, DISPATCHER_HEADER* header) {
  return ObjectCast<T>(FromGuestObject(kernel_state, header));
}

// Milliseconds of a relative timeout; zero and absolute times give 0.
uint64_t GuestTimeoutToMillis(int64_t timeout);

// How long the host waits for a guest's timeout: scaled by the guest clock, also for absolute
// times, and for ever when there is none.
uint32_t HostWaitMillis(const int64_t* timeout);

}  // namespace zub::system
