// Guest memory as recompiled code reads and writes it: big-endian, at any alignment.
//
// Other threads and devices see every access: a guest may poll a byte until it changes. So loads
// are volatile and stores atomic. (GCC repeats a volatile store behind its loop when it takes the
// stores of guest registers out of there.) Both come down to plain moves, which the fault handler
// can carry out when the address turns out to be a device register.
#pragma once

#include <tmmintrin.h>

#include <bit>
#include <cstdint>
#include <type_traits>

#include "zub/core/endian.h"
#include "zub/guest/host_services.h"
#include "zub/memory/guest_address.h"

namespace zub::guest {

template <class T>
volatile T& HostWord(uint8_t* base, uint32_t address) {
  return *reinterpret_cast<volatile T*>(HostAddress(base, address));
}

// T is an integer: its width is the access's, its sign says how the register is filled.
// Instructions that reverse the bytes are the same with a ByteSwap more.
template <class T>
T Load(uint8_t* base, uint32_t address) {
  return ByteSwap<T>(HostWord<T>(base, address));
}

template <class T>
void Store(uint8_t* base, uint32_t address, std::type_identity_t<T> value) {
  __atomic_store_n(&HostWord<T>(base, address), ByteSwap<T>(value), __ATOMIC_RELAXED);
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

// Vectors lie at multiples of 16, and have no atomic store.
inline __m128i LoadBlock(const uint8_t* place) {
  return *reinterpret_cast<const volatile __m128i*>(place);
}

inline void StoreBlock(uint8_t* place, __m128i value) {
  asm volatile("movdqa %1, %0" : "=m"(*reinterpret_cast<__m128i*>(place)) : "x"(value));
}

// Zeroes the cache block, of 32 or 128 bytes, that the address lies in.
template <uint32_t block_size>
void ZeroCacheBlock(uint8_t* base, uint32_t address) {
  static_assert(block_size == 32 || block_size == 128);
  uint8_t* const block = HostAddress(base, address & ~(block_size - 1));
#pragma GCC unroll 8
  for (uint32_t offset = 0; offset < block_size; offset += 16) {
    StoreBlock(block + offset, _mm_setzero_si128());
  }
}

}  // namespace zub::guest
