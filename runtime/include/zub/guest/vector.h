// Vector registers: loads, stores and the operations that depend on the order of their elements.
//
// A register holds the guest's 16 bytes reversed, so that its words are native numbers: guest byte
// n is host byte 15 - n, guest word n is host lane 3 - n. Arithmetic works lane by lane and needs
// no help from here; it runs in vector mode.
#pragma once

#include <smmintrin.h>

#include "zub/guest/memory.h"

namespace zub::guest {

// Host byte numbers, highest first: as a shuffle they reverse a register.
inline __m128i ReversedBytes() {
  return _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}

inline __m128i Reverse(__m128i value) { return _mm_shuffle_epi8(value, ReversedBytes()); }

// Loads and stores ignore the low four bits of the address.
inline uint8_t* HostBlock(uint8_t* base, uint32_t address) {
  return HostAddress(base, address & ~15u);
}

inline __m128i LoadVector(uint8_t* base, uint32_t address) {
  return Reverse(LoadBlock(HostBlock(base, address)));
}

inline void StoreVector(uint8_t* base, uint32_t address, __m128i value) {
  StoreBlock(HostBlock(base, address), Reverse(value));
}

// The two halves of an unaligned load: the bytes from the address to the end of its block come
// first in the one, the bytes before it last in the other, and the rest is zero.
inline __m128i LoadVectorLeft(uint8_t* base, uint32_t address) {
  const __m128i offset = _mm_set1_epi8(address & 15);
  const __m128i bytes = _mm_add_epi8(ReversedBytes(), offset);
  // A shuffle gives zero for numbers with the top bit: 16 and more get it here.
  return _mm_shuffle_epi8(LoadBlock(HostBlock(base, address)),
                          _mm_add_epi8(bytes, _mm_set1_epi8(0x70)));
}

// At the beginning of a block nothing lies before the address, and the guest may own nothing behind
// it: the last bytes of its memory are read this way.
inline __m128i LoadVectorRight(uint8_t* base, uint32_t address) {
  if (address % 16 == 0) return _mm_setzero_si128();
  const __m128i offset = _mm_set1_epi8((address & 15) - 16);
  return _mm_shuffle_epi8(LoadBlock(HostBlock(base, address)),
                          _mm_add_epi8(ReversedBytes(), offset));
}

// Stores the word that belongs at the address in a whole vector store.
inline void StoreVectorWord(uint8_t* base, uint32_t address, const PPCVector& value) {
  Store<uint32_t>(base, address & ~3u, value.u32[3 - (address >> 2 & 3)]);
}

template <int word>
__m128i Splat(__m128i value) {
  return _mm_shuffle_epi32(value, (3 - word) * 0x55);
}

// Each selector byte picks one of the 32 bytes of `a` and `b`.
inline __m128i Permute(__m128i a, __m128i b, __m128i selectors) {
  const __m128i bytes = _mm_andnot_si128(selectors, _mm_set1_epi8(15));
  const __m128i from_b = _mm_slli_epi16(selectors, 3);  // bit 4 to the top
  return _mm_blendv_epi8(_mm_shuffle_epi8(a, bytes), _mm_shuffle_epi8(b, bytes), from_b);
}

// What a recording compare leaves in CR6: all elements true, or none.
inline PPCConditionField CompareResult(__m128i elements) {
  const int mask = _mm_movemask_epi8(elements);
  return {mask == 0xFFFF, 0, mask == 0, 0};
}

// a * b + c in double precision, where the product is exact, then rounded like the scalar form.
inline __m128 MultiplyAdd(__m128 a, __m128 b, __m128 c) {
  const auto half = [](__m128 x, __m128 y, __m128 z) {
    return _mm_cvtpd_ps(_mm_add_pd(_mm_mul_pd(_mm_cvtps_pd(x), _mm_cvtps_pd(y)), _mm_cvtps_pd(z)));
  };
  const auto high = [](__m128 x) { return _mm_movehl_ps(x, x); };
  return _mm_movelh_ps(half(a, b, c), half(high(a), high(b), high(c)));
}

// The guest's estimates are answered with exact values.
inline __m128 Reciprocal(__m128 value) { return _mm_div_ps(_mm_set1_ps(1), value); }
inline __m128 ReciprocalSquareRoot(__m128 value) { return Reciprocal(_mm_sqrt_ps(value)); }
inline __m128 Log2(__m128 value) {
  value += 0;  // flushes denormals, which the library would not
  return _mm_set_ps(__builtin_log2f(value[3]), __builtin_log2f(value[2]), __builtin_log2f(value[1]),
                    __builtin_log2f(value[0]));
}

}  // namespace zub::guest
