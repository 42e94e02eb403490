// Guest data is big-endian. Guest records are declared with these types, so that no byte swap is
// written by hand.
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace zub {

template <class T>
constexpr T ByteSwap(T value) {
  static_assert(std::is_trivially_copyable_v<T>);
  if constexpr (sizeof(T) == 1) {
    return value;
  } else if constexpr (sizeof(T) == 2) {
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
  } else if constexpr (sizeof(T) == 4) {
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
  } else {
    static_assert(sizeof(T) == 8);
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
  }
}

// A value that is kept big-endian in memory. It is trivial and aligned as T is, so that guest
// records made of it are, too.
template <class T>
struct endian_store {
  T raw;

  endian_store() = default;
  constexpr endian_store(T initial) : raw(ByteSwap(initial)) {}

  constexpr T value() const { return ByteSwap(raw); }
  constexpr operator T() const { return value(); }
  constexpr endian_store& operator=(T new_value) {
    raw = ByteSwap(new_value);
    return *this;
  }

  constexpr endian_store& operator+=(T other) { return *this = static_cast<T>(value() + other); }
  constexpr endian_store& operator-=(T other) { return *this = static_cast<T>(value() - other); }
  constexpr endian_store& operator|=(T other) { return *this = static_cast<T>(value() | other); }
  constexpr endian_store& operator&=(T other) { return *this = static_cast<T>(value() & other); }
};

using be_u16 = endian_store<uint16_t>;
using be_u32 = endian_store<uint32_t>;
using be_u64 = endian_store<uint64_t>;
using be_s16 = endian_store<int16_t>;
using be_s32 = endian_store<int32_t>;
using be_s64 = endian_store<int64_t>;
using be_f32 = endian_store<float>;
using be_f64 = endian_store<double>;

// Reads and writes at any alignment, for places that no record describes.
template <class T>
T LoadBig(const void* address) {
  T raw;
  std::memcpy(&raw, address, sizeof(T));
  return ByteSwap(raw);
}

template <class T>
void StoreBig(void* address, std::type_identity_t<T> value) {
  const T raw = ByteSwap(static_cast<T>(value));
  std::memcpy(address, &raw, sizeof(T));
}

}  // namespace zub
