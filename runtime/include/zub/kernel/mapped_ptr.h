// A guest pointer as the implementation of an export receives it: where the guest says it points,
// and where that is on the host.
#pragma once

#include <cstdint>
#include <type_traits>

#include "zub/memory/guest_address.h"

namespace zub {

template <class T>
class MappedPtr {
 public:
  MappedPtr() = default;
  MappedPtr(T* host_pointer, uint32_t guest_address)
      : host_pointer_(host_pointer), guest_address_(guest_address) {}

  // Address 0 is null, although guest memory begins at its base.
  static MappedPtr At(uint8_t* base, uint32_t guest_address) {
    if (!guest_address) return {};
    return {reinterpret_cast<T*>(HostAddress(base, guest_address)), guest_address};
  }

  T* get() const { return host_pointer_; }
  uint32_t guest_address() const { return guest_address_; }

  explicit operator bool() const { return host_pointer_ != nullptr; }
  T* operator->() const { return host_pointer_; }
  std::add_lvalue_reference_t<T> operator*() const { return *host_pointer_; }

  // A field of the record that this points to.
  template <class U, class Record>
  MappedPtr<U> member(U Record::*field) const {
    U* address = &(host_pointer_->*field);
    const auto offset =
        reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(host_pointer_);
    return {address, guest_address_ + static_cast<uint32_t>(offset)};
  }

  template <class U>
  MappedPtr<U> as() const {
    return {reinterpret_cast<U*>(host_pointer_), guest_address_};
  }

 private:
  T* host_pointer_ = nullptr;
  uint32_t guest_address_ = 0;
};

}  // namespace zub
