// What a HANDLE points to.
//
// An object lives as long as a handle or a user of it does: a thread keeps its own object, a wait
// keeps the objects that it waits for.
#pragma once

#include <atomic>
#include <utility>

#include "platform/error.h"

namespace platform {

class KernelObject {
 public:
  virtual ~KernelObject() = default;

  KernelObject(const KernelObject&) = delete;
  KernelObject& operator=(const KernelObject&) = delete;

  void Retain() { references_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

  // The last handle is going: what a handle's owner would notice stops here.
  virtual void OnHandleClosed() {}

 protected:
  KernelObject() = default;

 private:
  std::atomic<uint32_t> references_{1};
};

template <class T>
class ObjectRef {
 public:
  ObjectRef() = default;
  explicit ObjectRef(T* object) : object_(object) {
    if (object_) object_->Retain();
  }
  ObjectRef(const ObjectRef& other) : ObjectRef(other.object_) {}
  ObjectRef(ObjectRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~ObjectRef() {
    if (object_) object_->Release();
  }
  ObjectRef& operator=(ObjectRef other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

 private:
  T* object_ = nullptr;
};

// The new object's first reference becomes the handle's.
inline HANDLE HandleOf(KernelObject* object) { return object; }

// Null, with the last error set, when the handle names no object of that kind.
KernelObject* ObjectFromHandle(HANDLE handle);

template <class T>
T* ObjectFromHandle(HANDLE handle) {
  KernelObject* object = ObjectFromHandle(handle);
  if (!object) return nullptr;
  T* wanted = dynamic_cast<T*>(object);
  if (!wanted) SetLastError(ERROR_INVALID_HANDLE);
  return wanted;
}

}  // namespace platform
