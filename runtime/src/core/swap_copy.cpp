/*
 * Copies arrays while reordering the bytes inside each element. The public functions choose the
 * kind of change and the alignment, and SwapCopy goes through stages that each take what the one
 * before left: blocks of 128 bytes with AVX2, blocks of 64, single vectors, single elements.
 * Counts are in elements, not bytes.
 */
#include "zub/core/swap_copy.h"

#include <immintrin.h>

#include <cstdint>
#include <cstring>

#include "zub/core/endian.h"

namespace zub {
namespace {

// How one kind of element changes: all elements of a vector at once, and one alone.
struct Swap16 {
  using Element = uint16_t;
  // Each number names the source byte that lands in that place, so bytes 01 02 become 02 01.
  // Shuffle and One must make the same change, since SwapCopy uses One for the elements that fill
  // no vector.
  static __m128i Shuffle() {
    return _mm_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14);
  }
  static Element One(Element element) { return ByteSwap(element); }
};

struct Swap32 {
  using Element = uint32_t;
  static __m128i Shuffle() {
    return _mm_setr_epi8(3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12);
  }
  static Element One(Element element) { return ByteSwap(element); }
};

struct Swap64 {
  using Element = uint64_t;
  static __m128i Shuffle() {
    return _mm_setr_epi8(7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8);
  }
  static Element One(Element element) { return ByteSwap(element); }
};

// Exchanges the halves of an element but keeps the byte order inside each: 0x11223344 becomes
// 0x33441122, where Swap32 would give 0x44332211.
struct Swap16In32 {
  using Element = uint32_t;
  static __m128i Shuffle() {
    return _mm_setr_epi8(2, 3, 0, 1, 6, 7, 4, 5, 10, 11, 8, 9, 14, 15, 12, 13);
  }
  static Element One(Element element) { return element << 16 | element >> 16; }
};

// These instructions fault on an address that is not a multiple of 16, so source and destination
// must both be aligned. Moving on by whole vectors keeps them so.
struct Aligned {
  static __m128i Load(const __m128i* source) { return _mm_load_si128(source); }
  static void Store(__m128i* destination, __m128i value) { _mm_store_si128(destination, value); }
};

struct Unaligned {
  static __m128i Load(const __m128i* source) { return _mm_loadu_si128(source); }
  static void Store(__m128i* destination, __m128i value) { _mm_storeu_si128(destination, value); }
};

// Two vectors at a time, where the processor can: data in the cache comes faster than the narrow
// stores take it. Answers how many vectors it converted.
template <class Swap>
[[gnu::target("avx2")]] size_t SwapCopyWide(__m128i* to, const __m128i* from, size_t vectors) {
  // The 256-bit shuffle works inside each 16-byte half on its own, so both halves get the same
  // pattern.
  const __m256i shuffle = _mm256_broadcastsi128_si256(Swap::Shuffle());
  // Whole groups of eight vectors only: of 21 it converts 16 and leaves 5 to the caller.
  const size_t wide = vectors / 8 * 8;
  for (size_t i = 0; i < wide; i += 8) {
    const auto* source = reinterpret_cast<const __m256i*>(from + i);
    auto* destination = reinterpret_cast<__m256i*>(to + i);
    // Unaligned access serves the aligned callers too, since 16-byte alignment does not promise
    // 32.
    const __m256i a = _mm256_shuffle_epi8(_mm256_loadu_si256(source), shuffle);
    const __m256i b = _mm256_shuffle_epi8(_mm256_loadu_si256(source + 1), shuffle);
    const __m256i c = _mm256_shuffle_epi8(_mm256_loadu_si256(source + 2), shuffle);
    const __m256i d = _mm256_shuffle_epi8(_mm256_loadu_si256(source + 3), shuffle);
    _mm256_storeu_si256(destination, a);
    _mm256_storeu_si256(destination + 1, b);
    _mm256_storeu_si256(destination + 2, c);
    _mm256_storeu_si256(destination + 3, d);
  }
  return wide;
}

// Each step loads its whole block before it stores, so destination and source may be the same
// address. Regions that overlap with a shift may not be used, since a store could change elements
// still to be read.
template <class Swap, class Access>
void SwapCopy(void* destination, const void* source, size_t count) {
  using Element = typename Swap::Element;
  constexpr size_t kPerVector = sizeof(__m128i) / sizeof(Element);

  const __m128i shuffle = Swap::Shuffle();
  const auto* from = static_cast<const __m128i*>(source);
  auto* to = static_cast<__m128i*>(destination);
  // For 87 elements of 32 bits this is 21 vectors and a rest of 3. With AVX2, 16 vectors go first,
  // then a block of four, then one alone, then the 3 elements.
  size_t vectors = count / kPerVector;
  // SwapCopyWide contains AVX2 instructions, so it may run only after the processor has been
  // asked. Below eight vectors it would convert nothing.
  if (vectors >= 8 && __builtin_cpu_supports("avx2")) {
    const size_t done = SwapCopyWide<Swap>(to, from, vectors);
    from += done;
    to += done;
    vectors -= done;
  }
  for (; vectors >= 4; vectors -= 4, from += 4, to += 4) {
    const __m128i a = _mm_shuffle_epi8(Access::Load(from), shuffle);
    const __m128i b = _mm_shuffle_epi8(Access::Load(from + 1), shuffle);
    const __m128i c = _mm_shuffle_epi8(Access::Load(from + 2), shuffle);
    const __m128i d = _mm_shuffle_epi8(Access::Load(from + 3), shuffle);
    Access::Store(to, a);
    Access::Store(to + 1, b);
    Access::Store(to + 2, c);
    Access::Store(to + 3, d);
  }
  for (; vectors; --vectors) Access::Store(to++, _mm_shuffle_epi8(Access::Load(from++), shuffle));

  const auto* from_bytes = reinterpret_cast<const uint8_t*>(from);
  auto* to_bytes = reinterpret_cast<uint8_t*>(to);
  for (size_t rest = count % kPerVector; rest; --rest) {
    Element element;
    // memcpy, because in the unaligned variants the address may not suit the element's type.
    std::memcpy(&element, from_bytes, sizeof(element));
    element = Swap::One(element);
    std::memcpy(to_bytes, &element, sizeof(element));
    from_bytes += sizeof(element);
    to_bytes += sizeof(element);
  }
}

}  // namespace

void SwapCopy16Aligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap16, Aligned>(destination, source, count);
}
void SwapCopy16Unaligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap16, Unaligned>(destination, source, count);
}
void SwapCopy32Aligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap32, Aligned>(destination, source, count);
}
void SwapCopy32Unaligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap32, Unaligned>(destination, source, count);
}
void SwapCopy64Aligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap64, Aligned>(destination, source, count);
}
void SwapCopy64Unaligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap64, Unaligned>(destination, source, count);
}
void SwapCopy16In32Aligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap16In32, Aligned>(destination, source, count);
}
void SwapCopy16In32Unaligned(void* destination, const void* source, size_t count) {
  SwapCopy<Swap16In32, Unaligned>(destination, source, count);
}

// The count is in blocks, so 3 copies 48 bytes, with the byte order unchanged. This is a plain
// memcpy, so the two regions must not overlap.
void Copy16ByteBlocks(void* destination, const void* source, size_t count) {
  std::memcpy(destination, source, count * 16);
}

}  // namespace zub
