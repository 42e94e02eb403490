// Rounding, halves of numbers, bit scans and atomic operations on plain words.
//
// The atomics work on guest memory, whose words no std::atomic can stand on. They are full
// barriers; the value comes first and the address last.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <bit>
#include <cstdint>

#include "platform/rounding.h"

namespace zub {

using platform::RoundDown;
using platform::RoundUp;

constexpr uint32_t DivideRoundingUp(uint32_t value, uint32_t divisor) {
  return (value + divisor - 1) / divisor;
}

constexpr uint32_t HighHalf(uint64_t value) { return static_cast<uint32_t>(value >> 32); }
constexpr uint32_t LowHalf(uint64_t value) { return static_cast<uint32_t>(value); }

constexpr uint8_t CountLeadingZeros(uint8_t value) { return std::countl_zero(value); }
constexpr uint8_t CountLeadingZeros(uint16_t value) { return std::countl_zero(value); }
constexpr uint8_t CountLeadingZeros(uint32_t value) { return std::countl_zero(value); }
constexpr uint8_t CountLeadingZeros(uint64_t value) { return std::countl_zero(value); }
constexpr uint8_t CountTrailingZeros(uint8_t value) { return std::countr_zero(value); }
constexpr uint8_t CountTrailingZeros(uint16_t value) { return std::countr_zero(value); }
constexpr uint8_t CountTrailingZeros(uint32_t value) { return std::countr_zero(value); }
constexpr uint8_t CountTrailingZeros(uint64_t value) { return std::countr_zero(value); }

constexpr bool FindLowestSetBit(uint32_t mask, uint32_t* index) {
  if (!mask) return false;
  *index = std::countr_zero(mask);
  return true;
}

constexpr bool FindLowestSetBit(uint64_t mask, uint32_t* index) {
  if (!mask) return false;
  *index = std::countr_zero(mask);
  return true;
}

inline int32_t AtomicIncrement(volatile int32_t* word) {
  return __atomic_add_fetch(word, 1, __ATOMIC_SEQ_CST);
}

inline int32_t AtomicDecrement(volatile int32_t* word) {
  return __atomic_sub_fetch(word, 1, __ATOMIC_SEQ_CST);
}

inline int32_t AtomicAdd32(int32_t amount, volatile int32_t* word) {
  return __atomic_fetch_add(word, amount, __ATOMIC_SEQ_CST);
}

inline int64_t AtomicAdd64(int64_t amount, volatile int64_t* word) {
  return __atomic_fetch_add(word, amount, __ATOMIC_SEQ_CST);
}

inline uint32_t AtomicExchange32(uint32_t value, volatile uint32_t* word) {
  return __atomic_exchange_n(word, value, __ATOMIC_SEQ_CST);
}

inline void* AtomicExchangePointer(void* value, void* volatile* word) {
  return __atomic_exchange_n(word, value, __ATOMIC_SEQ_CST);
}

inline bool AtomicCompareExchange32(uint32_t expected, uint32_t desired, volatile uint32_t* word) {
  return __atomic_compare_exchange_n(word, &expected, desired, false, __ATOMIC_SEQ_CST,
                                     __ATOMIC_SEQ_CST);
}

inline bool AtomicCompareExchange64(uint64_t expected, uint64_t desired, volatile uint64_t* word) {
  return __atomic_compare_exchange_n(word, &expected, desired, false, __ATOMIC_SEQ_CST,
                                     __ATOMIC_SEQ_CST);
}

inline void AtomicStore32(uint32_t value, volatile uint32_t* word) {
  AtomicExchange32(value, word);
}

// A pixel coordinate as a signed 16.8 fixed-point number, rounded to nearest even.
int32_t FloatToFixed16p8(float value);

}  // namespace zub
