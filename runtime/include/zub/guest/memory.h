// Guest memory as recompiled code reads and writes it: big-endian, at any alignment.
//
// Accesses are volatile because other threads and devices see them: a guest may poll a byte until
// it changes. It also makes every word access a plain move, which the fault handler can carry out
// when the address turns out to be a device register.
#pragma once

#include <tmmintrin.h>

#include <bit>
#include <cstdint>
#include <type_traits>

#include "zub/core/endian.h"
#include "zub/guest/host_services.h"

namespace zub::guest {

// The view from 0xE0000000 up lies one guest page higher in the host.
inline uint8_t* HostAddress(uint8_t* base, uint32_t address) {
  return (address >= 0xE0000000 ? base + 0x1000 : base) + address;
}

template <class T>
volatile T& HostWord(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<volatile T*>(HostAddress(base, address));
}

// The aligned 16 bytes that the address lies in.
inline volatile __m128i& HostBlock(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<volatile __m128i*>(HostAddress(base, address & ~15u));
}

// T is an integer: its width is the access's, its sign says how the register is filled.
template <class T>
T Load(uint8_t* base, uint32_t address) {
  return ByteSwap<T>(HostWord<T>(base, address));
}

template <class T>
void Store(uint8_t* base, uint32_t address, std::type_identity_t<T> value) {
  HostWord<T>(base, address) = ByteSwap<T>(value);
}

inline double LoadSingle(uint8_t* base, uint32_t address) {
  return std::bit_cast<float>(Load<uint32_t>(base, address));
}

inline void StoreSingle(uint8_t* base, uint32_t address, double value) {
  Store<uint32_t>(base, address, std::bit_cast<uint32_t>(static_cast<float>(value)));
}

inline double LoadDouble(uint8_t* base, uint32_t address) {
  return std::bit_cast<double>(Load<uint64_t>(base, address));
}

inline void StoreDouble(uint8_t* base, uint32_t address, double value) {
  Store<uint64_t>(base, address, std::bit_cast<uint64_t>(value));
}

inline uint32_t LoadReversed(uint8_t* base, uint32_t address) {
  return HostWord<uint32_t>(base, address);
}

inline void StoreReversed(uint8_t* base, uint32_t address, uint32_t value) {
  HostWord<uint32_t>(base, address) = value;
}

// For word accesses that are known to reach devices at times.
inline bool IsDeviceAddress(uint32_t address) {
  return static_cast<int32_t>(address) >= 0x7F000000;
}

inline uint32_t LoadWordOrDevice(uint8_t* base, uint32_t address) {
  return IsDeviceAddress(address) ? LoadDevice(address) : Load<uint32_t>(base, address);
}

inline void StoreWordOrDevice(uint8_t* base, uint32_t address, uint32_t value) {
  if (IsDeviceAddress(address)) {
    StoreDevice(address, value);
  } else {
    Store<uint32_t>(base, address, value);
  }
}

inline uint32_t LoadReversedOrDevice(uint8_t* base, uint32_t address) {
  return IsDeviceAddress(address) ? ByteSwap(LoadDevice(address)) : LoadReversed(base, address);
}

inline void StoreReversedOrDevice(uint8_t* base, uint32_t address, uint32_t value) {
  if (IsDeviceAddress(address)) {
    StoreDevice(address, ByteSwap(value));
  } else {
    StoreReversed(base, address, value);
  }
}

// Zeroes the cache block, of 32 or 128 bytes, that the address lies in.
template <uint32_t block_size>
void ZeroCacheBlock(uint8_t* base, uint32_t address) {
  static_assert(block_size == 32 || block_size == 128);
  const uint32_t block = address & ~(block_size - 1);
  for (uint32_t offset = 0; offset < block_size; offset += 16) {
    HostBlock(base, block + offset) = _mm_setzero_si128();
  }
}

}  // namespace zub::guest
