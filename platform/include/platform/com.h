// Reference-counted interfaces and the results of their calls.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "platform/types.h"

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOINTERFACE = static_cast<HRESULT>(0x80004002);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_ACCESSDENIED = static_cast<HRESULT>(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);

constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

using IID = GUID;
using REFIID = const IID&;

namespace platform {

// Interface ids are values of our own: everything that implements or asks for an interface is built
// together with this header.
constexpr IID MakeInterfaceId(DWORD number) {
  return {number, 0x7A75, 0x6962, {0x2D, 0x70, 0x6C, 0x61, 0x74, 0x66, 0x72, 0x6D}};
}

template <class Interface>
inline constexpr IID kInterfaceId = Interface::kNoInterfaceId;

}  // namespace platform

struct IUnknown {
  virtual HRESULT QueryInterface(REFIID id, void** object) = 0;
  virtual ULONG AddRef() = 0;
  virtual ULONG Release() = 0;

 protected:
  ~IUnknown() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IUnknown> = MakeInterfaceId(1);

// The id of the interface that a pointer takes, and the pointer:
// IID_PPV_ARGS(device.ReleaseAndGetAddressOf()).
#define IID_PPV_ARGS(target)                                                                    \
  platform::kInterfaceId<                                                                       \
      std::remove_pointer_t<std::remove_pointer_t<std::remove_reference_t<decltype(target)>>>>, \
      reinterpret_cast<void**>(target)

// Bytes that a call returns, such as a serialised root signature or the text of an error.
struct ID3DBlob : IUnknown {
  virtual void* GetBufferPointer() = 0;
  virtual SIZE_T GetBufferSize() = 0;

 protected:
  ~ID3DBlob() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3DBlob> = MakeInterfaceId(2);

namespace platform {

// Owns one reference.
template <class T>
class ComPtr {
 public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}
  ComPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~ComPtr() { Reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  void Reset() {
    if (T* object = std::exchange(object_, nullptr)) object->Release();
  }

  // Takes over a reference that the caller owns.
  void Attach(T* object) {
    Reset();
    object_ = object;
  }
  T* Detach() { return std::exchange(object_, nullptr); }

  // For calls that return a new reference.
  T** ReleaseAndGetAddressOf() {
    Reset();
    return &object_;
  }

  // Empty when the object does not have the interface.
  template <class Other>
  ComPtr<Other> As() const {
    ComPtr<Other> other;
    if (object_) object_->QueryInterface(IID_PPV_ARGS(other.ReleaseAndGetAddressOf()));
    return other;
  }

  friend bool operator==(const ComPtr& a, const ComPtr& b) { return a.object_ == b.object_; }

 private:
  T* object_ = nullptr;
};

}  // namespace platform
