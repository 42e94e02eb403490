// What every object behind an interface has in common.
#pragma once

#include <atomic>
#include <string>
#include <utility>

#include "platform/com.h"
#include "platform/d3d12.h"

namespace platform::graphics {

// Implements `Interface`, and answers for the interfaces that it extends, too.
template <class Interface, class... Extended>
class ComObject : public Interface {
 public:
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(REFIID id, void** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    const bool known = id == kInterfaceId<Interface> || id == kInterfaceId<IUnknown> ||
                       ((id == kInterfaceId<Extended>) || ...);
    if (!known) return E_NOINTERFACE;
    AddRef();
    *object = static_cast<Interface*>(this);
    return S_OK;
  }

  ULONG AddRef() override { return ++references_; }
  ULONG Release() override {
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  ComObject() = default;
  virtual ~ComObject() = default;

  // For those who know of an object without holding it. False when its last reference has gone.
  bool TryAddRef() {
    ULONG known = references_;
    while (known && !references_.compare_exchange_weak(known, known + 1)) continue;
    return known != 0;
  }

 private:
  std::atomic<ULONG> references_ = 1;
};

// Names are for debugging tools, and none is here that shows them.
template <class Interface, class... Extended>
class NamedObject : public ComObject<Interface, ID3D12Object, Extended...> {
 public:
  HRESULT SetName(LPCWSTR) override { return S_OK; }
};

class Blob final : public ComObject<ID3DBlob> {
 public:
  explicit Blob(std::string bytes) : bytes_(std::move(bytes)) {}
  void* GetBufferPointer() override { return bytes_.data(); }
  SIZE_T GetBufferSize() override { return bytes_.size(); }

 private:
  std::string bytes_;
};

// A new object, with its first reference.
template <class Class, class... Arguments>
ComPtr<Class> Make(Arguments&&... arguments) {
  ComPtr<Class> object;
  object.Attach(new Class(std::forward<Arguments>(arguments)...));
  return object;
}

// Hands an object out through the interface that the caller asked for.
template <class Class>
HRESULT Return(const ComPtr<Class>& object, REFIID id, void** result) {
  return object->QueryInterface(id, result);
}

}  // namespace platform::graphics
